import { readFile } from "node:fs/promises";
import * as z from "zod";
import { withPlainDigits } from "../../../shared/values/index.ts";
import { extensionOf, officeCommand, readJson, refusal, writeOutput } from "../office-call.ts";
import { elementLike, elementsIn, OfficePackage, remove } from "../office-package.ts";
import { growCharts, growTables } from "./growing-ranges.ts";
import { type Change, type DateNumber, Sheet } from "./sheet-changes.ts";
import { cellName, columnNumber, sheetParts, withoutResults } from "./sheet-text.ts";
import { showsDays, showsTime, timeNumber } from "./times.ts";

const valueSchema = z.union([z.string(), z.number(), z.boolean(), z.null()]);

const changesSchema = z
  .record(z.string(), z.union([valueSchema, z.array(z.array(valueSchema).min(1)).min(1)]))
  .refine((changes) => Object.keys(changes).length > 0, "expected at least one cell");

const PLACE = /^(?:(.+)!)?\$?([a-z]{1,3})\$?([1-9]\d{0,6})$/i;

/** Puts values into a workbook and leaves all else in it as it is: charts, formats, pivot tables, macros. */
export const setCells = officeCommand(["FILE.xlsx CELLS.json [OUTPUT.xlsx]"], async (call) => {
  const source = call.input(".xlsx", ".xlsm");
  const asked = await readJson(call.input(), changesSchema);
  const output = call.wordsLeft ? call.output(extensionOf(source)) : source;
  const workbook = await OfficePackage.open(await readFile(source), source);
  const parts = await sheetParts(workbook);
  const changes = changesBySheet(asked, [...parts.keys()]);
  const dateNumber = await dateNumbers(workbook);

  const newValues = new Set<string>();
  const [filledDown, formulasReplaced]: [string[], string[]] = [[], []];
  for (const [sheet, part] of parts) {
    const xml = await workbook.text(part);
    const wanted = changes.get(sheet);
    if (!wanted) {
      workbook.write(part, withoutResults(xml));
      continue;
    }
    const done = new Sheet(xml, sheet, dateNumber, wanted).changed();
    workbook.write(part, withoutResults(done.xml));
    for (const name of done.newValues) newValues.add(`${sheet}!${name}`);
    filledDown.push(...done.filledDown.map((name) => `${sheet}!${name}`));
    formulasReplaced.push(...done.formulasReplaced.map((name) => `${sheet}!${name}`));
  }
  const isNew = (sheet: string, column: number, row: number) =>
    newValues.has(`${sheet}!${cellName(column, row)}`);
  const chartsGrown = await growCharts(workbook, isNew);
  await growTables(workbook, parts, isNew);
  await askToCompute(workbook);
  const count = [...changes.values()].reduce((sum, list) => sum + list.length, 0);
  return {
    ...(await writeOutput(output, await workbook.save())),
    set: count,
    ...(filledDown.length && { formulasFilledDown: filledDown }),
    ...(formulasReplaced.length && { formulasReplaced }),
    ...(chartsGrown && { chartsGrown }),
  };
});

/** A list of rows begins at the named cell. */
function changesBySheet(asked: z.infer<typeof changesSchema>, sheets: readonly string[]) {
  const changes = new Map<string, Change[]>();
  for (const [place, given] of Object.entries(asked)) {
    const [, written, letters = "", digits] = PLACE.exec(place.trim()) ?? [];
    const name = written?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'");
    const sheet = name === undefined && sheets.length === 1 ? sheets[0] : sheets.find((one) => one === name);
    if (!digits || !sheet)
      throw refusal("NO_SUCH_CELL", `"${place}" names no cell. Write it as "SHEET!B14".`, { sheets });
    const list = changes.get(sheet) ?? [];
    changes.set(sheet, list);
    const rows = Array.isArray(given) ? given : [[given]];
    rows.forEach((values, down) => {
      values.forEach((value, across) => {
        list.push({ column: columnNumber(letters) + across, row: Number(digits) + down, value });
      });
    });
  }
  return changes;
}

/** Days are counted from 1900, or from 1904 in workbooks of old Macs. The year 1900 has a day too many. */
async function dateNumbers(workbook: OfficePackage): Promise<DateNumber> {
  const [properties] = elementsIn(await workbook.part("xl/workbook.xml"), "workbookPr");
  const isFrom1904 = /^(?:1|true)$/.test(properties?.getAttribute("date1904") ?? "");
  const epoch = isFrom1904 ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, 30);
  const styles = workbook.has("xl/styles.xml") ? await workbook.part("xl/styles.xml") : null;
  const codes = new Map(
    (styles ? elementsIn(styles, "numFmt") : []).map((one) => [
      one.getAttribute("numFmtId"),
      one.getAttribute("formatCode") ?? "",
    ]),
  );
  const [cellStyles] = styles ? elementsIn(styles, "cellXfs") : [];
  const formats = (cellStyles ? elementsIn(cellStyles, "xf") : []).map((one) => {
    const id = one.getAttribute("numFmtId");
    return codes.get(id) ?? BUILT_IN_TIMES.get(Number(id)) ?? (isBuiltInDate(Number(id)) ? "yyyy" : "");
  });
  return (text: string, style: string | undefined) => {
    const format = formats[Number(style ?? 0)] ?? "";
    const day = withPlainDigits(text);
    const time = /^\d{4}-\d\d-\d\d$/.test(day) ? Date.parse(day) : Number.NaN;
    if (showsDays(format) && !Number.isNaN(time)) return (time - epoch) / 86_400_000;
    return showsTime(format) ? timeNumber(text) : null;
  };
}

const BUILT_IN_TIMES = new Map([18, 19, 20, 21, 45, 46, 47].map((id) => [id, "h:mm"]));

/** 27 to 36 and 50 to 58 are dates in Chinese, Japanese and Korean editions. */
const isBuiltInDate = (id: number) =>
  (id >= 14 && id <= 17) || id === 22 || (id >= 27 && id <= 36) || (id >= 50 && id <= 58);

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
