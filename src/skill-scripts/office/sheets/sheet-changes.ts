import { numberAsCode, withPlainDigits } from "../../../shared/values/index.ts";
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { textWidth } from "../look.ts";
import { refusal } from "../office-call.ts";
import { readAmount } from "./amounts-with-marks.ts";
import { type CellStyles, type Figure, isRoundedIn } from "./cell-styles.ts";
import { areWithComma, figureIn, isUnclear } from "./figures-as-text.ts";
import { continuedFormula, isShared, SheetFormulas, shiftedFormula } from "./formulas.ts";
import { readRange, totalLines } from "./growing-ranges.ts";
import { type Entries, readsAnotherEntry } from "./lines-elsewhere.ts";
import { areasIn, isBalance, readingRow, rowsReadBy } from "./moved-cells.ts";
import {
  attributeOf,
  cellName,
  cellText,
  columnNumber,
  type Edit,
  edited,
  type SheetCell,
  type SheetElement,
  scanSheet,
  valueText,
  wordsText,
} from "./sheet-text.ts";
import { dayIn, longestDay, momentIn, timeNumber } from "./times.ts";

export type CellValue = string | number | boolean | null;

export interface Change {
  readonly column: number;
  readonly row: number;
  /** A text that begins with "=" is a formula. Null empties the cell. */
  readonly value: CellValue;
  /** Of its number. Else the cell keeps its own, or goes on as those around it. */
  readonly format?: string;
  /** What its formula gives. Null where that is not clear. */
  readonly gives?: Figure | null;
}

/** A new column gets the look of another one, with its own number format where one is given. */
export interface ColumnLook {
  readonly like: number;
  readonly format?: string | undefined;
  /** Else it is that of its neighbour, which may hold something else. */
  readonly isAsked?: boolean;
}

/** It has no more decimals than what it sums, and may be longer. */
const SUM_OR_COUNT = /^=\s*(?:SUM|COUNT)(?:A|IFS?)?\([^()]*\)$/i;

const nameOf = ({ column, row }: { readonly column: number; readonly row: number }) => cellName(column, row);

/** In characters. */
const DATE_WIDTH = 10.5;
/** A formula's result is not known yet. So much holds nine digits with their marks. */
export const RESULT_WIDTH = 13;
export const MAX_TEXT_WIDTH = 30;
/** Of a number without a format. */
const MOST_PLAIN_DIGITS = 11;
/** So many on each side of a new one tell how its table looks. */
const CELLS_COMPARED = 8;
/** How far from new ones a row is looked for that they may be like. */
const ROWS_LOOKED_AT = 200;

export const isFormula = (value: CellValue): value is string =>
  typeof value === "string" && /^=./.test(value);

export const isWordsOnly = (value: CellValue): value is string =>
  typeof value === "string" && !isFormula(value);

/** Of a column for a figure, whose digits are wider than the signs between them. */
export const widthOfFigure = (shown: string) =>
  textWidth(shown) - (shown.match(/[.,:;/ -]/g) ?? []).length / 2 + 0.5;

/** As the page shows it. */
export function figureText(value: number, style: string | undefined, styles: CellStyles): string {
  const [code = ""] = styles.numberFormat(style).split(";");
  if (styles.figureOf(style).kind === "time") return code === "General" ? "0:00" : longestDay(code);
  // Without a number format, decimals give way, and a telephone number does not.
  const shown = styles.shownText(value, style) || (/[0#?]/.test(code) ? "" : String(Math.trunc(value)));
  return shown + (code.match(/_./g) ?? []).map(() => " ").join("");
}

function widthNeeded(value: CellValue): number {
  if (value === null) return 0;
  if (isFormula(value)) return RESULT_WIDTH;
  // Its format may group a number's digits and add cents. It seldom shows all of 4.583333333333333, which may be 110 hours.
  const [shown, more] = typeof value === "number" ? [Number(value.toFixed(2)), 5] : [value, 2];
  return Math.min(MAX_TEXT_WIDTH, textWidth(String(shown)) + more);
}

interface NewRow {
  readonly row: number;
  /** By column. */
  readonly values: ReadonlyMap<number, CellValue>;
}

const isHeading = ({ values }: NewRow) =>
  [...values.values()].every((value) => value === null || isWordsOnly(value));

/** Its section's subtotal may stand beside it. */
const beginsSection = ({ row, values }: NewRow) =>
  [...values.values()].some(isWordsOnly) &&
  [...values.values()].every(
    (value) => value === null || isWordsOnly(value) || (isFormula(value) && !rowsReadBy(value).has(row)),
  );

/** All that `#isAlike` asks of a new row. A list of many thousands has few of them. */
const shapeOf = ({ row, values }: NewRow): string =>
  [...values]
    .map(([column, value]) => {
      if (isWordsOnly(value)) return `${column} ${/\p{Nd}/u.test(value) ? "code" : "words"}`;
      if (isFormula(value)) return `${column} ${rowsReadBy(value).has(row) ? "of its row" : "of others"}`;
      return value === null ? "" : `${column} figure`;
    })
    .join();

/** In what else a row may differ from one that it is like. */
type Leeway = "none" | "words" | "subtotal";

/** Rows below each other that are given together, and begin with a heading, unlike others. */
function sectionsIn(changes: readonly Change[]): (readonly [NewRow, ...NewRow[]])[] {
  const rows = new Map<number, Map<number, CellValue>>();
  for (const { column, row, value } of changes)
    rows.set(row, (rows.get(row) ?? new Map<number, CellValue>()).set(column, value));
  const runs: [NewRow, ...NewRow[]][] = [];
  for (const row of [...rows.keys()].sort((one, other) => one - other)) {
    const given: NewRow = { row, values: rows.get(row) ?? new Map() };
    if ([...given.values.values()].every((value) => value === null)) continue;
    const run = runs.at(-1);
    if (run?.at(-1)?.row === row - 1) run.push(given);
    else runs.push([given]);
  }
  return runs.filter((run) => beginsSection(run[0]) && !run.every(beginsSection));
}

/** The nearest first, and those above before those below. */
function rowsAround(section: readonly [NewRow, ...NewRow[]]): number[] {
  const first = section[0].row;
  const counted = Array.from({ length: ROWS_LOOKED_AT }, (_, index) => index);
  const above = counted.map((index) => first - 1 - index);
  return [...above.filter((row) => row > 0), ...counted.map((index) => first + section.length + index)];
}

/** A sheet's text, with what is needed to put values into it. */
export class Sheet {
  readonly #xml: string;
  readonly #name: string;
  readonly #styles: CellStyles;
  readonly #looks: ReadonlyMap<number, ColumnLook>;
  readonly #rows: SheetElement[] = [];
  readonly #rowsByNumber = new Map<number, SheetElement>();
  readonly #cells = new Map<number, Map<number, SheetCell>>();
  readonly #merged: string[] = [];
  /** The first cell of each, whose room is that of all. */
  readonly #firstOfMerged = new Set<string>();
  #merges: SheetElement | undefined;
  readonly #entries: Entries;
  /** How cells look that are not there yet. */
  readonly #columns: { first: number; last: number; element: SheetElement }[] = [];
  readonly #formulas: SheetFormulas;
  readonly #changes: readonly Change[];
  /** By their cells. */
  readonly #formatsGiven: ReadonlyMap<string, string>;
  /** For each row that was blank, the one that it continues: the last before the new ones, or the first after them. */
  readonly #rowAbove = new Map<number, number>();
  readonly #rowsAfter: ReadonlyMap<number, number>;
  /** The new rows that are like one further up, such as a section's heading, items and subtotal. */
  readonly #rowsLike = new Map<number, number>();
  /** The new rows that work out those above them. */
  readonly #totals: ReadonlySet<number>;
  /** The rows of those that were recognised. */
  readonly #sections: { readonly first: number; readonly last: number }[] = [];
  /** For each row that was put in, the first of those that were put in with it. */
  readonly #firstPutIn = new Map<number, number>();
  /** Such as "30.04.2026", which sorts and counts as no date. */
  readonly #datesAsText: Change[] = [];
  /** Among numbers, those that would read differently as one. */
  readonly #figuresAsText: Change[] = [];
  readonly #unitsToCheck: { column: number; row: number }[] = [];
  readonly #datesTooEarly: Change[] = [];
  readonly #figuresTooWide: Change[] = [];
  /** Dates and figures that somebody wrote as texts are none: these show as their format has them. */
  readonly #texts: Change[] = [];
  /** Their cells show fewer decimals than they have. */
  readonly #figuresRounded: Change[] = [];
  /** What columns need for them that have no width of their own. */
  readonly #widthsOfFigures = new Map<number, number>();
  /** New columns that show longer figures than the one that they are as wide as. */
  readonly #columnsToWiden = new Map<number, number>();
  /** Whether a column that gets such a day has real dates. If not, all its new days become texts, which sort together. */
  readonly #hasDates = new Map<number, boolean>();
  readonly #filledColumns = new Set<number>();
  /** Whether a row has the formulas of the one next to it, by both. */
  readonly #ofTable = new Map<string, boolean>();
  /** The colours that most cells of a column have. */
  readonly #coloursOfColumns = new Map<number, string>();
  /** The rows around a new one that are of its kind, by its neighbours. */
  readonly #rowsBeside = new Map<string, { near: readonly number[]; beyond: readonly number[] }>();
  /** Of columns that have none of their own. */
  #usualWidth = 9;
  /** Whether a group's heading or subtotal stands below it, as is usual. */
  #isSummedBelow = true;
  #data: SheetElement | undefined;
  #size: SheetElement | undefined;

  constructor(
    xml: string,
    name: string,
    styles: CellStyles,
    changes: readonly Change[],
    looks: ReadonlyMap<number, ColumnLook>,
    /** For new rows that stand first in their table, the row below that they are to be like. */
    rowsBelow: ReadonlyMap<number, number> = new Map(),
    /** For each row that was put in, the next one that was there before. */
    rowsAfter: ReadonlyMap<number, number> = new Map(),
    /** In the rows of all sheets. */
    entries: Entries,
  ) {
    this.#entries = entries;
    this.#rowsAfter = rowsAfter;
    this.#xml = xml;
    this.#name = name;
    this.#styles = styles;
    this.#looks = looks;
    this.#changes = changes;
    this.#formatsGiven = new Map(
      changes.flatMap((one) => (one.format ? [[nameOf(one), one.format] as const] : [])),
    );
    this.#totals = totalLines(changes).rows;
    // A large sheet's cells would fill the memory: only those are kept that are changed or say how a column goes on.
    for (const row of rowsAfter.keys()) this.#firstPutIn.set(row, this.#firstPutIn.get(row - 1) ?? row);
    const nearby = new Set(
      changes.flatMap(({ row }) => {
        const last = this.#above(row);
        const before = this.#above(last);
        return [row, row - 1, last, before, this.#above(before)];
      }),
    );
    const written = new Set(changes.map(({ row }) => row));
    for (const row of written)
      for (let one = this.#above(row), left = CELLS_COMPARED; left && !written.has(one); left -= 1) {
        nearby.add(one);
        one = this.#above(one);
      }
    for (const first of new Set(rowsAfter.values()))
      for (let row = first, left = CELLS_COMPARED; left; left -= 1) {
        nearby.add(row);
        row = this.#below(row);
      }
    const sections = sectionsIn(changes);
    for (const section of sections) for (const one of rowsAround(section)) nearby.add(one);
    for (const { column, value } of changes)
      if (typeof value === "string" && styles.isTooEarly(value)) this.#hasDates.set(column, false);
    const withFormula: SheetCell[] = [];
    let cells = new Map<number, SheetCell>();
    scanSheet(xml, {
      cell: (cell) => {
        if (this.#hasDates.get(cell.column) === false && Number(cell.value) > 0)
          this.#hasDates.set(cell.column, styles.isOfDays(attributeOf(cell, "s")));
        if (!cell.isBlank) this.#filledColumns.add(cell.column);
        if (nearby.has(cell.row)) cells.set(cell.column, cell);
        if (cell.formula && (nearby.has(cell.row) || isShared(cell))) withFormula.push(cell);
      },
      row: (row) => {
        this.#rows.push(row);
        this.#rowsByNumber.set(row.row, row);
        if (!nearby.has(row.row)) return;
        this.#cells.set(row.row, cells);
        cells = new Map();
      },
      other: (kind, element) => {
        if (kind === "sheetData") this.#data = element;
        else if (kind === "dimension") this.#size = element;
        else if (kind === "outlinePr")
          this.#isSummedBelow = !/^(?:0|false)$/.test(attributeOf(element, "summaryBelow") ?? "");
        else if (kind === "sheetFormatPr")
          this.#usualWidth = Number(attributeOf(element, "defaultColWidth") ?? this.#usualWidth);
        else if (kind === "col") {
          const [first = 0, last = 0] = ["min", "max"].map((name) => Number(attributeOf(element, name)));
          this.#columns.push({ first, last, element });
        } else if (kind === "mergeCells") this.#merges = element;
        else if (kind === "mergeCell") {
          const range = attributeOf(element, "ref") ?? "";
          this.#merged.push(range);
          this.#firstOfMerged.add(range.split(":")[0] ?? "");
        }
      },
    });
    this.#formulas = new SheetFormulas(withFormula);
    const changed = [...new Set(changes.map(({ row }) => row))].sort((one, other) => one - other);
    for (const row of changed)
      if ([...(this.#cells.get(row)?.values() ?? [])].every(({ isBlank }) => isBlank))
        this.#rowAbove.set(row, rowsBelow.get(row) ?? this.#rowAbove.get(row - 1) ?? row - 1);
    for (const section of sections) this.#findRowsLike(section);
  }

  /** Around them stand two sections at least that begin in the same way, else nothing tells a heading from an entry. */
  #findRowsLike(section: readonly [NewRow, ...NewRow[]]): void {
    const [heading, entry] = section;
    const { row: first } = heading;
    if (section.some(({ row }) => !this.#rowAbove.has(row))) return;
    const after = this.#rowsAfter.get(first) ?? 0;
    const around = rowsAround(section);
    // Between the entries of a section, one of words only is another entry.
    if (entry && this.#isAlike(entry, after)) return;
    const known = new Map<string, number[]>();
    const likeIt = (given: NewRow, leeway: Leeway = "none") => {
      const key = `${leeway} ${shapeOf(given)}`;
      const found = known.get(key) ?? [];
      if (known.has(key)) return found;
      known.set(key, found);
      for (const one of around) {
        if (this.#isAlike(given, one, leeway)) found.push(one);
        if (found.length > 1) break;
      }
      return found;
    };
    const lookOf = (row: number) =>
      [...(this.#cells.get(row) ?? [])]
        // Somebody may have given a format to the empty cells beside one of them only.
        .flatMap(([column, cell]) => (cell.isBlank ? [] : `${column} ${attributeOf(cell, "s")}`))
        .join();
    /** The title of the list is alike too, and looks otherwise. */
    const twoLikeIt = (leeway: Leeway = "none") => {
      const looks = new Map<string, number>();
      for (const one of around) {
        if (!this.#isAlike(heading, one, leeway)) continue;
        const other = looks.get(lookOf(one));
        if (other !== undefined) return [other, one];
        looks.set(lookOf(one), one);
      }
      return [];
    };
    const exact = twoLikeIt();
    const headings = exact.length ? exact : twoLikeIt("subtotal");
    const continued = this.#rowAbove.get(first) ?? first - 1;
    // The first section of all stands right before another heading.
    if (!headings.length || (continued < first && headings.includes(continued))) return;
    // An item may lack a supplier that the others have, or have a remark.
    const likes = section.map((given, index) => {
      if (given === heading) return headings[0];
      // Words alone are a remark between items, and else a subtotal that was left empty.
      const isRemark = [section[index - 1], section[index + 1]].every((one) => one && !isHeading(one));
      const leeway = !isHeading(given) ? "words" : isRemark ? "none" : "subtotal";
      return likeIt(given)[0] ?? likeIt(given, leeway)[0];
    });
    const isTotal = (row: number) =>
      [...(this.#cells.get(row)?.keys() ?? [])].some(
        (column) => this.#formulaIn(column, row) && !this.#readsItsRow(column, row),
      );
    const usual = likes.find((like) => like && !headings.includes(like) && !isTotal(like));
    this.#sections.push({ first, last: first + section.length - 1 });
    for (const [index, { row }] of section.entries()) {
      const like = likes[index] ?? usual;
      if (like) this.#rowsLike.set(row, like);
    }
  }

  /** Whether it has words, figures and formulas in the same places, but for the words or a subtotal that it lacks. */
  #isAlike({ row, values }: NewRow, other: number, leeway: Leeway = "none"): boolean {
    const cells = this.#cells.get(other);
    if (!cells || [...cells.values()].every(({ isBlank }) => isBlank)) return false;
    return [...new Set([...values.keys(), ...cells.keys()])].every((column) => {
      const [value, cell] = [values.get(column) ?? null, cells.get(column)];
      const isOfWords = !cell || cell.isBlank || !isFigure(cell);
      if (leeway === "words" && isOfWords && (value === null || isWordsOnly(value))) return true;
      if (!cell || cell.isBlank) return value === null;
      const isOfItsRow = this.#readsItsRow(column, other);
      // It was left to its column's formula.
      if (value === null) return isOfItsRow || (leeway === "subtotal" && cell.formula !== "");
      // A lump sum is no subtotal.
      if (leeway === "words" && cell.formula && !isOfItsRow && !isFormula(value)) return false;
      if (isFormula(value) && cell.formula) return isOfItsRow === rowsReadBy(value).has(row);
      const isWords = isWordsOnly(value);
      return isFigure(cell) ? !isWords || /\p{Nd}/u.test(value) : isWords;
    });
  }

  /** The sheet with these values, and what else became of them. */
  changed() {
    for (const change of this.#changes) this.#refuseHidden(change);
    const { continued, unclear } = this.#continuedRows(this.#changes);
    const filledDown = continued.filter(({ value }) => value !== null);
    const goingOn = this.#balancesGoingOn();
    const filled = new Set(filledDown.map(nameOf));
    const changes = this.#changes.filter((change) => !filled.has(nameOf(change)));
    const newValues = changes.filter(
      ({ column, row, value }) => value !== null && (this.#cell(column, row)?.isBlank ?? true),
    );
    const replaced = changes.filter(
      ({ column, row, value }) => this.#cell(column, row)?.formula && !isFormula(value),
    );
    const xml = edited(this.#xml, this.#edits([...changes, ...continued, ...goingOn]));
    return {
      xml,
      texts: this.#texts,
      sections: this.#sections,
      columnsToWiden: this.#columnsToWiden,
      datesAsText: rangesOf(this.#datesAsText),
      figuresAsText: rangesOf(this.#figuresAsText),
      unitsToCheck: rangesOf(this.#unitsToCheck),
      datesTooEarly: rangesOf(this.#datesTooEarly),
      figuresTooWide: rangesOf(this.#figuresTooWide),
      figuresRounded: rangesOf(this.#figuresRounded),
      newValues: [...newValues, ...filledDown].map(nameOf),
      filledDown: rangesOf([...filledDown, ...goingOn]),
      unclear: rangesOf(unclear),
      formulasReplaced: rangesOf(replaced),
    };
  }

  #cell = (column: number, row: number) => this.#cells.get(row)?.get(column);

  /** The nearest rows that were there before others were put in. */
  #above = (row: number) => (this.#firstPutIn.get(row - 1) ?? row) - 1;
  #below = (row: number) => this.#rowsAfter.get(row + 1) ?? row + 1;

  /** The one that a new row looks like. */
  #rowBefore = (row: number) => this.#rowsLike.get(row) ?? this.#rowAbove.get(row) ?? row - 1;

  /** Of a row that is put in below empty ones of a form, which are filled in the same run: the last of these. */
  #lineOfForm(row: number): number | undefined {
    const line = this.#above(row);
    return this.#rowsAfter.has(row) && this.#rowAbove.has(line) ? line : undefined;
  }

  /** The neighbour of the row that a new one continues, on its other side. */
  #beyond = (last: number, row: number) => (last < row ? this.#above(last) : this.#below(last));

  #formulaIn = (column: number, row: number) => this.#formulas.textOf({ column, row }) ?? "";

  /** Of merged cells only the first is shown. */
  #refuseHidden(change: Change): void {
    if (change.value === null) return;
    for (const range of this.#merged) {
      const [first = "", last = first] = range.split(":");
      const [[left, top], [right, bottom]] = [first, last].map(placeOf) as [
        [number, number],
        [number, number],
      ];
      const { column, row } = change;
      if (column < left || column > right || row < top || row > bottom || nameOf(change) === first) continue;
      const place = `${this.#name}!${nameOf(change)}`;
      throw refusal("MERGED_CELL", `${place} is hidden in the merged cells ${range}. Use ${first}.`);
    }
  }

  /**
   * New rows below a table get the look of its last row, and its columns of formulas go on. A row of totals is no such
   * column: its formula is not that of the row before it. A place left empty in the list of a new row gets its formula
   * too, else the row's own sum would lack. A new row of totals has none but those that it is given: amount times price
   * means nothing there.
   */
  #continuedRows(changes: readonly Change[]): {
    readonly continued: Change[];
    readonly unclear: { readonly column: number; readonly row: number }[];
  } {
    const given = new Map(changes.map((change) => [nameOf(change), change.value]));
    const totals = this.#totals;
    const continued: Change[] = [];
    const unclear: { readonly column: number; readonly row: number }[] = [];
    for (const [row, last] of this.#rowAbove) {
      const like = this.#rowsLike.get(row);
      for (const column of (like && this.#cells.get(like)?.keys()) || []) {
        const own = given.get(cellName(column, row));
        const text = (own ?? null) === null && !totals.has(row) && like ? this.#formulaIn(column, like) : "";
        const shifted = text && like && rowsReadBy(text).has(like) && shiftedFormula(text, 0, row - like);
        const next = shifted && !this.#readsAnotherEntry(column, row, shifted, [like]) && shifted;
        // Its subtotal, which only the new rows tell.
        if (text && !next) unclear.push({ column, row });
        if (next || own === undefined) continued.push({ column, row, value: next ? `=${next}` : null });
      }
      if (like) continue;
      const after = this.#rowsAfter.get(row) ?? last;
      const line = this.#lineOfForm(row);
      const columns = new Set(
        [last, after, line ?? last].flatMap((one) => [...(this.#cells.get(one)?.keys() ?? [])]),
      );
      for (const column of columns) {
        const own = given.get(cellName(column, row));
        // Between two rows with the same formula, a row has it too, whatever its colour.
        const isContinued = this.#isContinued(column, row);
        if ((own ?? null) !== null) continue;
        const mayHaveFormula = !totals.has(row) && (isContinued || this.#rowsAfter.has(row));
        const filled = mayHaveFormula && this.#formulaFor(column, row, last);
        const around = [last, after, this.#beyond(last, row), this.#below(after)];
        const isOfAnother = filled && this.#readsAnotherEntry(column, row, filled, around);
        const next = !isOfAnother && filled;
        // Its colour does not end with its figures.
        const hasLook =
          isContinued ||
          (line && this.#styleThere(column, row)) ||
          (this.#styleBelow(column, row) ?? this.#usualStyle(column, row));
        if (next || (own === undefined && hasLook))
          continued.push({ column, row, value: next ? `=${next}` : null });
        if (isOfAnother) unclear.push({ column, row });
        if (isOfAnother || !mayHaveFormula || !this.#isUnclear(column, row, last, next || "")) continue;
        unclear.push({ column, row });
        // What stands below may have to go on from it.
        if (after === row + 1 && this.#readsItsRow(column, after)) unclear.push({ column, row: after });
      }
    }
    const toCheck = [...unclear, ...this.#amountsLacking(continued), ...this.#formulasLacking(continued)];
    return { continued, unclear: [...new Map(toCheck.map((one) => [nameOf(one), one])).values()] };
  }

  #readsAnotherEntry(column: number, row: number, formula: string, around: readonly number[]): boolean {
    const neighbours = [...new Set(around)].flatMap((one) => {
      const text = this.#formulaIn(column, one);
      return text ? { line: one, formula: text } : [];
    });
    const [nearest = row] = around;
    const goingOn = (one: number) => shiftedFormula(this.#formulaIn(one, nearest), 0, row - nearest);
    return readsAnotherEntry(formula, { sheet: this.#name, line: row }, neighbours, this.#entries, goingOn);
  }

  /** The places that new entries left to their column's formula, and that got none. */
  #formulasLacking(continued: readonly Change[]) {
    const entries = new Set(
      this.#changes.flatMap(({ row, value }) => (typeof value === "number" ? row : [])),
    );
    const filled = new Set(continued.flatMap((one) => (one.value === null ? [] : nameOf(one))));
    const isWorkedOut = new Map<number, boolean>();
    return this.#changes.filter((change) => {
      const { column, row, value } = change;
      if (value !== null || filled.has(nameOf(change)) || !entries.has(row) || !this.#rowAbove.has(row))
        return false;
      if (!isWorkedOut.has(column)) {
        const figures = [...this.#cells].flatMap(([one, cells]) => {
          const cell = cells.get(column);
          return cell && isFigure(cell) ? one : [];
        });
        const ofTheirRow = figures.filter((one) => this.#readsItsRow(column, one));
        isWorkedOut.set(column, 2 * ofTheirRow.length > figures.length);
      }
      return isWorkedOut.get(column);
    });
  }

  /** The places that a new subtotal adds up, and that stay empty where others of their column are worked out. */
  #amountsLacking(continued: readonly Change[]) {
    const rows = new Map<number, Map<number, CellValue>>();
    for (const { column, row, value } of [...this.#changes, ...continued])
      if (value !== null) rows.set(row, (rows.get(row) ?? new Map<number, CellValue>()).set(column, value));
    const added = this.#changes.flatMap(({ row, value }) => {
      if (!isFormula(value) || !this.#rowAbove.has(row)) return [];
      return areasIn(value, this.#name)
        .filter((area) => area.sheet === this.#name.toLowerCase() && area.fromColumn === area.toColumn)
        .filter((area) => area.toRow < row || area.fromRow > row);
    });
    const found: { column: number; row: number }[] = [];
    const isWorkedOut = new Map<number, boolean>();
    /** Each place is looked at once, also where a sum grows with each row. */
    const seen = new Map<number, number>();
    for (const { fromColumn: column, fromRow, toRow } of added.sort(
      (one, other) => one.fromRow - other.fromRow,
    )) {
      const known = [...(isWorkedOut.has(column) ? [] : this.#cells.keys())];
      if (known.length)
        isWorkedOut.set(
          column,
          known.some((one) => this.#readsItsRow(column, one)),
        );
      if (!isWorkedOut.get(column)) continue;
      for (let row = Math.max(fromRow, (seen.get(column) ?? 0) + 1); row <= toRow; row += 1) {
        seen.set(column, row);
        const given = this.#rowAbove.has(row) && rows.get(row);
        if (given && !given.has(column) && ![...given.values()].every(isWordsOnly))
          found.push({ column, row });
      }
    }
    return found;
  }

  #readsItsRow = (column: number, row: number) => rowsReadBy(this.#formulaIn(column, row)).has(row);

  /** Whether the cells around a new one leave open what it is to have. `next` is what they suggest. */
  #isUnclear(column: number, row: number, last: number, next: string): boolean {
    const after = this.#rowsAfter.get(row) ?? last;
    if (!next) {
      // A balance may also begin with an amount that was typed in.
      const [first, second] = [this.#cell(column, after), this.#below(after)];
      const isBegun = first && isFigure(first) && isBalance(this.#formulaIn(column, second), column, second);
      return isBegun || [last, after].some((one) => this.#readsItsRow(column, one));
    }
    const around = new Set([this.#beyond(last, row), last, after, this.#below(after)]);
    const formulas = [...around].filter((one) => this.#formulaIn(column, one));
    // One alone may be the beginning of a balance. Between two balances, a row may belong to either.
    return (
      (formulas.length === 1 && !isBalance(next, column, row)) ||
      (this.#isBeforeBalance(column, row) && !this.#isBegunBy(column, row))
    );
  }

  #formulaFor(column: number, row: number, last: number): string | null {
    const textOf = (one: number) => this.#formulaIn(column, one);
    const after = this.#rowsAfter.get(row) ?? last;
    if (this.#isBegunBy(column, row)) {
      const next = this.#below(after);
      return this.#firstPutIn.get(row) === row
        ? readingRow(textOf(after), after, row)
        : shiftedFormula(textOf(next), 0, row - next);
    }
    // Near the header, only the rows below say how a column goes on.
    const pairs = [
      [this.#beyond(last, row), last] as const,
      [after, last] as const,
      [this.#below(after), after] as const,
    ];
    for (const [far, near] of pairs) {
      const [first, second] = [textOf(far), textOf(near)];
      const next =
        first && second && far !== near && continuedFormula([first, second], near - far, row - near);
      if (next) return next;
    }
    const isWithin = (near: number, ...rows: number[]) =>
      [...rowsReadBy(textOf(near))].every((one) => rows.includes(one));
    const balance = [last, after].find(
      (near) => isBalance(textOf(near), column, near) && isWithin(near, near, near - 1),
    );
    if (balance) return shiftedFormula(textOf(balance), 0, row - balance);
    const isOfItsRow = rowsReadBy(textOf(last)).has(last) && isWithin(last, last);
    return this.#rowsAfter.has(row) && isOfItsRow && !textOf(this.#beyond(last, row))
      ? shiftedFormula(textOf(last), 0, row - last)
      : null;
  }

  /** A balance begins with an amount that stands elsewhere, and goes on from row to row. */
  #isBeforeBalance(column: number, row: number): boolean {
    const first = this.#rowsAfter.get(row);
    if (!first) return false;
    const [text, next] = [this.#formulaIn(column, first), this.#below(first)];
    return (
      rowsReadBy(text).has(first) &&
      !isBalance(text, column, first) &&
      isBalance(this.#formulaIn(column, next), column, next)
    );
  }

  /** New rows before the first one of a balance are its beginning then. */
  #isBegunBy = (column: number, row: number): boolean =>
    this.#isBeforeBalance(column, row) && !this.#formulaIn(column, this.#above(row));

  /** The former first row of such a balance. */
  #balancesGoingOn(): Change[] {
    const given = new Set(this.#changes.map(nameOf));
    return [...new Set(this.#rowsAfter.values())].flatMap((row) => {
      const next = this.#below(row);
      return [...(this.#cells.get(row)?.keys() ?? [])]
        .filter((column) => !given.has(cellName(column, row)) && this.#isBegunBy(column, row - 1))
        .map((column) => ({
          column,
          row,
          value: `=${shiftedFormula(this.#formulaIn(column, next), 0, row - next)}`,
        }));
    });
  }

  /** Whether a cell belongs to the column above it. A header or a row of totals differs from the row next to it. */
  #isContinued(column: number, row: number): boolean {
    const last = this.#rowAbove.get(row) ?? row - 1;
    const [above, before] = [this.#cell(column, last), this.#cell(column, this.#beyond(last, row))];
    if (!above) return false;
    if (isFigure(above) && !(before && isFigure(before))) return true;
    if (!before) return false;
    const looksAlike = attributeOf(before, "s") === attributeOf(above, "s");
    return looksAlike || this.#isOfTable(last, row) || this.#isFirstEntry(last, row);
  }

  /** Of a table that has no other yet: above it stand only words. */
  #isFirstEntry(last: number, row: number): boolean {
    let header = this.#beyond(last, row);
    while (this.#cells.get(header)?.size && !this.#hasFigures(header)) header = this.#above(header);
    return last < row && this.#hasFigures(last) && !this.#hasFigures(header);
  }

  #hasFigures = (row: number): boolean => [...(this.#cells.get(row)?.values() ?? [])].some(isFigure);

  /** A striped row, or one that was marked with a colour, has the formulas of the one next to it all the same. */
  #isOfTable(last: number, row: number): boolean {
    const next = this.#beyond(last, row);
    const key = `${last} ${next}`;
    const known = this.#ofTable.get(key);
    if (known !== undefined) return known;
    const columns = [...(this.#cells.get(last)?.keys() ?? [])].filter((one) => this.#formulaIn(one, last));
    const isOfTable =
      columns.length > 0 &&
      columns.every((column) => {
        const [text, beside] = [this.#formulaIn(column, last), this.#formulaIn(column, next)];
        const isOfBalance = isBalance(text, column, last) || this.#isBeforeBalance(column, row);
        return isOfBalance || (beside && shiftedFormula(beside, 0, last - next) === text);
      });
    this.#ofTable.set(key, isOfTable);
    return isOfTable;
  }

  #styleAbove(column: number, row: number): string | undefined {
    const like = this.#rowsLike.get(row);
    if (like) return attributeOf(this.#cell(column, like) ?? { head: "" }, "s");
    const last = this.#rowAbove.get(row) ?? row - 1;
    const above = this.#cell(column, last);
    const style = above && attributeOf(above, "s");
    if (this.#isHeading(last)) return this.#styleBelow(column, row);
    if (this.#isContinued(column, row)) return style;
    const below = this.#styleBelow(column, row);
    const before = attributeOf(this.#cell(column, this.#beyond(last, row)) ?? { head: "" }, "s");
    if (below || ![style, before].every((one) => this.#styles.hasUnit(one)))
      return below ?? this.#usualStyle(column, row);
    // Packs of pieces may stand among those of grams.
    const [unit, other] = [style, before].map((one) => this.#styles.figureOf(one).unit);
    if (unit !== other) this.#unitsToCheck.push({ column, row });
    return style;
  }

  #lookOfNewRow(column: number, row: number): string | undefined {
    const look = this.#withColoursOfTable(column, row, this.#styleAbove(column, row));
    const prepared = this.#styleThere(column, row);
    if (!prepared || prepared === this.#styleOfColumn(column)) return look;
    return look === undefined ? prepared : this.#styles.withLinesOf(look, prepared);
  }

  /** In a row that has entries, a colour above may mark somebody else's day: only the number format is the column's. */
  #withFigureAbove({ column, row, value }: Change, style: string | undefined): string | undefined {
    const above = value === null ? undefined : this.#styleAbove(column, row);
    const isAlike = this.#styles.numberFormat(above) === this.#styles.numberFormat(style);
    return above === undefined || isAlike ? style : this.#styles.withFormatOf(style, above);
  }

  /** Within a table, some cells of a column may be wrapped or marked, and a new one looks like most of them. */
  #usualStyle(column: number, row: number): string | undefined {
    const counts = new Map<string | undefined, number>();
    const { near, beyond } = this.#rowsLikeNew(row);
    for (const one of [...near, ...beyond]) {
      const style = this.#lookAt(column, one);
      counts.set(style, (counts.get(style) ?? 0) + 1);
    }
    const most = Math.max(...counts.values());
    return [...counts].find(([, count]) => count === most)?.[0];
  }

  /**
   * A colour that the row above has alone tells something of that row, such as a person's leave. Those that most rows have,
   * or every other one, are the table's.
   */
  #withColoursOfTable(column: number, row: number, style: string | undefined): string | undefined {
    const { near, beyond } = this.#rowsLikeNew(row);
    if (!near.length) return style;
    const looks = near.map((one) => this.#lookAt(column, one));
    const distance = Math.abs(row - this.#rowBefore(row));
    const [own, other] = [0, 1].map((odd) => {
      const stripe = looks.filter((_, index) => (index + distance) % 2 === odd);
      const usual = this.#styles.usualColours(stripe);
      const alike = stripe.filter((one) => this.#styles.coloursOf(one) === this.#styles.coloursOf(usual));
      return stripe.length > 1 && 2 * alike.length > stripe.length ? usual : undefined;
    });
    const isStriped = own && other && this.#styles.coloursOf(own) !== this.#styles.coloursOf(other);
    if (isStriped) return this.#styles.withColoursOf(style, own);
    const all = [...looks, ...beyond.map((one) => this.#lookAt(column, one))];
    const paints = all.map((one) => this.#styles.paintOf(one));
    // A new section's heading or subtotal may be like the only other one.
    const shared = this.#rowsLike.has(row)
      ? all
      : all.filter((_, index) => paints.filter((one) => one === paints[index]).length > 1);
    return shared.length
      ? this.#styles.withColoursOf(style, this.#styles.usualColours(shared))
      : this.#styles.unpainted(style);
  }

  /** Those next to a new row, on the side that it continues and on the other. Totals are like totals only. */
  #rowsLikeNew(row: number) {
    const last = this.#rowBefore(row);
    const after = (!this.#rowsLike.has(row) && this.#rowsAfter.get(row)) || last;
    const key = `${last} ${after}`;
    const known = this.#rowsBeside.get(key);
    if (known) return known;
    const isTotal = (one: number) =>
      [...(this.#cells.get(one)?.keys() ?? [])].some(
        (column) => this.#formulaIn(column, one) && !this.#readsItsRow(column, one),
      );
    const isFilled = (one: number) =>
      [...(this.#cells.get(one)?.values() ?? [])].some((cell) => !cell.isBlank);
    const from = (first: number) => {
      const rows: number[] = [];
      for (let one = first; rows.length < CELLS_COMPARED; one = this.#beyond(one, row)) {
        if (!isFilled(one) || this.#isHeading(one) || isTotal(one) !== isTotal(last)) break;
        rows.push(one);
      }
      // A heading need not be bold.
      while (this.#hasFigures(last) && rows.length && !this.#hasFigures(rows.at(-1) ?? 0)) rows.pop();
      return rows;
    };
    const found = { near: from(last), beyond: after === last ? [] : from(after) };
    this.#rowsBeside.set(key, found);
    return found;
  }

  /** Its row may have a look for the cells that are not there. */
  #lookAt(column: number, row: number): string | undefined {
    const element = this.#cell(column, row) ?? this.#rowsByNumber.get(row);
    return element && attributeOf(element, "s");
  }

  /** Or sums. Years and days as headings are figures too, so only the look tells: it is bold from end to end. */
  #isHeading(row: number): boolean {
    const filled = [...(this.#cells.get(row)?.values() ?? [])].filter(({ isBlank }) => !isBlank);
    return filled.length > 0 && filled.every((cell) => this.#styles.isBold(attributeOf(cell, "s")));
  }

  /** Between a row of another kind and those of a list, a row that is put in looks like the list. */
  #styleBelow(column: number, row: number): string | undefined {
    const after = this.#rowsAfter.get(row);
    const next = after && this.#cell(column, after);
    const style = next && attributeOf(next, "s");
    const further = after && this.#cell(column, this.#below(after));
    return further && attributeOf(further, "s") === style ? style : undefined;
  }

  #columnOf(column: number): SheetElement | undefined {
    return this.#columns.find(({ first, last }) => first <= column && column <= last)?.element;
  }

  #styleOfColumn(column: number): string | undefined {
    const element = this.#columnOf(column);
    return element && attributeOf(element, "style");
  }

  /** Beside the plain one. */
  #styleThere(column: number, row: number): string | undefined {
    const style = attributeOf(this.#cell(column, this.#lineOfForm(row) ?? row) ?? { head: "" }, "s");
    return Number(style ?? 0) > 0 ? style : undefined;
  }

  /** An empty cell below entries may be there for its choices or lines alone, and then looks as they do. */
  #ownStyle(column: number, row: number): string | undefined {
    const style = this.#styleThere(column, row);
    if (!style || !this.#rowAbove.has(row)) return style;
    const look = this.#styles.lookBesideLines(style);
    const isUsual = [this.#styleOfColumn(column), "0"].some(
      (one) => this.#styles.lookBesideLines(one) === look,
    );
    return isUsual && this.#isBelowEntries(row) ? undefined : style;
  }

  /** Not right below a heading, which need not be bold. */
  #isBelowEntries(row: number): boolean {
    const last = this.#rowBefore(row);
    if (this.#isHeading(last)) return false;
    const columns = [...(this.#cells.get(last)?.keys() ?? [])];
    return this.#hasFigures(last) || columns.some((column) => this.#isContinued(column, row));
  }

  /** That of the cell in the same row of the column that this one is to look like. */
  #styleBeside({ column, row, value }: Change): string | undefined {
    const look = this.#looks.get(column);
    const beside = look && this.#cell(look.like, row);
    const own = this.#ownStyle(column, row);
    // In a row that is new too, such as that of the totals, the other column gets its look only now.
    const ofNewRow = () => (look && this.#rowAbove.has(row) ? this.#lookOfNewRow(look.like, row) : undefined);
    const found = beside ? (attributeOf(beside, "s") ?? (own && "0")) : (own ?? ofNewRow());
    const style = beside && !look.isAsked ? this.#withColoursAcross(look.like, row, found) : found;
    if (!look?.format) return style;
    const formatted = this.#styles.withFormat(style, look.format);
    // A header stays a text, but dates may stand beside names.
    const isHeader =
      typeof value === "string" &&
      !isFormula(value) &&
      !(beside && isFigure(beside)) &&
      this.#styles.shownNumber(value, formatted) === null &&
      !momentIn(value);
    return isHeader ? style : formatted;
  }

  /**
   * What a cell shows follows from what its formula reads: an amount beside a column of percentages is one of money. A
   * look that was asked for, or that the cell had, stays. What is not clear is named.
   */
  #fittingFigure(change: Change, style: string | undefined): string | undefined {
    const { column, row, value, gives } = change;
    const look = this.#looks.get(column);
    const shown = this.#styles.figureOf(style);
    // A sheet that is still empty has its lines and typefaces from us, and no number formats.
    const isNew = this.#filledColumns.size === 0 && shown.kind === "number";
    const isKept = look?.isAsked || (this.#ownStyle(column, row) !== undefined && !isNew);
    const isOfNeighbour = look !== undefined && !isKept;
    const toCheck = (fitting = style) => {
      this.#unitsToCheck.push({ column, row });
      return fitting;
    };
    if (typeof value === "number" && isOfNeighbour && shown.kind !== "number" && !this.#isOfSeries(change))
      return toCheck(shown.kind === "day" ? this.#styles.withFormatOf(style) : style);
    if (!isFormula(value) || gives === undefined || gives?.kind === "typed" || gives?.kind === "text")
      return style;
    if (this.#isGoingOn(change)) return style;
    if (!gives) return isOfNeighbour && shown.kind !== "number" ? toCheck() : style;
    if (gives.kind === "ratio") {
      // Among whole numbers, a growth of 0.11 would show as 0.
      const isShown = shown.kind === "number" && (isKept || shown.places !== 0);
      if (isShown || shown.kind === "share") return style;
      // Whether it is a share or a multiple, only its heading tells.
      return toCheck(isKept ? style : this.#styles.withFormat(style, "#,##0.00"));
    }
    if (isNew && gives.kind === "number" && SUM_OR_COUNT.test(value))
      return this.#styles.withFormatOf(style, gives.style);
    // A price of 9.99 times 3 pieces.
    const isRounded = isOfNeighbour && (gives.places ?? 0) > (shown.places ?? Number.POSITIVE_INFINITY);
    if (gives.kind === shown.kind && gives.unit === shown.unit && !isRounded) return style;
    // Amounts may stand in cells without a format, and a rate makes euros of dollars.
    const isCertain = gives.kind !== "number" && gives.kind !== shown.kind;
    if (!isCertain && !isOfNeighbour) return style;
    if (!isKept) {
      if (isOfNeighbour) this.#columnsToWiden.set(column, RESULT_WIDTH);
      return this.#styles.withFormatOf(style, gives.style);
    }
    return shown.kind === "number" ? style : toCheck();
  }

  /** That of the figures above it that a total adds up, where they get one in the same run. */
  #formatOfSummed({ column, row, value, gives }: Change): string | undefined {
    if (!this.#formatsGiven.size || !isFormula(value) || !gives?.style) return undefined;
    const summed = areasIn(value, this.#name).find(
      ({ sheet, fromColumn, toColumn, toRow }) =>
        sheet === this.#name.toLowerCase() && fromColumn === column && toColumn === column && toRow < row,
    );
    const format = summed && this.#formatsGiven.get(cellName(column, summed.toRow));
    // A count of them is none, and a total's own format was meant so.
    const isLikeThem = format && this.#styles.withFormat("0", format) === gives.style;
    const isPlain = this.#styles.numberFormat(this.#ownStyle(column, row)) === "General";
    return isLikeThem && isPlain ? format : undefined;
  }

  /** Whether its formula is that of the cell beside or above it, whose look it has. */
  #isGoingOn({ column, row, value }: Change): boolean {
    const before = this.#rowBefore(row);
    const beside = this.#looks.get(column)?.like ?? column - 1;
    return [
      shiftedFormula(this.#formulaIn(column, before), 0, row - before),
      shiftedFormula(this.#formulaIn(beside, row), column - beside, 0),
    ].some((formula) => formula !== "" && `=${formula}` === value);
  }

  /** Whether its neighbour goes on from a further one, as months do, or shows the same, as where old prices are kept. */
  #isOfSeries({ column, row, value }: Change): boolean {
    const { like = column } = this.#looks.get(column) ?? {};
    const [near, far] = [like, 2 * like - column].map((one) => this.#cell(one, row));
    if (near && isFigure(near) && near.value !== "" && Math.abs(Number(near.value) - Number(value)) < 0.005)
      return true;
    const formatOf = (cell: SheetCell) => this.#styles.numberFormat(attributeOf(cell, "s"));
    return Boolean(near && far && isFigure(far) && formatOf(near) === formatOf(far));
  }

  /** A sum that goes on from the one on its left, such as below a new month. */
  #styleOfSameFormula({ column, row, value }: Change): string | undefined {
    const beside = this.#cell(column - 1, row);
    const isSame =
      isFormula(value) && shiftedFormula(this.#formulaIn(column - 1, row), 1, 0) === value.slice(1);
    return isSame && beside
      ? this.#withColoursAcross(column - 1, row, attributeOf(beside, "s") ?? "0")
      : undefined;
  }

  /** A colour that neither its row nor its column shares, such as that of a sum over budget, is its own cell's alone. */
  #withColoursAcross(column: number, row: number, style: string | undefined): string | undefined {
    const stylesOf = (cells: readonly (SheetCell | undefined)[]) =>
      cells.flatMap((cell) => (cell ? [attributeOf(cell, "s")] : []));
    const ofColumn =
      this.#coloursOfColumns.get(column) ??
      this.#styles.coloursOf(
        this.#styles.usualColours(stylesOf([...this.#cells.values()].map((cells) => cells.get(column)))),
      );
    this.#coloursOfColumns.set(column, ofColumn);
    if (this.#styles.coloursOf(style) === ofColumn) return style;
    const beside = [...(this.#cells.get(row)?.values() ?? [])]
      .sort((one, other) => Math.abs(one.column - column) - Math.abs(other.column - column))
      .slice(0, CELLS_COMPARED);
    return this.#styles.withColoursOf(style, this.#styles.usualColours(stylesOf(beside)));
  }

  /** Its result is as long as that of the formula beside it. */
  #goesOnBeside({ column, row, value, gives }: Change): boolean {
    const look = this.#looks.get(column);
    const beside = look && this.#cell(look.like, row);
    if (!isFormula(value) || !beside?.formula) return false;
    // An amount is longer than the percentage on its left.
    const isLonger = ["amount", "day", "time"].includes(gives?.kind ?? "");
    return !isLonger || this.#styles.figureOf(attributeOf(beside, "s")).kind === gives?.kind;
  }

  /**
   * A new column is as wide as the one that it looks like, but for the room of a long text there, and wider where its cells need
   * that: a figure that is too wide shows as "###".
   */
  #newWidths(): Edit[] {
    const needed = new Map<number, number>();
    const forFigures = new Set(this.#widthsOfFigures.keys());
    const filledRows = this.#changes.flatMap(({ row, value }) => (value === null || value === "" ? [] : row));
    const seen = new Set<number>();
    const table = filledRows.find((row) => seen.has(row) || !seen.add(row)) ?? 0;
    for (const change of this.#changes) {
      const { column, row, value } = change;
      // A title above a table runs on over the cells beside it.
      if (row < table && !this.#cells.has(row)) continue;
      const isDay = typeof value === "string" && this.#styles.styleFor(value, undefined) !== undefined;
      if (isDay) forFigures.add(column);
      // Above the dates of a form, words run on over the cells beside them.
      const isInUse = this.#filledColumns.has(column) && !this.#looks.has(column);
      const isRunningOn = isInUse && isWordsOnly(value) && !isDay;
      const hasRoom = isRunningOn || this.#firstOfMerged.has(nameOf(change)) || this.#goesOnBeside(change);
      const width = hasRoom ? 0 : widthNeeded(value);
      needed.set(column, Math.max(needed.get(column) ?? 0, width, this.#widthsOfFigures.get(column) ?? 0));
    }
    const edits = [...needed]
      .sort(([one], [other]) => one - other)
      .flatMap(([column, width]): Edit[] => {
        const look = this.#looks.get(column);
        const model = look && this.#columnOf(look.like);
        if (
          this.#columnOf(column) ||
          (!model &&
            (width <= this.#usualWidth || (this.#filledColumns.has(column) && !forFigures.has(column))))
        )
          return [];
        const before = this.#columns.findLast(({ last }) => last < column)?.element;
        const at = before ? before.end : (this.#columns[0]?.element.start ?? this.#data?.start ?? 0);
        const beside = Number((model && attributeOf(model, "width")) ?? 0);
        const own = Math.max(width, RESULT_WIDTH);
        const widest = width && beside > 2 * own ? own : Math.max(width, beside);
        const style = model && attributeOf(model, "style");
        const text =
          `<${this.#prefix}col min="${column}" max="${column}" width="${widest}" customWidth="1"` +
          `${style === undefined ? "" : ` style="${escapeXml(style)}"`}/>`;
        return [{ start: at, end: at, text }];
      });
    const [first] = edits;
    if (!first || this.#columns.length) return edits;
    const all = edits.map(({ text }) => text).join("");
    return [{ ...first, text: `<${this.#prefix}cols>${all}</${this.#prefix}cols>` }];
  }

  /** A heading goes over the same columns as the one that it is like. */
  #newMerges(): Edit[] {
    const ranges = this.#merged.flatMap((range) => readRange(range) ?? []);
    const inForm = [...this.#rowAbove.keys()].map((row) => [row, this.#lineOfForm(row)] as const);
    const added = [...inForm, ...this.#rowsLike].flatMap(([row, like]) => {
      if (!like) return [];
      return ranges.flatMap(({ fromColumn, toColumn, fromRow, toRow }) => {
        if (fromRow !== like || toRow !== like) return [];
        const isHiding = this.#changes.some(
          (one) => one.row === row && one.value !== null && one.column > fromColumn && one.column <= toColumn,
        );
        const isMerged = ranges.some((one) => one.fromRow <= row && one.toRow >= row);
        if (isHiding || isMerged) return [];
        return `<${this.#prefix}mergeCell ref="${cellName(fromColumn, row)}:${cellName(toColumn, row)}"/>`;
      });
    });
    const merges = this.#merges;
    if (!merges || !added.length) return [];
    const head = `<${merges.tag} count="${this.#merged.length + added.length}">`;
    return [{ start: merges.start, end: merges.contentStart, text: head + added.join("") }];
  }

  get #prefix(): string {
    return this.#data?.tag.slice(0, -"sheetData".length) ?? "";
  }

  #edits(changes: readonly Change[]): Edit[] {
    const edits = this.#newMerges();
    // A formula that others share goes to them before it is lost.
    const freed = new Set<string>();
    const changed = new Set(changes.map(nameOf));
    for (const cell of changes.flatMap((change) => this.#formulas.dependingOn(change))) {
      if (changed.has(nameOf(cell)) || freed.has(nameOf(cell))) continue;
      freed.add(nameOf(cell));
      const text = cellText(cell, "", formulaText(cell, this.#formulas.textOf(cell) ?? ""));
      edits.push({ start: cell.start, end: cell.end, text });
    }
    const byRow = new Map<number, Change[]>();
    for (const change of changes) byRow.set(change.row, [...(byRow.get(change.row) ?? []), change]);
    const rows = [...byRow].sort(([one], [other]) => one - other);
    const data = this.#data;
    if (this.#rows.length) for (const [number, ofRow] of rows) edits.push(...this.#rowEdits(number, ofRow));
    else if (data) {
      const texts = rows.map(([number, ofRow]) => this.#rowText(number, ofRow, undefined));
      const text = `<${data.tag}>${texts.join("")}</${data.tag}>`;
      edits.push({ start: data.start, end: data.end, text });
    }
    // It names the corner of what is filled, and need not be there.
    if (this.#size) edits.push({ start: this.#size.start, end: this.#size.end, text: "" });
    // What the written figures need is known by now.
    return [...edits, ...this.#newWidths()];
  }

  #rowEdits(number: number, changes: readonly Change[]): Edit[] {
    const inOrder = [...changes].sort((one, other) => one.column - other.column);
    const row = this.#rowsByNumber.get(number);
    const cells = [...(this.#cells.get(number)?.values() ?? [])];
    if (row && cells.length) {
      const edits = inOrder.map((change) => {
        const text = this.#textOf(change, cells[0]?.tag ?? "c");
        const present = this.#cell(change.column, number);
        if (present) return { start: present.start, end: present.end, text };
        const next = cells.find(({ column }) => column > change.column)?.start;
        const at = next ?? cells.at(-1)?.end ?? 0;
        return { start: at, end: at, text };
      });
      return [...this.#newHeight(number, row), ...edits];
    }

    const text = this.#rowText(number, inOrder, row);
    if (row) return [{ start: row.start, end: row.end, text }];
    const at = this.#endOfRowBefore(number);
    return [{ start: at, end: at, text }];
  }

  /** The rows stand in order, and many thousands may be put in above as many others. */
  #endOfRowBefore(number: number): number {
    let [from, to] = [0, this.#rows.length];
    while (from < to) {
      const middle = Math.floor((from + to) / 2);
      if ((this.#rows[middle]?.row ?? 0) < number) from = middle + 1;
      else to = middle;
    }
    return this.#rows[from - 1]?.end ?? this.#rows[0]?.start ?? 0;
  }

  /** So that new items fold up with their section. */
  #levelOf(row: number): number {
    const levelIn = (one = 0) => {
      const beside = this.#rowsByNumber.get(one);
      return Number((beside && attributeOf(beside, "outlineLevel")) ?? 0);
    };
    const like = this.#rowsLike.get(row);
    if (like || this.#totals.has(row)) return levelIn(like);
    const after = this.#rowsAfter.get(row);
    const around = [levelIn(this.#rowBefore(row)), levelIn(after)];
    // Where headings stand above their groups, what follows one may be the next heading. Nothing is to hide it.
    return after && this.#isSummedBelow ? Math.max(...around) : Math.min(...around);
  }

  /** The row whose height a written one gets. Empty ones below entries may be there for their choices alone. */
  #rowAsHigh(number: number): SheetElement | undefined {
    const own = this.#rowsByNumber.get(this.#lineOfForm(number) ?? number);
    const before = this.#rowsByNumber.get(this.#rowBefore(number));
    if (!own) return before;
    const isPrepared = this.#rowAbove.has(number) && !hasOwnHeight(own) && before && hasOwnHeight(before);
    return isPrepared && this.#isBelowEntries(number) ? before : own;
  }

  #newHeight(number: number, row: SheetElement): Edit[] {
    const like = this.#rowAsHigh(number);
    if (!like || like === row) return [];
    const start = row.start + 1 + row.tag.length;
    const head = row.head.replace(/\s(?:ht|customHeight)=(?:"[^"]*"|'[^']*')/g, "");
    return [{ start, end: start + row.head.length, text: head + heightText(like) }];
  }

  /** A row that had no cells. A new one is as high as the one above it. */
  #rowText(number: number, changes: readonly Change[], present: SheetElement | undefined): string {
    const tag = this.#rows[0]?.tag ?? (this.#data?.tag ?? "").replace(/sheetData$/, "row");
    const own = attributesText(present, ["s", "customFormat", "outlineLevel", "collapsed"]);
    const level = present ? 0 : this.#levelOf(number);
    const kept = heightText(this.#rowAsHigh(number)) + own + (level ? ` outlineLevel="${level}"` : "");
    const cells = [...changes]
      .sort((one, other) => one.column - other.column)
      .map((change) => this.#textOf(change, tag.replace(/row$/, "c")));
    return `<${tag} r="${number}"${kept}>${cells.join("")}</${tag}>`;
  }

  #textOf(change: Change, tag: string): string {
    const { column, row, value } = change;
    const present = this.#cell(column, row);
    const own = this.#ownStyle(column, row);
    const ofColumn = this.#columnOf(column);
    const plain = present && attributeOf(present, "s");
    const usual = present ? plain : ofColumn && attributeOf(ofColumn, "style");
    // What holds something plain was meant so.
    const like = () => {
      if (present?.isBlank === false) return plain;
      return this.#rowAbove.has(row) ? this.#lookOfNewRow(column, row) : this.#withFigureAbove(change, usual);
    };
    const beside = this.#looks.get(column)?.isAsked || !own ? this.#styleBeside(change) : undefined;
    const kept = beside ?? own ?? this.#styleOfSameFormula(change) ?? like() ?? usual;
    const format = change.format ?? this.#formatOfSummed(change);
    const given = format ? this.#styles.withFormat(kept, format) : this.#fittingFigure(change, kept);
    const day = this.#dayAsText(change, given);
    const asDate = typeof value === "string" ? this.#styles.styleFor(value, given) : given;
    // A date that is too wide for its column shows as "###", while a text runs on. One of the usual width gets what it needs.
    const written = String(value);
    const isTime = timeNumber(written) !== null;
    const needed = isTime ? widthOfFigure(written) : Math.max(DATE_WIDTH, written.length);
    const isNarrow = asDate !== given && Number(ofColumn && attributeOf(ofColumn, "width")) < needed;
    const style = day?.style ?? (isNarrow ? given : asDate);
    const cell = { column, row, tag, head: style === undefined ? "" : `s="${style}"` };
    if (value === null) return cellText(cell, "", "");
    if (isFormula(value)) return cellText(cell, "", formulaText(cell, value.slice(1)));
    const number =
      typeof value === "string" && !day
        ? (this.#styles.shownNumber(value, style) ?? this.#figureAmongOthers(change, style))
        : null;
    if (typeof value === "number" || number !== null) {
      this.#noteWidth(change, Number(number ?? value), style);
      if (isRoundedIn(this.#styles.numberFormat(style), Number(number ?? value)))
        this.#figuresRounded.push(change);
      return cellText(cell, "", valueText(cell, String(number ?? value)));
    }
    if (day) this.#datesTooEarly.push(change);
    else if (isNarrow || (/\p{Nd}/u.test(`${value}`) && this.#styles.isOfDays(style)))
      this.#datesAsText.push(change);
    if (typeof value === "boolean") return cellText(cell, "b", valueText(cell, value ? "1" : "0"));
    this.#texts.push(change);
    return cellText(cell, "inlineStr", wordsText(cell, withoutControls(day?.text ?? value)));
  }

  /** A figure shows as "###" in a column that is too narrow for it. One that has a width is the user's to widen. */
  #noteWidth(change: Change, figure: number, style: string | undefined): void {
    const { column } = change;
    const own = this.#columnOf(column);
    const width = own ? Number(attributeOf(own, "width")) : this.#usualWidth;
    const needed = widthOfFigure(this.#styles.shownText(figure, style));
    if (!(needed > width) || this.#styles.fitsNarrowColumn(style)) return;
    if (this.#firstOfMerged.has(nameOf(change))) return;
    if (!own) this.#widthsOfFigures.set(column, Math.max(this.#widthsOfFigures.get(column) ?? 0, needed));
    else if (!attributeOf(own, "hidden")) this.#figuresTooWide.push(change);
  }

  /** Among numbers, a figure that was written as text would be left out of every sum. */
  #figureAmongOthers(change: Change, style: string | undefined): number | null {
    const { column, row, value } = change;
    const format = this.#styles.numberFormat(style);
    const amount = readAmount(String(value));
    // Its format shows the currency.
    const isWithUnit = amount?.mark && amount.mark === this.#styles.figureOf(style).unit;
    const text = isWithUnit ? (/[-(]/.test(amount.minus) ? "-" : "") + amount.figure : String(value);
    const [own, above] = [this.#cell(column, row), this.#cell(column, this.#rowBefore(row))];
    const isAmongNumbers = [own, above].some(
      (cell) => cell && isFigure(cell) && !this.#styles.isOfDays(attributeOf(cell, "s")),
    );
    // A header has nothing above it, and stays a text.
    const isForNumbers = isAmongNumbers
      ? /[0#]|^General$/.test(format)
      : /[0#]/.test(format) && (isWithUnit || above?.isBlank === false);
    if (!isForNumbers || this.#styles.isOfDays(style) || isUnclear(text)) return null;
    const figure = /[%٪]/.test(text) && !format.includes("%") ? null : figureIn(text, areWithComma([text]));
    // Among codes such as 0015, "15" is another one.
    if (figure === null || numberAsCode(figure, format)) return null;
    if (format !== "General" || showsAlike(text, figure)) return figure;
    this.#figuresAsText.push(change);
    return null;
  }

  /** Null for what is no day, or becomes a real date. */
  #dayAsText({ column, value }: Change, style: string | undefined) {
    const hasDates = this.#hasDates.get(column);
    const day = typeof value === "string" ? dayIn(value) : null;
    if (hasDates === undefined || !day || !this.#styles.takesDays(style)) return null;
    if (!hasDates) return { text: day, style: this.#styles.withFormat(style, "@") };
    return this.#styles.isTooEarly(day) ? { text: this.#styles.earlyDay(day, style), style } : null;
  }
}

/** Without a number format, the day "12.30" becomes 12.3, and a long number shows in powers of ten. Marks make an amount. */
function showsAlike(text: string, figure: number): boolean {
  const written = withPlainDigits(text);
  if (!/^[\d.]+$/.test(written)) return true;
  return String(figure) === written && !(Number.isInteger(figure) && written.length > MOST_PLAIN_DIGITS);
}

/** Cells that stand below each other become one range: a column may have many thousands. */
export function rangesOf(cells: readonly { readonly column: number; readonly row: number }[]): string[] {
  const ranges: { column: number; row: number; last: number }[] = [];
  const lastOfColumn = new Map<number, (typeof ranges)[number]>();
  for (const { column, row } of cells) {
    const range = lastOfColumn.get(column);
    if (range?.last === row - 1) range.last = row;
    else {
      const begun = { column, row, last: row };
      lastOfColumn.set(column, begun);
      ranges.push(begun);
    }
  }
  return ranges.map(
    ({ column, row, last }) => nameOf({ column, row }) + (last > row ? `:${cellName(column, last)}` : ""),
  );
}

export const isFigure = (cell: SheetCell) =>
  cell.formula !== "" || (cell.value !== "" && (attributeOf(cell, "t") ?? "n") === "n");

const attributesText = (element: SheetElement | undefined, names: readonly string[]): string =>
  names
    .map((name) => {
      const value = element && attributeOf(element, name);
      return value === undefined ? "" : ` ${name}="${escapeXml(value)}"`;
    })
    .join("");

const heightText = (row: SheetElement | undefined) => attributesText(row, ["ht", "customHeight"]);

/** Else it is as high as its texts need. */
const hasOwnHeight = (row: SheetElement) => /^(?:1|true)$/.test(attributeOf(row, "customHeight") ?? "");

function formulaText({ tag }: Pick<SheetCell, "tag">, formula: string): string {
  const name = tag.replace(/c$/, "f");
  return `<${name}>${escapeXml(withoutControls(formula))}</${name}>`;
}

/** XML cannot hold them, and Excel refuses a file with one. */
const withoutControls = (text: string) => text.replace(/(?![\t\n])\p{Cc}/gu, "");

function placeOf(name: string): [column: number, row: number] {
  const [, letters = "", digits] = /^([A-Z]+)(\d+)$/.exec(name) ?? [];
  return [columnNumber(letters), Number(digits)];
}
