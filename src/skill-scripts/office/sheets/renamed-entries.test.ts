/*
 * Runs `setCells` on a small workbook and checks which cells it reports as still holding a name
 * that was changed elsewhere. Each case writes its changes to a JSON file, lets the command apply
 * them and compares `cellsWithOldName` from the printed answer. The last three cases change a cell
 * without renaming anything.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

/** A log whose garages are chosen from a list, with a sum for one that is typed beside it. */
async function oldNamesAfter(cells: object, offered = "Lists!$A$1:$A$3") {
  const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
  const log = workbook.addWorksheet("Log");
  // Harbour stands in rows 1, 3 and 4 with 5 each, which gives the 15 stored as the sum's result.
  log.addRows(["Harbour", "Mill", "Harbour", "Harbour", "East"].map((garage) => [garage, 5]));
  for (const row of [1, 2, 3, 4, 5])
    log.getCell(row, 1).dataValidation = { type: "list", formulae: [offered] };
  workbook.addWorksheet("Lists").addRows([["Harbour"], ["Mill"], ["East"]]);
  workbook.addWorksheet("Sums").addRow(["Harbour", { formula: "SUMIF(Log!A:A,A1,Log!B:B)", result: 15 }]);
  workbook.definedNames.add("Lists!$A$1:$A$3", "Garages");
  await workbook.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
  const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  return JSON.parse(stdout).cellsWithOldName;
}

/**
 * Row 2 holds Mill, so the three cells come as two ranges.
 */
const HARBOUR = { "Log!A1": "Harbour", "Log!A3:A4": "Harbour" };

test.each([
  { what: "an entry of a list to choose from is renamed", cells: { "Lists!A1": "Docks" }, left: HARBOUR },
  { what: "the list has a name", cells: { "Lists!A1": "Docks" }, offered: "Garages", left: HARBOUR },
  { what: "a sum's own name for it is", cells: { "Sums!A1": "Docks" }, left: HARBOUR },
  {
    what: "only some of them were renamed",
    cells: { "Lists!A1": "Docks", "Log!A1": "Docks" },
    left: { "Log!A3:A4": "Harbour" },
  },
  { what: "a sum is to show another garage", cells: { "Sums!A1": "Mill" } },
  { what: "the list has another order", cells: { "Lists!A1": [["East"], ["Harbour"], ["Mill"]] } },
  { what: "an entry of the log is corrected", cells: { "Log!A1": "East" } },
])("cells with an old name are named where it counts no more: $what", async ({ cells, offered, left }) => {
  // Without `left` the key must be missing from the answer; an empty object would fail here.
  expect(await oldNamesAfter(cells, offered)).toEqual(left);
});
