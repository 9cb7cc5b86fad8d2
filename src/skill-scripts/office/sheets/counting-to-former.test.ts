/*
 * Checks which formulas on a summary sheet are reported when a month is added behind the latest
 * one in the plan they read. Each test builds a workbook in a scratch folder, runs the set-cells
 * command on it with a change, and compares the reported places with the exact list expected.
 * Formulas that must be reported come first, so their cells run from B2 without a gap.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

/** A board that reads a plan, with a formula in each column from B on. */
async function board(plan: readonly ExcelJS.CellValue[][], formulas: readonly string[]) {
  const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
  workbook.addWorksheet("Plan").addRows(plan.map((row) => [...row]));
  // The two empty rows put 4 in A5 and "Nov" in B5, which formulas address as $A$5 and $B$5.
  workbook
    .addWorksheet("Board")
    .addRows([["Line"], ["A", ...formulas.map((formula) => ({ formula }))], [], [], [4, "Nov"]]);
  workbook.definedNames.add("Plan!$A$2:$E$3", "Area");
  workbook.definedNames.add("Plan!$D$2:$D$3", "Latest");
  await workbook.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  return async (cells: object, env = process.env) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
    return JSON.parse((await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"], env })).stdout);
  };
}

/**
 * Keys on other sheets drop out, and a missing report gives an empty list.
 */
const placesOf = (found: object | undefined) =>
  Object.keys(found ?? {}).flatMap((place) => /^Board!(.*)/.exec(place)?.[1] ?? []);
/**
 * 66 is the code of "B", so the first formula is in B2 and the third in D2. Single letters allow
 * 25 formulas at most.
 */
const columnsOf = (formulas: readonly string[]) =>
  formulas.map((_, index) => `${String.fromCharCode(66 + index)}2`);

const ACROSS = [
  ["Line", "Sep", "Oct", "Nov", "All"],
  ["A", 10, 20, 30, { formula: "SUM(B2:D2)" }],
  ["B", 11, 21, 31, { formula: "SUM(B3:D3)" }],
];
/**
 * November is in D, so December takes E and moves the totals to F.
 */
const DECEMBER = { "Plan!E1": { insertColumn: ["Dec", 40, 41] } };
const NUMBERED = [
  "VLOOKUP(A2,Plan!A:E,4,FALSE)",
  "INDEX(Plan!$A$1:$E$3,MATCH(A2,Plan!$A$1:$A$3,0),4)",
  "OFFSET(Plan!A2,0,3)",
  'INDIRECT("Plan!D2")',
  "VLOOKUP(A2,Area,4,FALSE)",
];
const HELD = ["SUM(Latest)", 'HLOOKUP("Nov",Plan!A1:E3,2,FALSE)', "CHOOSE(3,Plan!B2,Plan!C2,Plan!D2)"];
/**
 * No number here gives the column by itself: $A$5 holds 4, and ROW() in row 2 makes "Plan!D2".
 */
const COMPUTED = [
  "VLOOKUP(A2,Plan!A:E,$A$5,FALSE)",
  'INDIRECT("Plan!D"&ROW())',
  "INDEX(Plan!B2:E2,3)/INDEX(Plan!B2:E2,2)-1",
];
/**
 * These follow the data, find November by its name or value, or mean October, as the 3 in VLOOKUP
 * does.
 */
const OTHERS = [
  "SUM(Plan!B2:D2)",
  "INDEX(Plan!B2:E2,MATCH($B$5,Plan!B1:E1,0))",
  "LOOKUP(9^9,Plan!B2:D2)",
  "INDEX(Plan!B2:D2,COUNTA(Plan!B1:D1))",
  "VLOOKUP(A2,Plan!A:E,3,FALSE)",
  "INDEX(Plan!B1:D1,MATCH(MAX(Plan!B2:D2),Plan!B2:D2,0))",
];

test.skipIf(lacksPrograms("soffice"))(
  "whatever shows the month before by its number is named when a new one comes, and what finds its month is not",
  async () => {
    const named = [...NUMBERED, ...HELD, ...COMPUTED];
    const across = await (await board(ACROSS, [...named, ...OTHERS]))(DECEMBER);
    expect(placesOf(across.formulasOnColumnBeside).sort()).toEqual(columnsOf(named));

    // Each gives 30 from row 4, which the new row 5 leaves in place.
    const below = ["HLOOKUP(A1,Plan!A1:E5,4,FALSE)", "INDEX(Plan!B1:B5,$A$5)", "OFFSET(Plan!B1,3,0)"];
    const others = [
      "INDEX(Plan!B:B,COUNTA(Plan!A:A))",
      "VLOOKUP($B$5,Plan!A:B,2,FALSE)",
      "INDEX(Plan!B:B,3)",
    ];
    const months = [
      ["Line", "Sum"],
      ["Sep", 10],
      ["Oct", 20],
      ["Nov", 30],
    ];
    const set = await board(months, [...below, ...others]);
    expect(placesOf((await set({ "Plan!A5": [["Dec", 40]] })).formulasEndingAbove)).toEqual(columnsOf(below));
  },
);

test("without LibreOffice, numbers that are written out still tell it", async () => {
  // The empty environment replaces process.env, so only written-out numbers are expected here, and
  // HELD and COMPUTED stay out.
  const { formulasOnColumnBeside: found } = await (await board(ACROSS, [...NUMBERED, ...OTHERS]))(
    DECEMBER,
    {},
  );
  expect(placesOf(found)).toEqual(columnsOf(NUMBERED));
});
