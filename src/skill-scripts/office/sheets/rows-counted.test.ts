/*
 * Runs the set-cells command on a workbook of two lists, Hours and Staff, whose five people stand
 * in the same rows, and checks which formulas its JSON answer names. The tests get a fresh
 * workbook from `hours`, then remove, sort or add rows. Columns C to G count their way into Staff
 * and are named once the lists no longer match; H to K stay out.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

/**
 * In row order: Adams stands in Staff row 2, Evans in row 6. No two rates are equal, so a formula
 * that slips by one row gives another result.
 */
const RATES = { Adams: 10, Brown: 20, Clark: 30, Dixon: 40, Evans: 50 };
/** They take the rate in the same row of the staff list, in the columns from C on. */
const COUNTING = [
  (row: number) => `B${row}*INDEX(Staff!B$2:B$6,ROW()-1)`,
  () => "OFFSET(Staff!B$1,ROW()-1,0)",
  () => 'INDIRECT("Staff!B"&ROW())',
  (row: number) => `B${row}*Staff!B:B`,
  (row: number) => `Rate*B${row}`,
];
/**
 * These fill H to K and must not be named: they count only themselves, find the person by name, or
 * read the cell above in their own list. `N` turns the header's text into 0, so J2 gives 9.
 */
const ORDINARY = [
  () => "ROW()-1",
  (row: number) => `VLOOKUP(A${row},Staff!A:B,2,FALSE)+INDEX(Staff!B:B,MATCH(A${row},Staff!A:A,0))`,
  (row: number) => `N(OFFSET(J${row},-1,0))+B${row}`,
  (row: number) => `B${row}*Staff!D$1+OFFSET(Staff!B$1,MATCH(A${row},Staff!A:A,0)-1,0)`,
];

async function hours() {
  const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
  const rows = Object.keys(RATES).map((name, index) => [
    ...[name, 9 - index],
    ...[...COUNTING, ...ORDINARY].map((formula) => ({ formula: formula(index + 2) })),
  ]);
  workbook
    .addWorksheet("Hours")
    .addRows([["Name", "Hours", ...(rows[0]?.slice(2).map(() => "x") ?? [])], ...rows]);
  workbook.addWorksheet("Staff").addRows([["Name", "Rate", "", 1.2], ...Object.entries(RATES)]);
  workbook.definedNames.add("Staff!$B$2:$B$6", "Rate");
  await workbook.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  return async (cells: object, env = process.env) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
    return JSON.parse((await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"], env })).stdout);
  };
}

test.skipIf(lacksPrograms("soffice"))(
  "formulas that take another list's row by counting are named with what they give now",
  async () => {
    const removed = await (await hours())({ "Hours!A3": { remove: "row" } });
    // Brown's row goes, so Clark with 7 hours moves up to row 3 and takes the rate of 20 there:
    // 7*30 = 210 becomes 7*20 = 140. Row 2 keeps its result and shows no change, though the range
    // starts with it.
    expect(removed.formulasNowReadingOtherCells).toEqual({
      "Hours!C2:C5": "=B2*INDEX(Staff!B$2:B$6,ROW()-1): C3 210 → 140, C4 240 → 180, C5 250 → 200",
      "Hours!D2:D5": "=OFFSET(Staff!B$1,ROW()-1,0): D3 30 → 20, D4 40 → 30, D5 50 → 40",
      "Hours!E2:E5": expect.stringContaining("E3 30 → 20"),
      "Hours!F2:F5": expect.stringContaining("F3 210 → 140"),
      "Hours!G2:G5": expect.stringContaining("G3 210 → 140"),
    });
    const sorted = await (await hours())({ "Hours!A2:K6": { sortBy: "Hours", order: "up" } });
    expect(Object.keys(sorted.formulasNowReadingOtherCells)).toEqual(
      ["C", "D", "E", "F", "G"].map((column) => `Hours!${column}2:${column}6`),
    );

    const set = await hours();
    const newRow = { insert: [["Cole", 1]] };
    const inserted = await set({ "Hours!A4": newRow });
    expect(Object.keys(inserted.formulasNowReadingOtherCells)).toHaveLength(COUNTING.length);
    // Now both lists have the row.
    expect(await set({ "Staff!A4": newRow })).not.toHaveProperty("formulasNowReadingOtherCells");
  },
);

test("without LibreOffice, the names that both lists have tell it", async () => {
  const newRow = { insert: [["Cole", 1]] };
  // With an empty environment nothing is computed, so the names beside each other decide and no
  // results are shown.
  const { formulasNowReadingOtherCells: found } = await (await hours())({ "Hours!A4": newRow }, {});
  expect(found).toHaveProperty(["Hours!D2:D7"], expect.stringContaining("other names"));
  expect(Object.keys(found)).toHaveLength(COUNTING.length);
  const both = { "Hours!A4": newRow, "Staff!A4": newRow };
  expect(await (await hours())(both, {})).not.toHaveProperty("formulasNowReadingOtherCells");
});

test("a new row below the last one is to be checked where somebody else stands there", async () => {
  const toCheck = async (name: string, staff: readonly string[]) => {
    const cells = { "Hours!A7": [[name, 3]], "Staff!A7": staff.map((one) => [one, 60]) };
    return (await (await hours())(cells, {})).formulasToCheck;
  };
  // Here Cole stands in row 7 of both lists; in the next call Frost does in Staff, and Cole only
  // in row 8.
  expect(await toCheck("Cole", ["Cole"])).toBeUndefined();
  expect(await toCheck("Cole", ["Frost", "Cole"])).toEqual(
    ["C", "D", "E", "F", "G"].map((column) => `Hours!${column}7`),
  );
});
