/*
 * Formulas that read the same row of another sheet, as `C2*Staff!C2` takes the rate of the person who stands in row 2 of
 * both. In a new row, such a formula reads whoever stands in that row there.
 */
import { TOKENS } from "./moved-cells.ts";
import type { Change } from "./sheet-changes.ts";
import { type SheetCell, scanSheet, textOfCell } from "./sheet-text.ts";
import { DAY_MS, momentIn, timeNumber } from "./times.ts";

interface Entry {
  /** By column. */
  readonly values: Map<number, string>;
  /** It is written now, and nothing stood in its row before. */
  readonly isNew: boolean;
}

/** Days and times are numbers in a sheet. */
function asStored(value: string): string {
  const moment = momentIn(value);
  const number = moment ? (Date.parse(moment.day) - DAY_0) / DAY_MS + moment.time : timeNumber(value);
  return number === null ? value : String(number);
}
const DAY_0 = Date.UTC(1899, 11, 30);

export type EntryFinder = (sheet: string, row: number) => Entry | undefined;

/** Reads a sheet once, when one of its rows is first asked for. The sheets are as they are before the changes. */
export function entryFinder(
  sheets: ReadonlyMap<string, string>,
  changesOf: (sheet: string) => readonly Change[],
  shared: readonly string[],
): EntryFinder {
  const names = new Map([...sheets.keys()].map((name) => [name.toLowerCase(), name]));
  const known = new Map<string, ReadonlyMap<number, Entry>>();
  const read = (sheet: string) => {
    const entries = new Map<number, Entry>();
    const xml = sheets.get(sheet) ?? "";
    const add = (column: number, row: number, value: string, isNew: boolean) => {
      const entry = entries.get(row) ?? { values: new Map<number, string>(), isNew };
      entries.set(row, entry);
      if (value) entry.values.set(column, asStored(value.trim().toLowerCase()));
    };
    scanSheet(xml, {
      cell: (cell: SheetCell) => {
        if (!cell.isBlank) add(cell.column, cell.row, textOfCell(cell, xml, shared), false);
      },
    });
    for (const { column, row, value } of changesOf(sheet))
      if (value !== null) add(column, row, /^=./.test(`${value}`) ? "" : `${value}`, true);
    return entries;
  };
  return (name, row) => {
    const sheet = names.get(name.toLowerCase());
    if (sheet === undefined) return undefined;
    const entries = known.get(sheet) ?? read(sheet);
    known.set(sheet, entries);
    return entries.get(row);
  };
}

interface Reference {
  readonly token: string;
  readonly sheet: string;
  readonly row: number;
}

/** Those to one row of another sheet that go on from row to row. */
const rowsElsewhere = (formula: string, own: string): Reference[] =>
  [...formula.matchAll(TOKENS)].flatMap(([token, written, cells]) => {
    const sheet = written?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'") ?? own;
    const rows = new Set(cells?.split(":").map((end) => /^\$?[a-z]+(\d+)$/i.exec(end)?.[1]));
    const [row] = rows;
    return row && rows.size === 1 && sheet.toLowerCase() !== own.toLowerCase()
      ? { token, sheet, row: Number(row) }
      : [];
  });

const isWords = (value: string) => Number.isNaN(Number(value));

interface Neighbour {
  readonly row: number;
  readonly formula: string;
}

/**
 * Whether a formula that a new row gets from its neighbours reads a row of another sheet where another entry stands, or
 * none yet. What the neighbours have in common with the rows that they read, such as a name, tells whose row it is.
 */
export function readsAnotherEntry(
  formula: string,
  { sheet, row }: { readonly sheet: string; readonly row: number },
  neighbours: readonly Neighbour[],
  entryIn: EntryFinder,
): boolean {
  const elsewhere = formula.includes("!") ? rowsElsewhere(formula, sheet) : [];
  if (!elsewhere.length) return false;
  const beside = neighbours.map((one) => ({ row: one.row, read: rowsElsewhere(one.formula, sheet) }));
  return elsewhere.some(({ token, ...read }, index) => {
    const readers = beside.filter((one) => one.read.some((other) => other.token === token)).length;
    // All rows read that one, such as a rate for all.
    if (readers > 1) return false;
    const there = entryIn(read.sheet, read.row);
    if (!there) return true;
    const own = entryIn(sheet, row)?.values ?? NO_VALUES;
    const pairs = beside.map((one) =>
      columnsAlike(entryIn(sheet, one.row), entryIn(read.sheet, one.read[index]?.row ?? 0)),
    );
    const [first = new Map<string, Alike>(), ...others] = pairs;
    const common = [...first].flatMap(([key, pair]) => (others.every((one) => one.has(key)) ? pair : []));
    const names = common.filter(({ value }) => isWords(value));
    const areSame = (names.length ? names : common).flatMap(({ column, other }) => {
      const [value, text] = [own.get(column), there.values.get(other)];
      // A new row there may have its name from a formula.
      return value === undefined || (there.isNew && text === undefined) ? [] : value === text;
    });
    if (there.isNew) return areSame.length > 0 && !areSame.includes(true);
    if (areSame.length) return areSame.includes(false);
    // Without a name of its own, it may take that from there too.
    return readers > 0 || [...own.values()].some(isWords);
  });
}

const NO_VALUES: ReadonlyMap<number, string> = new Map();

interface Alike {
  readonly column: number;
  readonly other: number;
  readonly value: string;
}

/** The columns of two rows that hold the same. */
function columnsAlike(one: Entry | undefined, other: Entry | undefined): ReadonlyMap<string, Alike> {
  const alike = new Map<string, Alike>();
  for (const [column, value] of one?.values ?? [])
    for (const [beside, text] of other?.values ?? [])
      if (text === value) alike.set(`${column} ${beside}`, { column, other: beside, value });
  return alike;
}
