import { readFile } from "node:fs/promises";
import * as z from "zod";
import { extensionOf, officeCommand, readJson, refusal, writeOutput } from "../office-call.ts";
import { elementLike, elementsIn, OfficePackage, remove } from "../office-package.ts";
import { CellStyles, NUMBER_FORMATS } from "./cell-styles.ts";
import { addChart, chartSchema } from "./charts.ts";
import { formulasEndingAbove, growCharts, growRules, growTables, refreshPivots } from "./growing-ranges.ts";
import {
  columnContinued,
  formulasOnColumnBeside,
  formulaWithColumns,
  isBesideNames,
} from "./inserted-column.ts";
import { formulaWithRows, insertLines, isBelowHeader } from "./inserted-lines.ts";
import { renameSheet } from "./renamed-sheet.ts";
import { type Change, type ColumnLook, rangesOf, Sheet } from "./sheet-changes.ts";
import { cellName, columnNumber, type Insertion, sheetParts, withoutResults } from "./sheet-text.ts";

const plainSchema = z.union([z.string(), z.number(), z.boolean(), z.null()]);
const valueSchema = z.union([plainSchema, z.strictObject({ value: plainSchema, format: z.string() })]);

const LETTERS = /^[a-z]{1,3}$/i;
const lookSchema = z.strictObject({ like: z.string().regex(LETTERS), format: z.string().optional() });
const rowsSchema = z.array(z.array(valueSchema).min(1)).min(1);
const insertSchema = z.strictObject({ insert: rowsSchema });
const insertColumnSchema = z.strictObject({ insertColumn: z.array(valueSchema).min(1) });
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
  readonly newColumns: (Insertion & { readonly row: number; readonly values: Rows[number]; start: number })[];
}

/** Puts values into a workbook and leaves all else in it as it is: charts, formats, pivot tables, macros. */
export const setCells = officeCommand(["FILE.xlsx CELLS.json [OUTPUT.xlsx]"], async (call) => {
  const source = call.input(".xlsx", ".xlsm");
  const asked = await readJson(call.input(), changesSchema);
  const output = call.wordsLeft ? call.output(extensionOf(source)) : source;
  const content = await readFile(source);
  const workbook = await OfficePackage.open(content, source);
  const parts = await sheetParts(workbook);
  const names = Object.entries(asked).flatMap(([name, given]) =>
    isRename(given) ? [[sheetNamed(name, [...parts.keys()]), given.rename] as const] : [],
  );
  const requests = requestsBySheet(asked, [...parts.keys()]);
  for (const insertion of [...requests.values()].flatMap(({ insertions }) => insertions)) {
    insertion.isFirst = isBelowHeader(await workbook.text(parts.get(insertion.sheet) ?? ""), insertion.at);
    await insertLines(workbook, parts, insertion);
  }
  const newColumns = [...requests.values()].flatMap((request) => request.newColumns);
  for (const column of newColumns) {
    const { sheet, at, start } = column;
    column.isFirst = isBesideNames(await workbook.text(parts.get(sheet) ?? ""), at);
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
  for (const { sheet, start: at, isFirst } of newColumns) {
    const request = requests.get(sheet) as SheetRequest;
    const given = new Set(request.changes.filter(({ column }) => column === at).map(({ row }) => row));
    const xml = await workbook.text(parts.get(sheet) ?? "");
    const continued = columnContinued(xml, sheet, { sheet, at, count: 1, isFirst }, (row) => given.has(row));
    // A long sheet has more than `push` takes at once.
    request.changes = [...request.changes, ...continued];
    filledRight.push(
      ...rangesOf(continued.filter(({ value }) => value !== null)).map((name) => `${sheet}!${name}`),
    );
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
    const firstRows = wanted.insertions
      .filter(({ isFirst }) => isFirst)
      .flatMap(({ values, start }) =>
        values.map((_, index) => [start + index, start + values.length] as const),
      );
    const done = new Sheet(xml, sheet, styles, wanted.changes, wanted.looks, new Map(firstRows)).changed();
    workbook.write(part, withoutResults(done.xml));
    for (const name of done.newValues) newValues.add(`${sheet}!${name}`);
    filledDown.push(...done.filledDown.map((name) => `${sheet}!${name}`));
    formulasReplaced.push(...done.formulasReplaced.map((name) => `${sheet}!${name}`));
  }
  const isFilled = (sheet: string, column: number, row: number) =>
    newValues.has(`${sheet}!${cellName(column, row)}`);
  const chartsGrown = await growCharts(workbook, isFilled);
  // A new column adds no row to what it crosses.
  const isInNewColumn = (sheet: string, column: number) =>
    newColumns.some((one) => one.sheet === sheet && one.start === column);
  const isNew: typeof isFilled = (sheet, column, row) =>
    !isInNewColumn(sheet, column) && isFilled(sheet, column, row);
  await growTables(workbook, parts, isNew);
  for (const [sheet, part] of parts)
    if (requests.has(sheet)) workbook.write(part, growRules(await workbook.text(part), sheet, isNew));
  const pivotsRefreshed = count ? await refreshPivots(workbook, isNew) : 0;
  const newRows = new Set([...newValues].map((name) => Number(/\d+$/.exec(name)?.[0])));
  const onColumnBeside: [string, string][] = [];
  for (const { sheet, start: at, isFirst } of newColumns)
    for (const [name, part] of parts)
      onColumnBeside.push(
        ...formulasOnColumnBeside(await workbook.text(part), name, { sheet, at, count: 1, isFirst }),
      );
  const endingAbove = await formulasEndingAbove(workbook, parts, newRows, isNew);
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
    ...(formulasReplaced.length && { formulasReplaced }),
    ...(chartsGrown && { chartsGrown }),
    ...(endingAbove.length && { formulasEndingAbove: endingAbove.slice(0, MAX_LISTED) }),
    ...(pivotsRefreshed && { pivotsRefreshedWhenExcelOpensIt: pivotsRefreshed }),
  };
});

const formatOf = (format: string) => NUMBER_FORMATS[format] ?? format;

const cellOf = (given: z.infer<typeof valueSchema>) =>
  typeof given === "object" && given ? { ...given, format: formatOf(given.format) } : { value: given };

const isRename = (given: unknown): given is z.infer<typeof renameSchema> =>
  typeof given === "object" && given !== null && "rename" in given;

function sheetNamed(written: string, sheets: readonly string[]): string {
  const plain = written
    .replace(/!$/, "")
    .replace(/^'(.*)'$/, "$1")
    .replaceAll("''", "'");
  const name = sheets.find((one) => one === written || one === plain);
  if (name) return name;
  throw refusal("NO_SUCH_SHEET", `There is no sheet "${written}".`, { sheets });
}

/** A list of rows begins at the named cell. */
function requestsBySheet(asked: z.infer<typeof changesSchema>, sheets: readonly string[]) {
  const requests = new Map<string, SheetRequest>();
  for (const [place, given] of Object.entries(asked)) {
    if (isRename(given)) continue;
    const [, written, letters = "", digits] = PLACE.exec(place.trim()) ?? [];
    const name = written?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'");
    const sheet = name === undefined && sheets.length === 1 ? sheets[0] : sheets.find((one) => one === name);
    const isLook = typeof given === "object" && given !== null && "like" in given;
    if (!letters || !sheet || isLook === Boolean(digits))
      throw isLook
        ? refusal("NO_SUCH_COLUMN", `"${place}" names no column. Write it as "SHEET!G".`, { sheets })
        : refusal("NO_SUCH_CELL", `"${place}" names no cell. Write it as "SHEET!B14".`, { sheets });
    const request: SheetRequest = requests.get(sheet) ?? {
      ...{ changes: [], looks: new Map(), charts: [], insertions: [], newColumns: [] },
    };
    requests.set(sheet, request);
    const { changes, looks, charts, insertions, newColumns } = request;
    const column = columnNumber(letters);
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
      insertions.push({ sheet, at: Number(digits), count: values.length, column, values, start: 0 });
      continue;
    }
    if (typeof given === "object" && given !== null && "insertColumn" in given) {
      const { insertColumn: values } = given;
      const place = { sheet, isColumn: true, at: column, count: 1, start: 0 };
      newColumns.push({ ...place, row: Number(digits), values });
      continue;
    }
    changes.push(...changesOf(Array.isArray(given) ? given : [[given]], column, Number(digits)));
  }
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
