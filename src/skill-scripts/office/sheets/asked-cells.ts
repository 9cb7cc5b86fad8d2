/* What a caller asks of a workbook's cells, with each place where it stands after the new rows and columns. */
import * as z from "zod";
import type { SheetArea, Span } from "../../../shared/engine-plugins/index.ts";
import { refusal } from "../office-call.ts";
import type { CellComment } from "./cell-comments.ts";
import { NUMBER_FORMATS } from "./cell-styles.ts";
import { type addChart, chartSchema, type Place } from "./charts.ts";
import { SheetFormulas } from "./formulas.ts";
import { totalLines } from "./growing-ranges.ts";
import { areasIn, formulaAfter, type Removal } from "./moved-cells.ts";
import type { CommentArea } from "./removed-comments.ts";
import { type Change, type ColumnLook, isFormula } from "./sheet-changes.ts";
import {
  cellName,
  columnLetters,
  columnNumber,
  type Insertion,
  type SheetCell,
  scanSheet,
} from "./sheet-text.ts";

const plainSchema = z.union([z.string(), z.number(), z.boolean(), z.null()]);
const valueSchema = z.union([
  plainSchema,
  z.strictObject({ value: plainSchema, format: z.string().optional() }),
]);

const LETTERS = /^[a-z]{1,3}$/i;
const CELL = /^[a-z]{1,3}[1-9]\d{0,6}$/i;
const lookSchema = z.strictObject({ like: z.string().regex(LETTERS), format: z.string().optional() });
const rowsSchema = z.array(z.array(valueSchema).min(1)).min(1);
/** In new rows, one without cells is an empty line. Over others it could mean to clear them, or to pass them over. */
const newRowsSchema = z.array(z.array(valueSchema)).min(1);
const insertSchema = z.strictObject({ insert: newRowsSchema });
const insertColumnSchema = z.strictObject({
  insertColumn: z.array(valueSchema).min(1),
  inSums: z.boolean().optional(),
});
/** Of a sheet among the others, from 1. */
const positionSchema = z.strictObject({ position: z.int().positive() });
const newSheetSchema = z.strictObject({ newSheet: newRowsSchema, ...positionSchema.partial().shape });
const copySchema = z.strictObject({ copyOf: z.string(), ...positionSchema.partial().shape });
const commentSchema = z.strictObject({ comment: z.string().min(1) });
const commentGoneSchema = z.strictObject({ comment: z.null() });
const chartGoneSchema = z.strictObject({ chart: z.null() });
const removeSchema = z.strictObject({ remove: z.enum(["row", "column"]) });
const removeSheetSchema = z.strictObject({ remove: z.literal("sheet") });
/** For a key such as "[Sales June.xlsx]", by which formulas name another workbook. */
const linkSchema = z.strictObject({ linkTo: z.string().min(1) });
const renameSchema = z.strictObject({ rename: z.string() });
/** The last one goes up as well. */
const orderSchema = z.enum(["up", "down", "emptyFirst"]);
const sortSchema = z.strictObject({
  /** The first column decides, and each further one among rows that are alike in those before it. */
  sortBy: z.union([z.string(), z.array(z.string()).min(1)]),
  /** One for all columns, or one for each. */
  order: z.union([orderSchema, z.array(orderSchema).min(1)]),
  /** Answers the question whether it belongs to the headings. */
  firstRowIsData: z.boolean().optional(),
  /** Such as "sv", where the letters alone do not tell the order, or "zh-u-co-stroke" for names by their strokes. */
  language: z
    .string()
    .regex(/^[a-z]{2,3}(?:-[a-z\d]{2,8})*(?:-u-co-[a-z]{3,8})?$/i)
    .optional(),
});
const areaLookSchema = z.union([
  z.strictObject({
    fill: z
      .string()
      .regex(/^[0-9a-f]{6}$/i)
      .nullable(),
  }),
  z.strictObject({ like: z.int().positive() }),
  z.strictObject({ like: z.string().regex(CELL) }).transform(({ like: cell }) => ({
    like: Number(cell.replace(/\D/g, "")),
    column: columnNumber(cell.replace(/\d/g, "")),
  })),
  z.strictObject({ format: z.string() }),
]);
export const changesSchema = z
  .record(
    z.string(),
    z.union([
      valueSchema,
      lookSchema,
      chartSchema,
      chartGoneSchema,
      insertSchema,
      insertColumnSchema,
      newSheetSchema,
      copySchema,
      removeSchema,
      removeSheetSchema,
      renameSchema,
      linkSchema,
      positionSchema,
      commentSchema,
      commentGoneSchema,
      sortSchema,
      areaLookSchema,
      rowsSchema,
    ]),
  )
  .refine((changes) => Object.keys(changes).length > 0, "expected at least one cell");

type Rows = z.infer<typeof rowsSchema>;

/** A cell, or a whole column. */
const PLACE = /^(?:(.+)!)?\$?([a-z]{1,3})\$?([1-9]\d{0,6})?$/i;

export interface SheetRequest {
  changes: Change[];
  /** By column. */
  readonly looks: Map<number, ColumnLook>;
  charts: Parameters<typeof addChart>[2][];
  /** The corners of charts that go. */
  chartsGone: Place[];
  comments: CellComment[];
  commentsGone: CommentArea[];
  areas: AreaLook[];
  readonly insertions: (Insertion & { readonly column: number; readonly values: Rows; start: number })[];
  readonly newColumns: (Insertion & {
    readonly row: number;
    readonly values: Rows[number];
    readonly inSums: boolean | undefined;
    start: number;
  })[];
  /** The cells that lists name by their first one, without those of new lines, which have no place yet. */
  readonly lists: {
    readonly place: string;
    readonly columns?: Span;
    readonly rows?: Span;
    readonly values?: Rows;
  }[];
}

/**
 * Cells that get the look of those above or below them in the row `like`, or of its one cell in `column`, another background, or
 * another number format.
 */
export type AreaLook = { readonly columns: Span; readonly rows: Span } & z.infer<typeof areaLookSchema>;

/** More would fill the memory. */
const MOST_EMPTIED = 1_000_000;

const ALL: Span = [1, Number.POSITIVE_INFINITY];

const formatOf = (format: string) => NUMBER_FORMATS[format] ?? format;

function cellOf(given: z.infer<typeof valueSchema>): Pick<Change, "value" | "format"> {
  if (typeof given !== "object" || !given) return { value: given };
  const { value, format } = given;
  return { value, ...(format !== undefined && { format: formatOf(format) }) };
}

export const isNewSheet = (given: unknown): given is z.infer<typeof newSheetSchema> =>
  typeof given === "object" && given !== null && "newSheet" in given;

export const isCopy = (given: unknown): given is z.infer<typeof copySchema> =>
  typeof given === "object" && given !== null && "copyOf" in given;

export const isRename = (given: unknown): given is z.infer<typeof renameSchema> =>
  typeof given === "object" && given !== null && "rename" in given;

export const isSheetRemoval = (given: unknown): given is z.infer<typeof removeSheetSchema> =>
  typeof given === "object" && given !== null && "remove" in given && given.remove === "sheet";

export const positionIn = (given: z.infer<typeof changesSchema>[string]): number | undefined =>
  typeof given === "object" && given !== null && "position" in given ? given.position : undefined;

const isLink = (given: unknown): given is z.infer<typeof linkSchema> =>
  typeof given === "object" && given !== null && "linkTo" in given;

/** Each with the file that it leads to, and the one that it is to lead to. */
export const linksToMove = (asked: z.infer<typeof changesSchema>): [from: string, to: string][] =>
  Object.entries(asked).flatMap(([name, given]) =>
    isLink(given) ? [[name.replace(/^\[(.*)\]$/, "$1"), given.linkTo]] : [],
  );

type OfSheet = z.infer<
  | typeof newSheetSchema
  | typeof copySchema
  | typeof renameSchema
  | typeof linkSchema
  | typeof positionSchema
  | typeof removeSheetSchema
>;

/** It belongs to no cell. */
const isOfSheet = (given: z.infer<typeof changesSchema>[string]): given is OfSheet =>
  isNewSheet(given) ||
  isCopy(given) ||
  isRename(given) ||
  isLink(given) ||
  isSheetRemoval(given) ||
  Boolean(positionIn(given));

const isAreaLook = (given: unknown): given is z.infer<typeof areaLookSchema> =>
  typeof given === "object" &&
  given !== null &&
  (Object.hasOwn(given, "fill") ||
    ("like" in given && typeof given.like === "number") ||
    ("format" in given && Object.keys(given).length === 1));

const isCommentGone = (given: unknown): given is z.infer<typeof commentGoneSchema> =>
  typeof given === "object" && given !== null && "comment" in given && given.comment === null;

const isSorting = (given: unknown): given is z.infer<typeof sortSchema> =>
  typeof given === "object" && given !== null && "sortBy" in given;

/** Rows to be sorted by columns whose headings stand above them. */
export type Sorting = ReturnType<typeof areaNamed> & z.infer<typeof sortSchema>;

export function sortingsIn(asked: z.infer<typeof changesSchema>, sheets: readonly string[]): Sorting[] {
  const found = Object.entries(asked).flatMap(([place, given]) =>
    isSorting(given) ? [{ ...areaNamed(place, sheets), ...given }] : [],
  );
  if (found.length && found.length < Object.keys(asked).length)
    throw refusal("TWO_RUNS_NEEDED", "Nothing was written. Rows are sorted in a run of their own.");
  return found;
}

/** Such as "KPI!A2:F5". */
function areaNamed(place: string, sheets: readonly string[]) {
  const [from = "", to = from.replace(/^.*!/, "")] = place.split(/:(?=[^!]*$)/);
  const { sheet, letters, digits } = readPlace(from, sheets);
  const end = readPlace(to, [""]);
  if (!sheet || !digits || !end.digits) throw noSuchCell(place, sheets);
  const inOrder = (one: number, other: number): Span => [Math.min(one, other), Math.max(one, other)];
  return {
    sheet,
    columns: inOrder(columnNumber(letters), columnNumber(end.letters)),
    rows: inOrder(Number(digits), Number(end.digits)),
  };
}

const isRemoval = (given: unknown): given is z.infer<typeof removeSchema> =>
  typeof given === "object" && given !== null && "remove" in given && given.remove !== "sheet";

function findSheet(written: string, sheets: readonly string[]): string | undefined {
  const plain = written
    .replace(/!$/, "")
    .replace(/^'(.*)'$/, "$1")
    .replaceAll("''", "'");
  return sheets.find((one) => one === written || one === plain);
}

export function sheetNamed(written: string, sheets: readonly string[]): string {
  const name = findSheet(written, sheets);
  if (name) return name;
  throw refusal("NO_SUCH_SHEET", `There is no sheet "${written}".`, { sheets });
}

/** One for the rows of a sheet, and one for its columns. */
export function removalsIn(asked: z.infer<typeof changesSchema>, sheets: readonly string[]): Removal[] {
  const found = new Map<string, Removal & { gone: number[] }>();
  let count = 0;
  for (const [place, given] of Object.entries(asked)) {
    if (!isRemoval(given)) continue;
    const { sheet, letters, digits } = readPlace(place, sheets);
    if (!sheet || !digits) throw noSuchCell(place, sheets);
    const isColumn = given.remove === "column";
    const at = isColumn ? columnNumber(letters) : Number(digits);
    const removal = found.get(`${given.remove} ${sheet}`) ?? { sheet, isColumn, gone: [] };
    found.set(`${given.remove} ${sheet}`, removal);
    removal.gone.push(at);
    count += 1;
  }
  if (count && count < Object.keys(asked).length)
    throw refusal(
      "TWO_RUNS_NEEDED",
      "Nothing was written. Rows and columns are removed in a run of their own.",
    );
  return [...found.values()].map((one) => ({
    ...one,
    gone: [...new Set(one.gone)].sort((first, second) => first - second),
  }));
}

function readPlace(place: string, sheets: readonly string[]) {
  const [, written, letters = "", digits] = PLACE.exec(place.trim()) ?? [];
  const name = written?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'");
  const sheet = name === undefined && sheets.length === 1 ? sheets[0] : sheets.find((one) => one === name);
  return { sheet, letters, digits };
}

/** A list of rows may name all the cells that it fills. */
function beginningOf(place: string, given: unknown, sheets: readonly string[]) {
  if (!Array.isArray(given) || !/:[^!]*$/.test(place)) return readPlace(place, sheets);
  const { sheet, columns, rows } = areaNamed(place, sheets);
  const isFilled =
    given.length === rows[1] - rows[0] + 1 &&
    given.every(({ length }) => length === columns[1] - columns[0] + 1);
  if (!isFilled) throw noSuchCell(place, sheets);
  return { sheet, letters: columnLetters(columns[0]), digits: String(rows[0]) };
}

/** For all cells that a place such as "KPI!F8:F9" names. */
function emptyRows(place: string, sheets: readonly string[]): Rows {
  const { columns, rows } = areaNamed(place, sheets);
  const [across, down] = [columns[1] - columns[0] + 1, rows[1] - rows[0] + 1];
  if (across * down > MOST_EMPTIED) throw noSuchCell(place, sheets);
  return Array.from({ length: down }, () => Array<null>(across).fill(null));
}

const noSuchCell = (place: string, sheets: readonly string[]) =>
  refusal("NO_SUCH_CELL", `"${place}" names no cell. Write it as "SHEET!B14".`, { sheets });

/** The cells that each place names, such as "KPI!A2:F5". A row or column is removed with all that it holds. */
export function areasNamed(asked: z.infer<typeof changesSchema>, sheets: readonly string[]): SheetArea[] {
  return Object.entries(asked).flatMap(([place, given]) => {
    if (isSheetRemoval(given)) return [{ sheet: sheetNamed(place, sheets), rows: ALL, columns: ALL }];
    if (isOfSheet(given) || (isCommentGone(given) && findSheet(place, sheets))) return [];
    const [from = "", to = from] = place.split(/:(?=[^!]*$)/);
    const { sheet, letters, digits } = readPlace(from, sheets);
    if (!sheet) return [];
    const end = readPlace(to, [""]);
    const values = Array.isArray(given) ? given : [[]];
    const [row, column] = [Number(digits ?? 1), columnNumber(letters)];
    // `Math.max` takes no list as long as a year of orders.
    const across = values.reduce((most, { length }) => Math.max(most, length), 1);
    const [lastRow, lastColumn] = [Number(end.digits ?? row), columnNumber(end.letters)];
    const rows: Span = [row, Math.max(row + values.length - 1, lastRow)];
    const columns: Span = [column, Math.max(column + across - 1, lastColumn)];
    const removed = isRemoval(given) && given.remove;
    return { sheet, rows: removed === "column" ? ALL : rows, columns: removed === "row" ? ALL : columns };
  });
}

/** A list of rows begins at the named cell. */
export function requestsBySheet(asked: z.infer<typeof changesSchema>, sheets: readonly string[]) {
  const requests = new Map<string, SheetRequest>();
  const requestFor = (sheet: string) => {
    const request: SheetRequest = requests.get(sheet) ?? {
      ...{ changes: [], looks: new Map(), charts: [], chartsGone: [], areas: [] },
      ...{ comments: [], commentsGone: [], insertions: [], newColumns: [], lists: [] },
    };
    requests.set(sheet, request);
    return request;
  };
  for (const [place, one] of Object.entries(asked)) {
    const given = one === null && /:[^!]*$/.test(place) ? emptyRows(place, sheets) : one;
    if (isOfSheet(given) || isRemoval(given) || isSorting(given)) continue;
    if (isAreaLook(given)) {
      const { sheet, ...area } = areaNamed(place, sheets);
      const look = "format" in given ? { format: formatOf(given.format) } : given;
      requestFor(sheet).areas.push({ ...area, ...look });
      continue;
    }
    if (isCommentGone(given)) {
      const whole = findSheet(place, sheets);
      const { sheet, ...area } = whole ? { sheet: whole, columns: ALL, rows: ALL } : areaNamed(place, sheets);
      requestFor(sheet).commentsGone.push(area);
      continue;
    }
    const { sheet, letters, digits } = beginningOf(place, given, sheets);
    const isLook = typeof given === "object" && given !== null && "like" in given;
    if (!letters || !sheet || isLook === Boolean(digits))
      throw isLook
        ? refusal("NO_SUCH_COLUMN", `"${place}" names no column. Write it as "SHEET!G".`, { sheets })
        : noSuchCell(place, sheets);
    const { changes, looks, charts, chartsGone, comments, insertions, newColumns, lists } = requestFor(sheet);
    const column = columnNumber(letters);
    const columnsOf = (values: Rows): Span => [
      column,
      column - 1 + values.reduce((most, { length }) => Math.max(most, length), 1),
    ];
    const rowsOf = ({ length }: readonly unknown[]): Span => [Number(digits), Number(digits) + length - 1];
    if (isLook) {
      const { like, format } = given;
      looks.set(column, { like: columnNumber(like), format: format && formatOf(format), isAsked: true });
      continue;
    }
    if (typeof given === "object" && given !== null && "chart" in given) {
      const corner = { sheet, column, row: Number(digits) };
      if (!given.chart || given.replace) chartsGone.push(corner);
      if (given.chart) charts.push({ place: corner, chart: given });
      continue;
    }
    if (typeof given === "object" && given !== null && "comment" in given) {
      comments.push({ column, row: Number(digits), comment: given.comment });
      continue;
    }
    if (typeof given === "object" && given !== null && "insert" in given) {
      const { insert: values } = given;
      lists.push({ place, columns: columnsOf(values) });
      const at = Number(digits);
      const cells = changesOf(values, column, at);
      const last = at + values.length - 1;
      // A section with its subtotal beside its heading belongs to no sum of the section above.
      const isSection = cells.some(({ row, value }) => {
        const areas = row === at && isFormula(value) ? areasIn(value, "") : [];
        return areas.length > 0 && areas.every((one) => !one.sheet && one.fromRow > at && one.toRow <= last);
      });
      const isLeftOut = isSection || plainTotals(cells).rows.size === values.length;
      const totals = totalLines(cells).rows;
      const continued = values.findLastIndex((_, index) => !totals.has(at + index)) + 1;
      const line = { sheet, at, count: values.length, isLeftOut, continued };
      insertions.push({ ...line, column, values, start: 0 });
      continue;
    }
    if (typeof given === "object" && given !== null && "insertColumn" in given) {
      const { insertColumn: values, inSums } = given;
      lists.push({ place, rows: rowsOf(values) });
      const line = { sheet, isColumn: true, at: column, count: 1, start: 0 };
      const cells = values.map((value) => [value]);
      const isTotal = plainTotals(changesOf(cells, column, Number(digits))).columns.has(column);
      const isLeftOut = !(inSums ?? !isTotal);
      newColumns.push({ ...line, row: Number(digits), values, inSums, isLeftOut });
      continue;
    }
    const values = Array.isArray(given) ? given : [[given]];
    lists.push({ place, columns: columnsOf(values), rows: rowsOf(values), values });
    // `push` takes no list as long as a year of orders at once.
    for (const change of changesOf(values, column, Number(digits))) changes.push(change);
  }
  for (const request of requests.values())
    if (request.lists.length > 1) request.changes = oneForEachCell(request.changes);
  refuseUnclearFormulas(requests);
  for (const request of requests.values()) makeRoom(request);
  return requests;
}

/** The last one, where a list and a place of its own name the same cell. Excel refuses a workbook that has a cell twice. */
const oneForEachCell = (changes: readonly Change[]): Change[] => [
  ...new Map(changes.map((change) => [cellName(change.column, change.row), change])).values(),
];

export const changesOf = (rows: Rows, column: number, row: number): Change[] =>
  rows.flatMap((values, down) =>
    values.map((value, across) => ({ column: column + across, row: row + down, ...cellOf(value) })),
  );

/**
 * New lines that only add up or average what stands before them, such as a quarter's: a sum of the year would count that
 * twice. A surcharge that is worked out from a sum belongs in the total.
 */
export const plainTotals = (changes: readonly Change[]) =>
  totalLines(changes.filter(({ value }) => isFormula(value) && /^=\s*[\w.]+\([^()]*\)\s*$/.test(value)));

/** Such as a bill with more items than rows: the last ones would stand in its sum, which leaves them out. */
export function refuseOverTotals(xml: string, lists: SheetRequest["lists"]): void {
  const withFormula: SheetCell[] = [];
  scanSheet(xml, { cell: (cell) => cell.formula && withFormula.push(cell) });
  const formulas = new SheetFormulas(withFormula);
  const { rows: totals } = totalLines(
    withFormula.map(({ column, row }) => ({
      column,
      row,
      value: `=${formulas.textOf({ column, row }) ?? ""}`,
    })),
  );
  for (const { place, rows: [first] = [0], values = [] } of lists) {
    const isOver = (row: Rows[number], index: number) =>
      index > 0 && totals.has(first + index) && !row.some((value) => isFormula(cellOf(value).value));
    const index = totals.has(first) ? -1 : values.findIndex(isOver);
    if (index > 0)
      throw refusal(
        "OVER_TOTALS",
        `Nothing was written. The list for "${place}" runs into row ${first + index}, which works out those above it. Put as many rows in above it first, with "insert", or give that row its formulas.`,
      );
  }
}

/** Nobody can tell whether its places are those before the run or after it, and a sum would take in other cells. */
function refuseUnclearFormulas(requests: ReadonlyMap<string, SheetRequest>): void {
  const lines = [...requests.values()].flatMap((one) => [...one.insertions, ...one.newColumns]);
  const check = (sheet: string, changes: readonly Change[], own?: Insertion) => {
    for (const { column, row, value } of changes) {
      if (!isFormula(value)) continue;
      if (lines.some((one) => one !== own && formulaAfter(value, sheet, one, () => true) !== value))
        throw twoRunsNeeded(
          `The formula for "${sheet}!${cellName(column, row)}" names cells that the same run moves.`,
        );
    }
  };
  for (const [sheet, { changes, insertions, newColumns }] of requests) {
    check(sheet, changes);
    // `refuseUnclearPlaces` looks at what a new line itself moves.
    for (const one of insertions) check(sheet, changesOf(one.values, one.column, one.at), one);
    for (const one of newColumns)
      check(
        sheet,
        changesOf(
          one.values.map((value) => [value]),
          one.at,
          one.row,
        ),
        one,
      );
  }
}

const WITHOUT_THE_REST =
  "Put in the column first, then the rows, and the rest in a last run, each with the places that it finds.";

export const twoRunsNeeded = (what: string, remedy = WITHOUT_THE_REST) =>
  refusal("TWO_RUNS_NEEDED", `Nothing was written. ${what} ${remedy}`);

/** All places are named as the file has them, and what stands below new rows moves down. */
function makeRoom(request: SheetRequest): void {
  // From below, so that each is made where it is named.
  const insertions = request.insertions.sort((one, other) => other.at - one.at);
  const newColumns = request.newColumns.sort((one, other) => other.at - one.at);
  for (const lines of [insertions, newColumns])
    if (new Set(lines.map(({ at }) => at)).size < lines.length)
      throw refusal(
        "SAME_PLACE",
        "Nothing was written. Rows for one place go into one list, and columns for one place into one run each.",
      );
  // Whoever wrote the list may have counted the new line in it, and each later value would then land beside its place.
  const isCut = (span: Span | undefined, lines: readonly Insertion[]) =>
    span && lines.some(({ at }) => span[0] < at && at <= span[1]);
  const cut = request.lists.find(
    ({ columns, rows }) => isCut(columns, newColumns) || isCut(rows, insertions),
  );
  if (cut) throw twoRunsNeeded(`The values for "${cut.place}" reach over cells that the same run moves.`);
  const movedBy = (lines: readonly Insertion[], place: number) =>
    lines.reduce((sum, one) => sum + (one.at < place ? one.count : 0), place);
  const down = (row: number) => movedBy(insertions, row + 1) - 1;
  const right = (column: number) => movedBy(newColumns, column + 1) - 1;
  for (const one of insertions) one.start = movedBy(insertions, one.at);
  for (const one of newColumns) one.start = movedBy(newColumns, one.at);
  const moved = <T extends { readonly row: number; readonly column: number }>(place: T): T => ({
    ...place,
    row: down(place.row),
    column: right(place.column),
  });
  request.changes = [
    ...request.changes.map(moved),
    ...insertions
      .flatMap(({ values, column, start }) => changesOf(values, column, start))
      .map((change) => ({ ...change, column: right(change.column) })),
    ...newColumns.flatMap(({ values, row, start }) =>
      values.map((value, index) => ({ column: start, row: down(row + index), ...cellOf(value) })),
    ),
  ];
  const looks = [...request.looks];
  request.looks.clear();
  for (const [column, look] of looks) {
    const putIn = newColumns.find(({ at }) => at === column);
    request.looks.set(putIn?.start ?? right(column), { ...look, like: right(look.like) });
  }
  const movedArea = <T extends CommentArea>(area: T): T => ({
    ...area,
    columns: [right(area.columns[0]), right(area.columns[1])],
    rows: [down(area.rows[0]), down(area.rows[1])],
  });
  request.commentsGone = request.commentsGone.map(movedArea);
  request.areas = request.areas.map((area) => ({
    ...movedArea(area),
    ...("like" in area && { like: down(area.like) }),
    ...("column" in area && { column: right(area.column) }),
  }));
  request.chartsGone = request.chartsGone.map(moved);
  request.comments = request.comments.map(moved);
  request.charts = request.charts.map(({ place, chart }) => {
    const of = [...insertions, ...newColumns].reduce(
      (cells, one) => formulaAfter(cells, one.sheet, one, () => true),
      chart.of,
    );
    return { place: moved(place), chart: { ...chart, of } };
  });
}
