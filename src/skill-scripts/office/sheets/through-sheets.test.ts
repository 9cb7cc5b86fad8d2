/*
 * Checks that formulas reading the same cells of several sheets come through recalculation and
 * edits. The first test has LibreOffice calculate them, then reads results and formula texts back
 * from the file; it alone is skipped where LibreOffice is lacking. The others build three like
 * sheets through `terms`, change them, and compare the answer of `setCells` with the formulas now
 * in the file.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { recalculate } from "./recalculate.ts";
import { setCells } from "./set-cells.ts";

/**
 * Pay holds the formulas, so it stands outside the sheets they read: within a span, a whole column
 * such as A:A would take in the formula's own cell.
 */
const SHEETS = ["Week 1", "O'Neil", "第 3 周", "أسبوع ٤", "Pay"];
/** Of sheets whose cells hold 5, 6, 7 and 8. */
const READING_SEVERAL: readonly [formula: string, result: number | string][] = [
  ["SUM('Week 1:O''Neil'!A1)", 11],
  ["AVERAGE('O''Neil:第 3 周'!$A$1:$A$2)", 6.5],
  ["LARGE('Week 1:أسبوع ٤'!A:A,2)", 7],
  ["SUM('أسبوع ٤:第 3 周'!1:1)*2", 30],
  ["SUM(Weeks)", 26],
  [`"'Week 1:O''Neil'!A1"&'Week 1'!A1`, "'Week 1:O''Neil'!A15"],
];

test.skipIf(lacksPrograms("soffice"))(
  "sums through several sheets get their results whatever the names of these, and stay as they are (needs LibreOffice)",
  async () => {
    const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
    const file = path.join(cwd, "a.xlsx");
    for (const [index, name] of SHEETS.entries()) workbook.addWorksheet(name).addRow([index + 5]);
    for (const [formula] of READING_SEVERAL) workbook.getWorksheet("Pay")?.addRow([{ formula }]);
    workbook.definedNames.model = [{ name: "Weeks", ranges: ["'Week 1:أسبوع ٤'!$A$1"] }];
    await workbook.xlsx.writeFile(file);
    const { stdout } = await runCommand(recalculate, { cwd, args: ["a.xlsx"], env: process.env });
    expect(JSON.parse(stdout)).toMatchObject({ ok: true, errors: [] });
    const pay = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Pay");
    const cells = READING_SEVERAL.map((_, index) => pay?.getCell(index + 2, 1));
    // Texts are compared too, since each reference must be back in its first form, even the one
    // that names the later sheet first: (8 + 7) * 2 is 30.
    expect(cells.map((cell) => [cell?.formula, cell?.result])).toEqual(READING_SEVERAL);
  },
);

/** Three terms with the same pupils, and the year's sums through their sheets. */
async function terms(formulas: readonly string[]) {
  const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
  const file = path.join(cwd, "a.xlsx");
  // Pupils stand in rows 2 to 4 and the total in B5, so removing the row at A3 moves that sheet's
  // total to B4.
  const rows = [["Name", "Fee"], ...["Ann", "Bo", "Cy"].map((name) => [name, 100])];
  for (const name of ["Autumn", "Spring", "Summer"])
    workbook.addWorksheet(name).addRows([...rows, ["Total", { formula: "SUM(B2:B4)" }]]);
  workbook.addWorksheet("Year").addRows(formulas.map((formula) => [{ formula }]));
  workbook.definedNames.model = [{ name: "Totals", ranges: ["Autumn:Summer!$B$5"] }];
  await workbook.xlsx.writeFile(file);
  return async (cells: object) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
    const told = JSON.parse(
      (await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"], env: {} })).stdout,
    );
    const year = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Year");
    return { told, now: formulas.map((_, index) => year?.getCell(index + 1, 1).formula) };
  };
}

const SUMS = ["SUM(Autumn:Summer!B5)", "AVERAGE('Autumn:Spring'!B2:B4)/2", "MAX(Autumn:Summer!B:B)"];

// Only neighbouring sheets with the same cells stay joined. With a row gone from Spring, Autumn
// and Summer both keep B5 but aren't neighbours, so three references result. Where all move alike,
// one span comes back, without the quotes that these names don't need.
test.each<[why: string, cells: object, now: readonly string[]]>([
  [
    "one lacks a row",
    { "Spring!A3": { remove: "row" } },
    ["SUM('Autumn'!B5,'Spring'!B4,'Summer'!B5)", "AVERAGE('Autumn'!B2:B4,'Spring'!B2:B3)/2", SUMS[2] ?? ""],
  ],
  [
    "the last has a new row",
    { "Summer!A5": { insert: [["Di", 100]] } },
    ["SUM(Autumn:Spring!B5,'Summer'!B6)", ...SUMS.slice(1)],
  ],
  [
    "all lack a row",
    Object.fromEntries(["Autumn", "Spring", "Summer"].map((name) => [`${name}!A3`, { remove: "row" }])),
    ["SUM(Autumn:Summer!B4)", "AVERAGE(Autumn:Spring!B2:B3)/2", SUMS[2] ?? ""],
  ],
  ["only a value is another", { "Spring!B3": 120 }, SUMS],
])("a sum through several sheets reads the same entries when %s", async (_, cells, now) => {
  const found = await (await terms(SUMS))(cells);
  expect(found.now).toEqual(now);
  // Of these formulas, only those with sheets named apart have a comma. Where there are none, the
  // answer lacks the key and both sides are empty.
  const parted = now.filter((formula) => formula.includes(",")).map((formula) => `=${formula}`);
  expect(Object.values(found.told.formulasNowNamingEachSheet ?? {})).toEqual(parted);
  expect(found.told).not.toHaveProperty("formulasNowReadingOtherCells");
});

test("what can't name sheets one by one is told, and so is a pupil's sum that would lose one", async () => {
  const set = await terms(["LARGE(Autumn:Summer!B5,2)", "SUM(Totals)"]);
  // LARGE takes one range and then a rank, and a name's reference is no function's argument, so
  // neither can list sheets. Both are told with the cells meant, as Summer's total is now in B4.
  const { told } = await set({ "Summer!A3": { remove: "row" } });
  expect(told.formulasNowReadingOtherCells).toEqual({
    "Year!A1": "=LARGE(Autumn:Summer!B5,2), but its cells are now Autumn:Spring!B5,'Summer'!B4",
    "Year!A2": "=SUM(Totals), but its cells are now Autumn:Spring!$B$5,'Summer'!$B$4",
  });
  // B3 is itself in the row that goes, so an error is expected here, not a rewritten sum.
  const ofPupil = await (await terms(["SUM(Autumn:Summer!B3)"]))({ "Spring!A3": { remove: "row" } });
  expect(ofPupil.told).toMatchObject({ error: "STILL_NEEDED", formulas: ["Year!A1"] });
});

test.each([
  [{ Spring: { position: 4 } }, "without 'Spring'"],
  [{ Spring: { remove: "sheet" } }, "without 'Spring'"],
  [{ Extra: { newSheet: [["Name"]], position: 2 } }, "with 'Extra'"],
])("sheets that come into a sum or leave it are told: %j", async (cells, change) => {
  const { told, now } = await (await terms(SUMS.slice(0, 1)))(cells);
  // The text names only the two ends of the span, so it stays the same while the sheets between
  // them differ.
  expect(now).toEqual(SUMS.slice(0, 1));
  expect(told.nowThroughOtherSheets).toEqual({ "Year!A1": `=${SUMS[0]}, now ${change}` });
});
