/*
 * Formulas that read the same row of another sheet, as `C2*Staff!C2` takes the rate of the person who stands in row 2 of
 * both, or the same column, as `Oct!D2+Nov!D2` takes the costs of one depot. In a new row or column, such a formula reads
 * whoever stands in that one there.
 */
import { isShared, SheetFormulas, shiftedFormula } from "./formulas.ts";
import { type Area, areasIn, TOKENS } from "./moved-cells.ts";
import type { Change } from "./sheet-changes.ts";
import {
  columnLetters,
  columnNumber,
  type Insertion,
  type SheetCell,
  scanSheet,
  textOfCell,
} from "./sheet-text.ts";
import { DAY_MS, momentIn, timeNumber } from "./times.ts";

/** What stands in a row, by column, or in a column, by row. */
interface Entry {
  readonly values: Map<number, string>;
  /** It is written now, and nothing stood there before. */
  readonly isNew: boolean;
  readonly formulas: ReadonlyMap<number, string>;
  /** It works out others of its sheet. */
  readonly isTotal: boolean;
}

interface Line extends Pick<Entry, "values" | "isNew"> {
  readonly withFormula: SheetCell[];
  readonly written: [across: number, formula: string][];
}

interface Lines {
  readonly lines: ReadonlyMap<number, Line>;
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

/** The rows of all sheets, or their columns. */
export interface Entries {
  readonly isColumn: boolean;
  readonly at: (sheet: string, line: number) => Entry | undefined;
  /** What was found of a column holds for all of its formulas, which may be thousands. */
  readonly known: Map<string, boolean>;
}

/** Reads a sheet once, when one of its lines is first asked for. The sheets are as they are before the changes. */
export function entriesOf(
  sheets: ReadonlyMap<string, string>,
  changesOf: (sheet: string) => readonly Change[],
  texts: readonly string[],
  isColumn = false,
): Entries {
  const names = new Map([...sheets.keys()].map((name) => [name.toLowerCase(), name]));
  const known = new Map<string, Lines>();
  const found = new Map<string, Entry>();
  const placeOf = ({ column, row }: Pick<Change, "column" | "row">) =>
    isColumn ? ([column, row] as const) : ([row, column] as const);
  const read = (sheet: string): Lines => {
    const lines = new Map<number, Line>();
    const shared: SheetCell[] = [];
    const xml = sheets.get(sheet) ?? "";
    const lineAt = (at: number, isNew: boolean): Line => {
      const line: Line = lines.get(at) ?? { values: new Map(), isNew, withFormula: [], written: [] };
      lines.set(at, line);
      return line;
    };
    scanSheet(xml, {
      cell: (cell: SheetCell) => {
        if (cell.isBlank) return;
        const [at, across] = placeOf(cell);
        const { values, withFormula } = lineAt(at, false);
        const value = textOfCell(cell, xml, texts);
        if (value) values.set(across, asStored(value.trim().toLowerCase()));
        if (cell.formula) withFormula.push(cell);
        if (isShared(cell) && />[^<]/.test(cell.formula)) shared.push(cell);
      },
    });
    for (const change of changesOf(sheet)) {
      const { value } = change;
      const [at, across] = placeOf(change);
      // A new row may be left to its columns' formulas from end to end.
      const { values, written } = lineAt(at, true);
      if (value === null) continue;
      if (/^=./.test(`${value}`)) written.push([across, `${value}`.slice(1)]);
      else if (value !== "") values.set(across, asStored(`${value}`.trim().toLowerCase()));
    }
    return { lines, shared };
  };
  const at: Entries["at"] = (name, line) => {
    const key = `${line} ${name.toLowerCase()}`;
    const before = found.get(key);
    const sheet = names.get(name.toLowerCase());
    if (before || sheet === undefined) return before;
    const { lines, shared } = known.get(sheet) ?? read(sheet);
    known.set(sheet, { lines, shared });
    const own = lines.get(line);
    if (!own) return undefined;
    const texts = new SheetFormulas(
      own.withFormula.some(isShared) ? [...shared, ...own.withFormula] : own.withFormula,
    );
    const formulas = new Map([
      ...own.withFormula.map((cell) => [placeOf(cell)[1], texts.textOf(cell) ?? ""] as const),
      ...own.written,
    ]);
    const isTotal = [...formulas.values()].some((text) =>
      isOfOthers(areasIn(text, sheet), sheet, line, isColumn),
    );
    const entry = { values: own.values, isNew: own.isNew, formulas, isTotal };
    // Before what it repeats is looked up, since two cells may read each other.
    found.set(key, entry);
    for (const [across, text] of formulas) {
      const value = own.values.has(across) ? undefined : valueRepeated(text, sheet, entries);
      if (value !== undefined) own.values.set(across, value);
    }
    return entry;
  };
  const entries = { isColumn, at, known: new Map<string, boolean>() };
  return entries;
}

const spanOf = (area: Area, isColumn: boolean) =>
  isColumn ? ([area.fromColumn, area.toColumn] as const) : ([area.fromRow, area.toRow] as const);

/** Whether a formula reads several lines of its own sheet, and not the one that it stands in. */
function isOfOthers(areas: readonly Area[], sheet: string, line: number, isColumn: boolean): boolean {
  const spans = areas.map((area) => spanOf(area, isColumn));
  return (
    new Set(spans.flat()).size > 1 &&
    areas.every((area) => area.sheet === sheet.toLowerCase()) &&
    !spans.some(([from, to]) => from <= line && line <= to)
  );
}

/** What a formula shows that only repeats another cell, as `IF(Staff!A2="","",Staff!A2)` does. */
function valueRepeated(formula: string, sheet: string, { isColumn, at }: Entries): string | undefined {
  if (!isRepeating(formula)) return undefined;
  const [area] = areasIn(formula, sheet);
  if (!area) return undefined;
  const [line, across] = [spanOf(area, isColumn)[0], spanOf(area, !isColumn)[0]];
  return at(area.sheet, line)?.values.get(across);
}

export const isRepeating = (formula: string): boolean =>
  !/[^\s"'=(),]/.test(
    formula.replace(TOKENS, (token, _, place) => (place || /^IF$/i.test(token) ? "" : token)),
  );

interface Reference {
  readonly token: string;
  readonly sheet: string;
  readonly line: number;
}

/** Those to one line of another sheet that go on from line to line. */
const linesElsewhere = (formula: string, own: string, isColumn: boolean): Reference[] =>
  [...formula.matchAll(TOKENS)].flatMap(([token, written, cells]) => {
    const sheet = written?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'") ?? own;
    const place = isColumn ? /^([a-z]+)(?:\$?\d+)?$/i : /^\$?[a-z]+(\d+)$/i;
    const lines = new Set(cells?.split(":").map((end) => place.exec(end)?.[1]?.toUpperCase()));
    const [line] = lines;
    return line && lines.size === 1 && !isSame(sheet, own)
      ? { token, sheet, line: isColumn ? columnNumber(line) : Number(line) }
      : [];
  });

const isWords = (value: string) => Number.isNaN(Number(value));

interface Neighbour {
  readonly line: number;
  readonly formula: string;
}

/**
 * Whether a formula that a new row or column gets from its neighbours reads one of another sheet where another entry stands,
 * the totals, or none yet. What the neighbours have in common with the lines that they read, such as a name, tells whose
 * line it is. The new one may get its name from a formula too: `goingOn` are those of the lines that cross it.
 */
export function readsAnotherEntry(
  formula: string,
  { sheet, line }: { readonly sheet: string; readonly line: number },
  neighbours: readonly Neighbour[],
  entries: Entries,
  goingOn: (across: number) => string,
): boolean {
  const readBy = (text: string) => linesElsewhere(text, sheet, entries.isColumn);
  const elsewhere = formula.includes("!") ? readBy(formula) : [];
  if (!elsewhere.length) return false;
  // The totals read no other sheet.
  const beside = neighbours
    .map((one) => ({ line: one.line, read: readBy(one.formula) }))
    .filter(({ read }) => read.length === elsewhere.length);
  return elsewhere.some(({ token, ...read }, index) => {
    const readers = beside.filter((one) => one.read.some((other) => other.token === token)).length;
    // All lines read that one, such as a rate for all.
    if (readers > 1) return false;
    const pairs = beside.map((one) => [one.line, one.read[index]?.line ?? 0] as const);
    return once(entries, [sheet, line, read.sheet, read.line, readers, ...pairs.flat()], () => {
      const there = entries.at(read.sheet, read.line);
      if (!there) return true;
      const readBeside = pairs.map(
        ([own, other]) => [entries.at(sheet, own), entries.at(read.sheet, other)] as const,
      );
      if (there.isTotal && !readBeside.some(([, one]) => one?.isTotal)) return true;
      const own = entries.at(sheet, line)?.values ?? NO_VALUES;
      const areSame = namesAlike(readBeside).flatMap(({ across, other }) => {
        // What the next line repeats too is the name of that one.
        const ofFormula = readers ? undefined : valueRepeated(goingOn(across), sheet, entries);
        const value = own.get(across) ?? ofFormula;
        const text = there.values.get(other);
        // A new line there may have its name from a formula.
        return value === undefined || (there.isNew && text === undefined) ? [] : value === text;
      });
      if (there.isNew) return areSame.length > 0 && !areSame.includes(true);
      if (areSame.length) return areSame.includes(false);
      // Without a name of its own, it may take that from there too.
      return readers > 0 || [...own.values()].some(isWords);
    });
  });
}

function once({ known }: Entries, parts: readonly (string | number)[], find: () => boolean): boolean {
  const key = parts.join("\n");
  const found = known.get(key) ?? find();
  known.set(key, found);
  return found;
}

/**
 * The cells that lack a row or column which was put into another sheet: those before them read the ones before it there, and
 * they have its name, but still read the total behind it, or nothing.
 */
export function cellsLackingNewLines(
  sheets: ReadonlyMap<string, string>,
  insertions: readonly Pick<Insertion, "sheet" | "at" | "count">[],
  entries: Entries,
): Map<string, Pick<Change, "column" | "row">[]> {
  const { isColumn } = entries;
  const bySheet = new Map<string, Pick<Change, "column" | "row">[]>();
  const linesBefore = insertions.map(({ at }) => (isColumn ? columnLetters(at - 1) : `${at - 1}`));
  for (const [sheet, xml] of insertions.length ? sheets : []) {
    if (!READING_ELSEWHERE.test(xml)) continue;
    const cells: SheetCell[] = [];
    scanSheet(xml, { cell: (cell) => cell.formula && cells.push(cell) });
    const formulas = new SheetFormulas(cells);
    const readIn = (text: string) => linesElsewhere(text, sheet, isColumn);
    const placeOf = (line: number, across: number) =>
      isColumn ? { column: line, row: across } : { column: across, row: line };
    const pairOf = (line: number, there?: Reference) =>
      there ? [[entries.at(sheet, line), entries.at(there.sheet, there.line)] as const] : [];
    const lacking = cells.flatMap(({ column, row }) => {
      // A long sheet has hundreds of thousands that read other lines.
      const text = formulas.textOf({ column, row }) ?? "";
      if (!linesBefore.some((before) => text.includes(before))) return [];
      const [line, across] = isColumn ? [column, row] : [row, column];
      const found = new Set<number>();
      for (const [index, read] of readIn(text).entries()) {
        const put = insertions.find((one) => isSame(one.sheet, read.sheet) && one.at - 1 === read.line);
        if (!put) continue;
        const before = readIn(formulas.textOf(placeOf(line - 1, across)) ?? "")[index];
        for (let next = line + 1; next <= line + put.count; next += 1) {
          const entry = entries.at(sheet, next);
          const isRead = readIn(entry?.formulas.get(across) ?? "").some(
            (one) => isSame(one.sheet, put.sheet) && one.line >= put.at && one.line < put.at + put.count,
          );
          if (!entry || entry.isNew || isRead) continue;
          const key = [sheet, next, put.sheet, put.at, before?.sheet ?? "", before?.line ?? 0];
          const hasName = () =>
            hasNameOfNew(
              entry,
              put,
              namesAlike([...pairOf(line, read), ...pairOf(line - 1, before)]),
              entries,
            );
          if (once(entries, key, hasName)) found.add(next);
        }
      }
      return [...found].map((next) => placeOf(next, across));
    });
    if (lacking.length) bySheet.set(sheet, lacking);
  }
  return bySheet;
}

/** Whether one of the lines that were put in has the name of that entry, typed or from a formula that goes on there. */
function hasNameOfNew(
  { values }: Entry,
  { sheet, at, count }: Pick<Insertion, "sheet" | "at" | "count">,
  names: readonly Alike[],
  entries: Entries,
): boolean {
  const goingOn = entries.at(sheet, at - 1)?.formulas;
  const nameIn = (other: number, place: number) => {
    const [columns, rows] = entries.isColumn ? [place + 1, 0] : [0, place + 1];
    const next = shiftedFormula(goingOn?.get(other) ?? "", columns, rows);
    return entries.at(sheet, at + place)?.values.get(other) ?? valueRepeated(next, sheet, entries);
  };
  return names.some(({ across, other }) => {
    const name = values.get(across);
    return (
      name !== undefined && Array.from({ length: count }, (_, place) => nameIn(other, place)).includes(name)
    );
  });
}

const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

const READING_ELSEWHERE = /<(?:[\w.-]+:)?f(?:\s[^>]*)?>[^<]*!/;

const NO_VALUES: ReadonlyMap<number, string> = new Map();

interface Alike {
  readonly across: number;
  readonly other: number;
}

/** What stands in more places of a line, such as a 0 or a cross, is no name. */
const MOST_PLACES = 20;

/** Where all these pairs of lines hold the same: their names, or else figures such as a staff number. */
function namesAlike(
  pairs: readonly (readonly [one: Entry | undefined, other: Entry | undefined])[],
): Alike[] {
  const [first] = pairs;
  const valuesAt = (side: 0 | 1, place: number) => {
    const values = pairs.map((pair) => pair[side]?.values.get(place));
    return values.includes(undefined) ? undefined : values.join("\n");
  };
  const places = new Map<string, number[]>();
  for (const place of first?.[1]?.values.keys() ?? []) {
    const values = valuesAt(1, place);
    if (values === undefined) continue;
    const alike = places.get(values) ?? [];
    alike.push(place);
    places.set(values, alike);
  }
  const common = [...(first?.[0]?.values ?? [])].flatMap(([across, value]) => {
    const others = places.get(valuesAt(0, across) ?? "") ?? [];
    return others.length > MOST_PLACES
      ? []
      : others.map((other) => ({ across, other, isName: isWords(value) }));
  });
  const names = common.filter(({ isName }) => isName);
  return names.length ? names : common;
}
