/*
 * Runs the `setCells` command on a small workbook with several tables on one sheet, and checks
 * what it reports when a column or row is removed.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

test("a column or row that goes names the other tables that it cuts, and the charts that it empties", async () => {
  const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("S");
  sheet.addRows([
    ["Marks of May"],
    ["Name", "Mail", "Mark"],
    ["Ann", "a@x", "A"],
    ["Bo", null, "B"],
    ["Cy", "c@x", "B"],
  ]);
  sheet.addRows([[], ["Mark", "Count"], ["A", 1], ["B", 2]]);
  for (const [row, text] of ["Room", "Hall", "Yard"].entries()) sheet.getCell(row + 2, 5).value = text;
  sheet.mergeCells("A1:C1");
  await workbook.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  const change = async (cells: object, output: string) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
    return JSON.parse((await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json", output] })).stdout);
  };
  // Written over its own input, so each removal below starts from the same sheet with the chart.
  await change({ "S!G1": { chart: "column", of: "A7:B9", title: "Marks" } }, "a.xlsx");
  // Row 6 is empty and parts the two tables. Bo's missing mail parts nothing, since row 4 is
  // filled elsewhere. The chart moves from G1 to F1.
  expect(await change({ "S!B2": { remove: "column" } }, "b.xlsx")).toMatchObject({
    tablesCut: { "S!B2:B5": "Mail", "S!B7:B9": "Count" },
    chartsEmptied: [expect.stringMatching(/^S!F1 \(Marks/)],
  });
  expect(await change({ "S!A4": { remove: "row" } }, "b.xlsx")).toMatchObject({
    tablesCut: { "S!A4:C4": "Bo", "S!E4": "Yard" },
  });
  // Column C runs through one table only and holds no figures of the chart, so neither key
  // appears.
  const plain = await change({ "S!C2": { remove: "column" } }, "b.xlsx");
  expect([plain.tablesCut, plain.chartsEmptied]).toEqual([undefined, undefined]);
});
