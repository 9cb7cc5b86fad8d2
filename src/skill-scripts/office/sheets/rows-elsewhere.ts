/*
 * Formulas that read the same row of another sheet, as `C2*Staff!C2` takes the rate of the person who stands in row 2 of
 * both. In a new row, such a formula reads whoever stands in that row there.
 */
import { isShared, SheetFormulas, shiftedFormula } from "./formulas.ts";
import { areasIn, rowsReadBy, TOKENS } from "./moved-cells.ts";
import type { Change } from "./sheet-changes.ts";
import { cellName, type Insertion, type SheetCell, scanSheet, textOfCell } from "./sheet-text.ts";
import { DAY_MS, momentIn, timeNumber } from "./times.ts";

interface Entry {
  /** By column. */
  readonly values: Map<number, string>;
  /** It is written now, and nothing stood in its row before. */
  readonly isNew: boolean;
  /** By column. */
  readonly formulas: ReadonlyMap<number, string>;
  /** It adds up other rows. */
  readonly isTotal: boolean;
}

interface Row extends Pick<Entry, "values" | "isNew"> {
  readonly withFormula: SheetCell[];
  readonly written: [column: number, formula: string][];
}

interface Rows {
  readonly rows: ReadonlyMap<number, Row>;
  /** The first ones of those that share a formula, which have it written out. */
  readonly shared: readonly SheetCell[];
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
  texts: readonly string[],
): EntryFinder {
  const names = new Map([...sheets.keys()].map((name) => [name.toLowerCase(), name]));
  const known = new Map<string, Rows>();
  const entries = new Map<string, Entry>();
  const read = (sheet: string): Rows => {
    const rows = new Map<number, Row>();
    const shared: SheetCell[] = [];
    const xml = sheets.get(sheet) ?? "";
    const rowOf = (row: number, isNew: boolean): Row => {
      const found: Row = rows.get(row) ?? { values: new Map(), isNew, withFormula: [], written: [] };
      rows.set(row, found);
      return found;
    };
    scanSheet(xml, {
      cell: (cell: SheetCell) => {
        if (cell.isBlank) return;
        const { values, withFormula } = rowOf(cell.row, false);
        const value = textOfCell(cell, xml, texts);
        if (value) values.set(cell.column, asStored(value.trim().toLowerCase()));
        if (cell.formula) withFormula.push(cell);
        if (isShared(cell) && />[^<]/.test(cell.formula)) shared.push(cell);
      },
    });
    for (const { column, row, value } of changesOf(sheet)) {
      // A new row may be left to its columns' formulas from end to end.
      const { values, written } = rowOf(row, true);
      if (value === null) continue;
      if (/^=./.test(`${value}`)) written.push([column, `${value}`.slice(1)]);
      else if (value !== "") values.set(column, asStored(`${value}`.trim().toLowerCase()));
    }
    return { rows, shared };
  };
  const entryIn: EntryFinder = (name, row) => {
    const key = `${row} ${name.toLowerCase()}`;
    const found = entries.get(key);
    const sheet = names.get(name.toLowerCase());
    if (found || sheet === undefined) return found;
    const { rows, shared } = known.get(sheet) ?? read(sheet);
    known.set(sheet, { rows, shared });
    const own = rows.get(row);
    if (!own) return undefined;
    const texts = new SheetFormulas(
      own.withFormula.some(isShared) ? [...shared, ...own.withFormula] : own.withFormula,
    );
    const formulas = new Map([
      ...own.withFormula.map((cell) => [cell.column, texts.textOf(cell) ?? ""] as const),
      ...own.written,
    ]);
    const isTotal = [...formulas.values()].some((text) => {
      const summed = rowsReadBy(text);
      return summed.size > 1 && !summed.has(row) && !summed.has(0);
    });
    const entry = { values: own.values, isNew: own.isNew, formulas, isTotal };
    // Before what it repeats is looked up, since two cells may read each other.
    entries.set(key, entry);
    for (const [column, text] of formulas) {
      const value = own.values.has(column) ? undefined : valueRepeated(text, sheet, entryIn);
      if (value !== undefined) own.values.set(column, value);
    }
    return entry;
  };
  return entryIn;
}

/** What a formula shows that only repeats another cell, as `IF(Staff!A2="","",Staff!A2)` does. */
function valueRepeated(formula: string, sheet: string, entryIn: EntryFinder): string | undefined {
  if (!isRepeating(formula)) return undefined;
  const [area] = areasIn(formula, sheet);
  return area && entryIn(area.sheet, area.fromRow)?.values.get(area.fromColumn);
}

export const isRepeating = (formula: string): boolean =>
  !/[^\s"'=(),]/.test(
    formula.replace(TOKENS, (token, _, place) => (place || /^IF$/i.test(token) ? "" : token)),
  );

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
 * Whether a formula that a new row gets from its neighbours reads a row of another sheet where another entry stands, the
 * totals, or none yet. What the neighbours have in common with the rows that they read, such as a name, tells whose row it
 * is. The new row may get its name from a formula too: `goingOn` are those of its columns.
 */
export function readsAnotherEntry(
  formula: string,
  { sheet, row }: { readonly sheet: string; readonly row: number },
  neighbours: readonly Neighbour[],
  entryIn: EntryFinder,
  goingOn: (column: number) => string,
): boolean {
  const elsewhere = formula.includes("!") ? rowsElsewhere(formula, sheet) : [];
  if (!elsewhere.length) return false;
  // The totals below read no other sheet.
  const beside = neighbours
    .map((one) => ({ row: one.row, read: rowsElsewhere(one.formula, sheet) }))
    .filter(({ read }) => read.length === elsewhere.length);
  return elsewhere.some(({ token, ...read }, index) => {
    const readers = beside.filter((one) => one.read.some((other) => other.token === token)).length;
    // All rows read that one, such as a rate for all.
    if (readers > 1) return false;
    const there = entryIn(read.sheet, read.row);
    if (!there) return true;
    const readBeside = beside.map((one) => entryIn(read.sheet, one.read[index]?.row ?? 0));
    if (there.isTotal && !readBeside.some((one) => one?.isTotal)) return true;
    const own = entryIn(sheet, row)?.values ?? NO_VALUES;
    const pairs = beside.map((one, place) => columnsAlike(entryIn(sheet, one.row), readBeside[place]));
    const areSame = columnsOfNames(pairs).flatMap(({ column, other }) => {
      // What the next row repeats too is the name of that one.
      const ofFormula = readers ? undefined : valueRepeated(goingOn(column), sheet, entryIn);
      const value = own.get(column) ?? ofFormula;
      const text = there.values.get(other);
      // A new row there may have its name from a formula.
      return value === undefined || (there.isNew && text === undefined) ? [] : value === text;
    });
    if (there.isNew) return areSame.length > 0 && !areSame.includes(true);
    if (areSame.length) return areSame.includes(false);
    // Without a name of its own, it may take that from there too.
    return readers > 0 || [...own.values()].some(isWords);
  });
}

/**
 * Formulas that went on from row to row of another sheet until rows were put in there, and now pass over the one with their
 * own name, as where somebody's hours were the total until they had a row.
 */
export function formulasPassingOver(
  sheets: ReadonlyMap<string, string>,
  insertions: readonly Pick<Insertion, "sheet" | "at" | "count">[],
  entryIn: EntryFinder,
): string[] {
  if (!insertions.length) return [];
  const rowsBelow = insertions.map(({ at, count }) => `${at + count}`);
  return [...sheets].flatMap(([sheet, xml]) => {
    if (!READING_ELSEWHERE.test(xml)) return [];
    const cells: SheetCell[] = [];
    scanSheet(xml, { cell: (cell) => cell.formula && cells.push(cell) });
    const formulas = new SheetFormulas(cells);
    const readBy = (column: number, row: number) =>
      rowsElsewhere(formulas.textOf({ column, row }) ?? "", sheet);
    const isPassingOver = ({ column, row }: SheetCell) => {
      // A long sheet has hundreds of thousands that read other rows.
      const text = formulas.textOf({ column, row }) ?? "";
      if (!rowsBelow.some((below) => text.includes(below))) return false;
      const own = readBy(column, row);
      return own.some((read, index) => {
        const put = insertions.find(
          (one) => one.sheet.toLowerCase() === read.sheet.toLowerCase() && one.at + one.count === read.row,
        );
        if (!put || readBy(column, row - 1)[index]?.row !== put.at - 1) return false;
        const pairs = [row - 1, row - 2].flatMap((one) => {
          const there = readBy(column, one)[index];
          return there ? columnsAlike(entryIn(sheet, one), entryIn(there.sheet, there.row)) : [];
        });
        const names = entryIn(sheet, row)?.values;
        const last = entryIn(put.sheet, put.at - 1)?.formulas;
        return columnsOfNames(pairs).some(({ column: one, other }) => {
          const name = names?.get(one);
          return Array.from({ length: put.count }, (_, place) => {
            const goingOn = shiftedFormula(last?.get(other) ?? "", 0, place + 1);
            const typed = entryIn(put.sheet, put.at + place)?.values.get(other);
            return typed ?? valueRepeated(goingOn, put.sheet, entryIn);
          }).some((text) => text !== undefined && text === name);
        });
      });
    };
    return cells.filter(isPassingOver).map(({ column, row }) => `${sheet}!${cellName(column, row)}`);
  });
}

const READING_ELSEWHERE = /<(?:[\w.-]+:)?f(?:\s[^>]*)?>[^<]*!/;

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

/** Those that all the pairs of rows have alike: their names, or else figures such as a staff number. */
function columnsOfNames([first, ...others]: readonly ReadonlyMap<string, Alike>[]): Alike[] {
  const common = [...(first ?? [])].flatMap(([key, pair]) =>
    others.every((one) => one.has(key)) ? pair : [],
  );
  const names = common.filter(({ value }) => isWords(value));
  return names.length ? names : common;
}
