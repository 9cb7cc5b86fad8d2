import { readFile } from "node:fs/promises";
import * as z from "zod";
import { extensionOf, officeCommand, readJson, refusal, writeOutput } from "../office-call.ts";
import { elementLike, elementsIn, OfficePackage, remove } from "../office-package.ts";
import { CellStyles, NUMBER_FORMATS } from "./cell-styles.ts";
import { addChart, chartSchema } from "./charts.ts";
import { SheetFormulas } from "./formulas.ts";
import { growCharts } from "./growing-charts.ts";
import {
  type CellsFound,
  formulasEndingAbove,
  formulasEndingBeside,
  formulasReachingOver,
  growRules,
  growTables,
  type IsNew,
  refreshPivots,
  totalLines,
} from "./growing-ranges.ts";
import {
  columnContinued,
  formulasOnColumnBeside,
  formulaWithColumns,
  isBesideNames,
} from "./inserted-column.ts";
import { formulaWithRows, insertLines, isBelowHeader } from "./inserted-lines.ts";
import { addSheet } from "./new-sheet.ts";
import { type Removal, removeLines } from "./removed-lines.ts";
import { renameSheet } from "./renamed-sheet.ts";
import { type Change, type ColumnLook, isFormula, rangesOf, Sheet } from "./sheet-changes.ts";
import {
  cellName,
  columnNumber,
  type Insertion,
  type SheetCell,
  scanSheet,
  sheetParts,
  withoutResults,
} from "./sheet-text.ts";

const plainSchema = z.union([z.string(), z.number(), z.boolean(), z.null()]);
const valueSchema = z.union([plainSchema, z.strictObject({ value: plainSchema, format: z.string() })]);

const LETTERS = /^[a-z]{1,3}$/i;
const lookSchema = z.strictObject({ like: z.string().regex(LETTERS), format: z.string().optional() });
const rowsSchema = z.array(z.array(valueSchema).min(1)).min(1);
const insertSchema = z.strictObject({ insert: rowsSchema });
const insertColumnSchema = z.strictObject({
  insertColumn: z.array(valueSchema).min(1),
  inSums: z.boolean().optional(),
});
const newSheetSchema = z.strictObject({ newSheet: rowsSchema });
const removeSchema = z.strictObject({ remove: z.enum(["row", "column"]) });
const renameSchema = z.strictObject({ rename: z.string() });
const changesSchema = z
  .record(
    z.string(),
    z.union([
      valueSchema,
      lookSchema,
      chartSchema,
      insertSchema,
      insertColumnSchema,
      newSheetSchema,
      removeSchema,
      renameSchema,
      rowsSchema,
    ]),
  )
  .refine((changes) => Object.keys(changes).length > 0, "expected at least one cell");

type Rows = z.infer<typeof rowsSchema>;

const MAX_LISTED = 50;
const FORMULA = /<(?:[\w.-]+:)?f[\s/>]/;
/** A cell, or a whole column. */
const PLACE = /^(?:(.+)!)?\$?([a-z]{1,3})\$?([1-9]\d{0,6})?$/i;

interface SheetRequest {
  changes: Change[];
  /** By column. */
  readonly looks: Map<number, ColumnLook>;
  charts: Parameters<typeof addChart>[2][];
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

type Span = readonly [first: number, last: number];

/** Puts values into a workbook and leaves all else in it as it is: charts, formats, pivot tables, macros. */
export const setCells = officeCommand(["FILE.xlsx CELLS.json [OUTPUT.xlsx]"], async (call) => {
  const source = call.input(".xlsx", ".xlsm");
  const given = await readJson(call.input(), changesSchema);
  const output = call.wordsLeft ? call.output(extensionOf(source)) : source;
  const content = await readFile(source);
  const workbook = await OfficePackage.open(content, source);
  const parts = await sheetParts(workbook);
  const asked: typeof given = {};
  for (const [place, value] of Object.entries(given))
    if (isNewSheet(value)) {
      parts.set(place, await addSheet(workbook, place));
      asked[`${place}!A1`] = value.newSheet;
    } else asked[place] = value;
  const removals = removalsIn(asked, [...parts.keys()]);
  if (removals.length) {
    await removeLines(workbook, parts, removals);
    for (const part of parts.values()) workbook.write(part, withoutResults(await workbook.text(part)));
    await askToCompute(workbook);
    return {
      ...(await writeOutput(output, await workbook.save(), output === source ? content : undefined)),
      removed: Object.keys(asked).length,
      recalcNeeded: true,
    };
  }
  const names = Object.entries(asked).flatMap(([name, given]) =>
    isRename(given) ? [[sheetNamed(name, [...parts.keys()]), given.rename] as const] : [],
  );
  const requests = requestsBySheet(asked, [...parts.keys()]);
  for (const [sheet, { lists }] of requests)
    if (lists.some(({ values = [] }) => values.length > 1))
      refuseOverTotals(await workbook.text(parts.get(sheet) ?? ""), lists);
  for (const insertion of [...requests.values()].flatMap(({ insertions }) => insertions)) {
    insertion.isFirst = isBelowHeader(await workbook.text(parts.get(insertion.sheet) ?? ""), insertion.at);
    await insertLines(workbook, parts, insertion);
  }
  const newColumns = [...requests.values()].flatMap((request) => request.newColumns);
  for (const column of newColumns) {
    const { sheet, at, start } = column;
    // Right behind the names stand numbers of clients more often than a month.
    column.isFirst = column.inSums === true && isBesideNames(await workbook.text(parts.get(sheet) ?? ""), at);
    const given = requests.get(sheet)?.changes.filter((one) => one.column === start) ?? [];
    await insertLines(workbook, parts, column, (row) =>
      String(given.find((one) => one.row === row)?.value ?? ""),
    );
  }
  const styles = await CellStyles.of(workbook);

  const newValues = new Set<string>();
  const [filledDown, formulasReplaced]: [string[], string[]] = [[], []];
  const count = [...requests.values()].reduce((sum, { changes }) => sum + changes.length, 0);
  const filledRight: string[] = [];
  /** The cells whose formula goes on in a new column beside them. */
  const goingOn = new Set<string>();
  for (const { sheet, start: at, isFirst } of newColumns) {
    const request = requests.get(sheet) as SheetRequest;
    const given = new Map(
      request.changes.filter(({ column }) => column === at).map(({ row, value }) => [row, value]),
    );
    const xml = await workbook.text(parts.get(sheet) ?? "");
    const continued = columnContinued(xml, sheet, { sheet, at, count: 1, isFirst }, given);
    // A long sheet has more than `push` takes at once.
    const isEmpty = ({ column, value }: Change) => column === at && value === null;
    request.changes = [...request.changes.filter((change) => !isEmpty(change)), ...continued];
    const filled = continued.filter(({ value }) => value !== null);
    filledRight.push(...rangesOf(filled).map((name) => `${sheet}!${name}`));
    for (const { row } of filled) goingOn.add(`${sheet}!${cellName(isFirst ? at + 1 : at - 1, row)}`);
    if (!request.looks.has(at)) request.looks.set(at, { like: isFirst ? at + 1 : at - 1 });
  }
  // A chart alone changes no result.
  for (const [sheet, part] of count ? parts : []) {
    const xml = await workbook.text(part);
    const wanted = requests.get(sheet);
    if (!wanted) {
      workbook.write(part, withoutResults(xml));
      continue;
    }
    const rowsAfter = (insertions: SheetRequest["insertions"]) =>
      new Map(
        insertions.flatMap(({ values, start }) =>
          values.map((_, index) => [start + index, start + values.length] as const),
        ),
      );
    const firstRows = rowsAfter(wanted.insertions.filter(({ isFirst }) => isFirst));
    const ofAll = rowsAfter(wanted.insertions);
    const done = new Sheet(xml, sheet, styles, wanted.changes, wanted.looks, firstRows, ofAll).changed();
    workbook.write(part, withoutResults(done.xml));
    for (const name of done.newValues) newValues.add(`${sheet}!${name}`);
    filledDown.push(...done.filledDown.map((name) => `${sheet}!${name}`));
    formulasReplaced.push(...done.formulasReplaced.map((name) => `${sheet}!${name}`));
  }
  const totals = new Map([...requests].map(([sheet, { changes }]) => [sheet, totalLines(changes)]));
  const isFilled: IsNew = (sheet, column, row, isAcross) => {
    const { rows, columns } = totals.get(sheet) ?? {};
    if (isAcross && newColumns.some((one) => one.sheet === sheet && one.start === column && one.isLeftOut))
      return false;
    return (
      newValues.has(`${sheet}!${cellName(column, row)}`) &&
      !(isAcross ? columns?.has(column) : rows?.has(row))
    );
  };
  const chartsGrown = await growCharts(workbook, parts, isFilled);
  // A new column adds no row to what it crosses.
  const isInNewColumn = (sheet: string, column: number) =>
    newColumns.some((one) => one.sheet === sheet && one.start === column);
  const isNew: IsNew = (sheet, column, row) => !isInNewColumn(sheet, column) && isFilled(sheet, column, row);
  await growTables(workbook, parts, isNew);
  for (const [sheet, part] of parts)
    if (requests.has(sheet)) workbook.write(part, growRules(await workbook.text(part), sheet, isNew));
  const pivotsRefreshed = count ? await refreshPivots(workbook, isNew) : 0;
  const newRows = new Set([...newValues].map((name) => Number(/\d+$/.exec(name)?.[0])));
  const onColumnBeside: [string, string][] = [];
  for (const { sheet, start: at, isFirst } of newColumns)
    for (const [name, part] of parts)
      onColumnBeside.push(
        ...formulasOnColumnBeside(await workbook.text(part), name, { sheet, at, count: 1, isFirst }, goingOn),
      );
  const endingAbove = placesOf(await formulasEndingAbove(workbook, parts, newRows, isNew));
  const isNewBeside: IsNew = (sheet, column, row) =>
    !isInNewColumn(sheet, column) && isFilled(sheet, column, row, true);
  const endingBeside = placesOf(await formulasEndingBeside(workbook, parts, requests.keys(), isNewBeside));
  const leftOut = [
    ...newColumns
      .filter(({ isLeftOut }) => isLeftOut)
      .map(({ sheet, start }) => ({ sheet, isColumn: true, at: start })),
    ...[...requests.values()]
      .flatMap(({ insertions }) => insertions)
      .flatMap(({ sheet, values, column, start }) =>
        [...plainTotals(changesOf(values, column, start)).rows].map((at) => ({ sheet, isColumn: false, at })),
      ),
  ];
  const reachingOver = leftOut.length ? placesOf(await formulasReachingOver(workbook, parts, leftOut)) : [];
  const changed = await Promise.all((count ? [...parts.values()] : []).map((part) => workbook.text(part)));
  const charts = [...requests.values()].flatMap((request) => request.charts);
  for (const chart of charts) await addChart(workbook, parts, chart, styles);
  const oldNameInTexts: string[] = [];
  for (const [from, to] of names) oldNameInTexts.push(...(await renameSheet(workbook, from, to)));
  await askToCompute(workbook);
  return {
    ...(await writeOutput(output, await workbook.save(), output === source ? content : undefined)),
    set: count,
    ...(changed.some((xml) => FORMULA.test(xml)) && { recalcNeeded: true }),
    ...(charts.length && { chartsAdded: charts.length }),
    ...(names.length && { sheetsRenamed: names.length }),
    ...(oldNameInTexts.length && { oldNameInTexts: oldNameInTexts.slice(0, MAX_LISTED) }),
    ...(names.length && workbook.has("xl/vbaProject.bin") && { macrosMayNeedTheOldName: true }),
    ...(filledDown.length && { formulasFilledDown: filledDown }),
    ...(filledRight.length && { formulasFilledRight: filledRight }),
    ...(onColumnBeside.length && {
      formulasOnColumnBeside: Object.fromEntries(onColumnBeside.slice(0, MAX_LISTED)),
    }),
    ...(onColumnBeside.length > MAX_LISTED && { moreOnColumnBeside: onColumnBeside.length - MAX_LISTED }),
    ...(formulasReplaced.length && { formulasReplaced }),
    ...(chartsGrown && { chartsGrown }),
    ...(endingAbove.length && { formulasEndingAbove: endingAbove.slice(0, MAX_LISTED) }),
    ...(endingBeside.length && { formulasEndingBeside: endingBeside.slice(0, MAX_LISTED) }),
    ...(reachingOver.length && { formulasStillTakingItIn: reachingOver.slice(0, MAX_LISTED) }),
    ...(pivotsRefreshed && { pivotsRefreshedWhenExcelOpensIt: pivotsRefreshed }),
  };
});

const placesOf = (found: CellsFound) =>
  [...found].flatMap(([sheet, cells]) => rangesOf(cells).map((name) => `${sheet}!${name}`));

const formatOf = (format: string) => NUMBER_FORMATS[format] ?? format;

const cellOf = (given: z.infer<typeof valueSchema>) =>
  typeof given === "object" && given ? { ...given, format: formatOf(given.format) } : { value: given };

const isNewSheet = (given: unknown): given is z.infer<typeof newSheetSchema> =>
  typeof given === "object" && given !== null && "newSheet" in given;

const isRename = (given: unknown): given is z.infer<typeof renameSchema> =>
  typeof given === "object" && given !== null && "rename" in given;

const isRemoval = (given: unknown): given is z.infer<typeof removeSchema> =>
  typeof given === "object" && given !== null && "remove" in given;

function sheetNamed(written: string, sheets: readonly string[]): string {
  const plain = written
    .replace(/!$/, "")
    .replace(/^'(.*)'$/, "$1")
    .replaceAll("''", "'");
  const name = sheets.find((one) => one === written || one === plain);
  if (name) return name;
  throw refusal("NO_SUCH_SHEET", `There is no sheet "${written}".`, { sheets });
}

/** From the end, so that each is where it is named. Neighbours go at once. */
function removalsIn(asked: z.infer<typeof changesSchema>, sheets: readonly string[]): Removal[] {
  const found: Removal[] = [];
  for (const [place, given] of Object.entries(asked)) {
    if (!isRemoval(given)) continue;
    const { sheet, letters, digits } = readPlace(place, sheets);
    if (!sheet || !digits) throw noSuchCell(place, sheets);
    const isColumn = given.remove === "column";
    found.push({ sheet, isColumn, at: isColumn ? columnNumber(letters) : Number(digits), count: 1 });
  }
  if (found.length && found.length < Object.keys(asked).length)
    throw refusal(
      "TWO_RUNS_NEEDED",
      "Nothing was written. Rows and columns are removed in a run of their own.",
    );
  const runs: Removal[] = [];
  for (const one of found.sort((first, second) => second.at - first.at)) {
    const index = runs.findIndex(
      ({ sheet, isColumn, at }) => sheet === one.sheet && isColumn === one.isColumn && at - one.at < 2,
    );
    const next = runs[index];
    if (next) runs[index] = { ...one, count: next.count + next.at - one.at };
    else runs.push(one);
  }
  return runs;
}

function readPlace(place: string, sheets: readonly string[]) {
  const [, written, letters = "", digits] = PLACE.exec(place.trim()) ?? [];
  const name = written?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'");
  const sheet = name === undefined && sheets.length === 1 ? sheets[0] : sheets.find((one) => one === name);
  return { sheet, letters, digits };
}

const noSuchCell = (place: string, sheets: readonly string[]) =>
  refusal("NO_SUCH_CELL", `"${place}" names no cell. Write it as "SHEET!B14".`, { sheets });

/** A list of rows begins at the named cell. */
function requestsBySheet(asked: z.infer<typeof changesSchema>, sheets: readonly string[]) {
  const requests = new Map<string, SheetRequest>();
  for (const [place, given] of Object.entries(asked)) {
    if (isNewSheet(given) || isRename(given) || isRemoval(given)) continue;
    const { sheet, letters, digits } = readPlace(place, sheets);
    const isLook = typeof given === "object" && given !== null && "like" in given;
    if (!letters || !sheet || isLook === Boolean(digits))
      throw isLook
        ? refusal("NO_SUCH_COLUMN", `"${place}" names no column. Write it as "SHEET!G".`, { sheets })
        : noSuchCell(place, sheets);
    const request: SheetRequest = requests.get(sheet) ?? {
      ...{ changes: [], looks: new Map(), charts: [], insertions: [], newColumns: [], lists: [] },
    };
    requests.set(sheet, request);
    const { changes, looks, charts, insertions, newColumns, lists } = request;
    const column = columnNumber(letters);
    const columnsOf = (values: Rows): Span => [
      column,
      column - 1 + values.reduce((most, { length }) => Math.max(most, length), 1),
    ];
    const rowsOf = ({ length }: readonly unknown[]): Span => [Number(digits), Number(digits) + length - 1];
    if (isLook) {
      const { like, format } = given;
      looks.set(column, { like: columnNumber(like), format: format && formatOf(format) });
      continue;
    }
    if (typeof given === "object" && given !== null && "chart" in given) {
      charts.push({ place: { sheet, column, row: Number(digits) }, chart: given });
      continue;
    }
    if (typeof given === "object" && given !== null && "insert" in given) {
      const { insert: values } = given;
      lists.push({ place, columns: columnsOf(values) });
      const at = Number(digits);
      const cells = changesOf(values, column, at);
      const isLeftOut = plainTotals(cells).rows.size === values.length;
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
    changes.push(...changesOf(values, column, Number(digits)));
  }
  refuseUnclearFormulas(requests);
  for (const request of requests.values()) makeRoom(request);
  for (const [sheet, { changes, looks }] of requests)
    for (const column of looks.keys())
      if (!changes.some((change) => change.column === column))
        throw refusal("NO_SUCH_COLUMN", `Only new cells get a look, and ${sheet} gets none in that column.`);
  return requests;
}

const changesOf = (rows: Rows, column: number, row: number): Change[] =>
  rows.flatMap((values, down) =>
    values.map((value, across) => ({ column: column + across, row: row + down, ...cellOf(value) })),
  );

/**
 * New lines that only add up or average what stands before them, such as a quarter's: a sum of the year would count that
 * twice. A surcharge that is worked out from a sum belongs in the total.
 */
const plainTotals = (changes: readonly Change[]) =>
  totalLines(changes.filter(({ value }) => isFormula(value) && /^=\s*[\w.]+\([^()]*\)\s*$/.test(value)));

/** Such as a bill with more items than rows: the last ones would stand in its sum, which leaves them out. */
function refuseOverTotals(xml: string, lists: SheetRequest["lists"]): void {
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
  const all = [...requests.values()];
  const rows = all.flatMap(({ insertions }) => insertions);
  const columns = all.flatMap(({ newColumns }) => newColumns);
  const check = (sheet: string, changes: readonly Change[], own?: Insertion) => {
    const isOther = (one: Insertion) => !own || (one !== own && one.sheet === sheet);
    for (const { column, row, value } of changes) {
      if (!isFormula(value)) continue;
      const isMoved =
        rows.some((one) => isOther(one) && formulaWithRows(value, sheet, one, () => true) !== value) ||
        columns.some((one) => isOther(one) && formulaWithColumns(value, sheet, one, () => true) !== value);
      if (isMoved) throw twoRunsNeeded(`The formula for "${sheet}!${cellName(column, row)}" names`);
    }
  };
  for (const [sheet, { changes, insertions, newColumns }] of requests) {
    check(sheet, changes);
    // Those of a new line are written for where it will stand, which another one moves.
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

const twoRunsNeeded = (what: string) =>
  refusal(
    "TWO_RUNS_NEEDED",
    `Nothing was written. ${what} cells that the same run moves. Put in the column first, then the rows, and the rest in a last run, each with the places that it finds.`,
  );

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
  if (cut) throw twoRunsNeeded(`The values for "${cut.place}" reach over`);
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
  for (const [column, look] of looks) request.looks.set(right(column), { ...look, like: right(look.like) });
  request.charts = request.charts.map(({ place, chart }) => {
    const inRows = insertions.reduce(
      (cells, one) => formulaWithRows(cells, one.sheet, one, () => true),
      chart.of,
    );
    const of = newColumns.reduce(
      (cells, one) => formulaWithColumns(cells, one.sheet, one, () => true),
      inRows,
    );
    return { place: moved(place), chart: { ...chart, of } };
  });
}

/** Excel computes at the next opening. The order that it noted names cells whose formula may be gone, so it goes too. */
export async function askToCompute(workbook: OfficePackage): Promise<void> {
  const book = await workbook.part("xl/workbook.xml");
  const [root] = elementsIn(book, "workbook");
  let [settings] = elementsIn(book, "calcPr");
  if (!settings && root) {
    settings = elementLike(root, "calcPr");
    const before = ["definedNames", "externalReferences", "sheets"].flatMap((name) =>
      elementsIn(root, name),
    )[0];
    root.insertBefore(settings, before?.nextSibling ?? null);
  }
  settings?.setAttribute("fullCalcOnLoad", "1");
  workbook.drop("xl/calcChain.xml");
  for (const [part, name] of [
    ["xl/_rels/workbook.xml.rels", "Relationship"],
    ["[Content_Types].xml", "Override"],
  ] as const)
    remove(
      ...elementsIn(await workbook.part(part), name).filter((one) =>
        /calcChain\.xml$/.test(one.getAttribute("Target") ?? one.getAttribute("PartName") ?? ""),
      ),
    );
}
