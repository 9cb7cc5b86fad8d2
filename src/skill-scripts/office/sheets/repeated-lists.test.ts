/*
 * Checks that `setCells` tells where a sheet that repeats a list row by row lacks a row just added
 * to that list. Each case changes a workbook of four linked sheets and compares
 * `listsWithoutNewRows`, which leads from the place where a row belongs to the new rows it should
 * read.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

const NAMES = ["Adams", "Brown", "Clark", "Dixon"];
const COLE = { insert: [["Cole", 20]] };

/** Hours and rates, a sheet that repeats them for the pay, and one with the first two of them. */
async function lacking(cells: object) {
  const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
  workbook.addWorksheet("Hours").addRows([["Name", "Hours"], ...NAMES.map((name) => [name, 8])]);
  // The names and rates are typed here, so Staff is a list of its own and no case expects it to be
  // reported, though it reads Hours.
  const staff = NAMES.map((name, index) => [name, 15, { formula: `Hours!B${index + 2}/8` }]);
  workbook.addWorksheet("Staff").addRows([["Name", "Rate", "Days"], ...staff]);
  // Adams is in row 2 of Hours and row 4 of Pay. With Cole inserted at Hours row 4, Pay rows 5 and
  // 6 read Hours rows 3 and 5, so the gap is at Pay!A6.
  const pay = NAMES.map((_, index) => [
    { formula: `IF(Hours!A${index + 2}="","",Hours!A${index + 2})` },
    { formula: `Hours!B${index + 2}*Staff!B${index + 2}` },
    5,
  ]);
  workbook
    .addWorksheet("Pay")
    .addRows([["Pay"], [], ["Name", "Pay", "Bonus"], ...pay, ["Total", { formula: "SUM(B4:B7)" }]]);
  // Ends after Brown, so only a row before Adams is missed here.
  workbook.addWorksheet("First").addRows([[{ formula: "Hours!A2" }], [{ formula: "Hours!A3" }]]);
  await workbook.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
  const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  return JSON.parse(stdout).listsWithoutNewRows;
}

test.each([
  {
    what: "between others",
    cells: { "Hours!A4": COLE },
    found: { "Pay!A6": "Hours!4:4" },
  },
  {
    what: "before the first",
    cells: { "Hours!A2": COLE },
    found: { "Pay!A4": "Hours!2:2", "First!A1": "Hours!2:2" },
  },
  {
    what: "below the last, two at once",
    cells: {
      "Hours!A6": [
        ["Cole", 20],
        ["Evans", 20],
      ],
    },
    found: { "Pay!A8": "Hours!6:7" },
  },
  {
    what: "that it has got too",
    cells: { "Hours!A6": [["Cole", 20]], "Pay!A8": { insert: [[null, null, 3]] } },
  },
  {
    what: "but for one of a list that only has the rates",
    cells: { "Staff!A6": [["Cole", 20]] },
  },
])("a sheet that repeats a list lacks a new row $what", async ({ cells, found }) => {
  expect(await lacking(cells)).toEqual(found);
});
