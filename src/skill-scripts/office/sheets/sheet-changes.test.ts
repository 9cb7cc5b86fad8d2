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
