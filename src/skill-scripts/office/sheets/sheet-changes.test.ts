import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

const HEADINGS = ["Name", 2025, 2026];

test.each([
  { what: "a plain figure below a year", rows: [HEADINGS, ["Ann", 12, 13]], cell: "C2" },
  { what: "the same below a title", rows: [["Hours"], HEADINGS, ["Ann", 12, 13]], cell: "C3" },
  { what: "a weekday below a day", rows: [HEADINGS, [null, "Mo", "Di"]], cell: "B2", value: "Do" },
  { what: "the first figure of a table", rows: [HEADINGS], cell: "B2" },
  { what: "an empty place of its first row", rows: [["Sum"], HEADINGS, ["Ann"]], cell: "B3" },
  { what: "a plain figure below a bold one", rows: [HEADINGS, ["Ann", "*5", 6], ["Bo", 7, 8]], cell: "B3" },
  // What is new looks like the entries above it.
  { what: "an entry below others", rows: [HEADINGS, ["Ann", "*5"], ["Bo", "*7"]], cell: "B4", isBold: true },
])("$what has the look of no heading", async ({ rows, cell, value = 15, isBold = false }) => {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("T");
  for (const row of rows) {
    const texts = row.map((one) => (typeof one === "string" ? Number(one.slice(1)) || one : one));
    const added = sheet.addRow(texts);
    row.forEach((one, index) => {
      if (row === HEADINGS || `${one}`.startsWith("*")) added.getCell(index + 1).font = { bold: true };
    });
  }
  await workbook.xlsx.writeFile(file);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ [`T!${cell}`]: value }));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const changed = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("T")?.getCell(cell);
  expect([changed?.value, changed?.font?.bold ?? false]).toEqual([value, isBold]);
});

test("a colour marks the named cells, empty ones too, and none that looked like them", async () => {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("Staff & leave");
  sheet.addRows([
    ["Name", "Days", "Note"],
    ["Ann", 12],
    ["Bo", 7],
    ["Cy", 9, "new"],
  ]);
  for (const row of [2, 3, 4]) sheet.getRow(row).font = { bold: true };
  await workbook.xlsx.writeFile(file);
  const change = async (cells: object) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
    await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
    const changed = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Staff & leave");
    const marked: string[] = [];
    changed?.eachRow((row) => {
      row.eachCell({ includeEmpty: true }, (cell) => {
        if (cell.fill?.type === "pattern" && cell.fill.fgColor?.argb === "FFFFFF00")
          marked.push(cell.address);
      });
    });
    return { marked, changed };
  };
  const { marked, changed } = await change({
    "Staff & leave!A3:C3": { fill: "ffff00" },
    "Staff & leave!B4": 10,
  });
  expect(marked).toEqual(["A3", "B3", "C3"]);
  expect(["A3", "B3", "B4"].map((cell) => changed?.getCell(cell).value)).toEqual(["Bo", 7, 10]);
  expect(changed?.getCell("A3").font?.bold).toBe(true);
  expect((await change({ "B3:C3": { fill: null } })).marked).toEqual(["A3"]);
});
