/*
 * Runs the command that sets cells against small workbooks built for each case, and checks when it
 * refuses, reports or lets pass a change to lists that formulas pair by position. A helper makes
 * the workbook with the formulas under test on a sheet of their own, and hands back a function
 * that runs the command and parses its answer. Calls of one such function work on the same
 * workbook in turn, so cases that must not influence each other build a new one.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

/** Buses with their costs, and the same buses with their depots on another sheet. */
async function buses(formulas: readonly string[], change?: (workbook: ExcelJS.Workbook) => void) {
  const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
  const [costs, depots, old] = ["Costs", "Depots", "Old"].map((name) => workbook.addWorksheet(name));
  // Costs by row are 50, 20, 90, 20, 70 and depots S, N, S, N, S. The two equal costs matter:
  // sorting by cost must leave 02 before 04.
  const list = [50, 20, 90, 20, 70].map((cost, index) => [`0${index + 1}`, cost, index % 2 ? "N" : "S"]);
  costs?.addRows([["Bus", "Cost"], ...list.map(([bus, cost]) => [bus, cost])]);
  old?.addRows([["Bus", "Cost"], ...list.map(([bus, cost]) => [bus, Number(cost) * 2])]);
  depots?.addTable({
    ...{ name: "Places", ref: "A1", columns: [{ name: "Bus" }, { name: "Depot" }] },
    rows: list.map(([bus, , depot]) => [bus, depot]),
  });
  workbook.definedNames.add("Costs!$B$2:$B$6", "Cost");
  // One formula to a row, so the formula at index 3 stands in Sums!A4, and the expected addresses
  // rest on that. The stored result 1 is only a filler, not what the formula gives.
  workbook.addWorksheet("Sums").addRows(formulas.map((formula) => [{ formula, result: 1 }]));
  change?.(workbook);
  await workbook.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  const set = async (cells: object, env = {}) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
    return JSON.parse((await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"], env })).stdout);
  };
  return { set, file: path.join(cwd, "a.xlsx") };
}

/**
 * Whole rows of Costs move, to 90, 70, 50, 20, 20, while Depots stays as it is.
 */
const SORTING = { "Costs!A2:B6": { sortBy: "Cost", order: "down" } };

/**
 * Each takes a row of Costs with the row of the same position in Depots. The SUMIF adds B3 and B5,
 * 20 + 20 = 40, but after sorting Costs alone it would add 70 + 20 = 90. The one with whole
 * columns must stay fourth, since it is expected by its address below.
 */
const PAIRING = [
  'SUMPRODUCT((Depots!$B$2:$B$6="N")*Costs!$B$2:$B$6)',
  'SUMPRODUCT(--(LEFT(Places[Depot])="N"),ABS(Cost))',
  'SUMIF(Depots!B2:B6,"N",Costs!B2:B6)',
  'SUMIFS(Costs!B:B,Depots!B:B,"N")',
  'IFERROR(INDEX(Costs!B2:B6,MATCH("03",Places[[#All],[Bus]],0)-1),0)',
  '_xlfn.XLOOKUP("03",Depots!A2:A6,Costs!B2:B6)',
];

test("what takes two lists together row by row is named before only one of them changes", async () => {
  const places = PAIRING.map((_, index) => `Sums!A${index + 1}`);
  const { set } = await buses(PAIRING);
  const refused = await set(SORTING);
  expect(refused).toMatchObject({ error: "PAIRED_BY_PLACE" });
  expect(Object.keys(refused.formulas)).toEqual(places);
  const swapped = {
    "Costs!A2:B3": [
      ["02", 20],
      ["01", 50],
    ],
  };
  // Cells written one by one are not refused as a sort is; the formulas are only listed for
  // checking.
  expect(await (await buses(PAIRING)).set(swapped)).toHaveProperty("pairsToCheck", places);
  const bothSorted = { ...SORTING, "Old!A2:B6": { sortBy: "Cost", order: "down" } };
  const { set: onBoth } = await buses(["SUMPRODUCT(Old!B2:B6-Costs!B2:B6)"]);
  expect(await onBoth(SORTING)).toMatchObject({ error: "PAIRED_BY_PLACE" });
  // Old holds doubled costs, so both lists get the same order and the pairs survive: 5 + 5 rows.
  expect(await onBoth(bothSorted)).toMatchObject({ rowsSorted: 10 });

  for (const change of [{ remove: "row" }, { insert: [["09", 5]] }]) {
    const { set: one } = await buses(PAIRING);
    expect(Object.keys((await one({ "Costs!A4": change })).listsNoLongerPaired)).toEqual(places);
    // What names whole columns can't tell whether the other list has the same by now.
    const told = (await one({ "Depots!A4": change })).listsNoLongerPaired;
    // The same workbook has now had the change on both sheets, so the bounded ranges match again.
    expect(Object.keys(told)).toEqual(["Sums!A4"]);
    const { set: both } = await buses(PAIRING);
    expect(await both({ "Costs!A4": change, "Depots!A4": change })).not.toHaveProperty("listsNoLongerPaired");
  }
});

test("columns are paired too, and the names and figures of a chart", async () => {
  const months = (workbook: ExcelJS.Workbook) => {
    workbook.getWorksheet("Old")?.addRow(["Rate", 5, 6, 7]);
    workbook.addWorksheet("Plan").addRows([
      ["", "Jan", "Feb", "Mar"],
      ["Trips", 1, 2, 3],
    ]);
  };
  const formulas = ["SUMPRODUCT(Plan!B2:D2,Old!B7:D7)", 'SUMIF(Plan!B1:D1,"Feb",Plan!B2:D2)'];
  const answer = await (await buses(formulas, months)).set({ "Plan!C1": { remove: "column" } });
  // The row added to Old is its seventh. The SUMIF is absent because both its ranges lie on Plan
  // and lose the same column.
  expect(answer.listsNoLongerPaired).toEqual({ "Sums!A1": "=SUMPRODUCT(Plan!B2:C2,Old!B7:D7)" });

  const { set, file } = await buses([]);
  await set({ "Sums!C1": { chart: "column", of: "Costs!A1:B6" } });
  expect(await set(SORTING)).toMatchObject({ rowsSorted: 5 });
  const zip = await JSZip.loadAsync(readFileSync(file));
  const chart = zip.file(/charts\/chart1\.xml$/)[0];
  // Only the start of the reference is replaced, which moves the whole range $A$2:$A$6 to Depots.
  // The chart then takes names from one sheet and figures from another.
  const named = (await chart?.async("string"))?.replaceAll("'Costs'!$A$2", "'Depots'!$A$2") ?? "";
  writeFileSync(file, await zip.file(chart?.name ?? "", named).generateAsync({ type: "uint8array" }));
  expect(await set({ "Costs!A2:B6": { sortBy: "Bus", order: "up" } })).toMatchObject({
    error: "PAIRED_BY_PLACE",
    message: expect.stringContaining("'Depots'!$A$2:$A$6 with 'Costs'!$B$2:$B$6"),
  });
});

/**
 * These look rows up by name within one sheet, or give the same whatever the order: the third
 * largest cost is 50 before and after sorting.
 */
const ORDINARY = [
  'SUMIF(Costs!A2:A6,"03",Costs!B2:B6)',
  'INDEX(Costs!B2:B6,MATCH("03",Costs!A2:A6,0))',
  '_xlfn.XLOOKUP("03",Costs!A2:A6,Costs!B2:B6)',
  "SUMIFS(Costs!B:B,Costs!A:A,B1)+SUMIFS(Old!B:B,Old!A:A,B1)",
  "SUM(Cost)/COUNTA(Places[Depot])",
  "SUM(Costs!B2:B6,Old!B2:B6)",
  "SUM(IF(B1=1,Costs!B2:B6,Old!B2:B6))",
  'SUMPRODUCT((Places[Depot]="N")*SUMIF(Costs!A2:A6,Places[Bus],Cost))',
  "SUMPRODUCT(--(COUNTIF(Depots!A2:A6,Costs!A2:A6)=0))",
  "SUMPRODUCT(ISNUMBER(MATCH(Costs!A2:A6,Depots!A2:A6,0))*Costs!B2:B6)",
  'IFERROR(VLOOKUP("03",Costs!A2:B6,2,0),VLOOKUP("03",Old!A2:B6,2,0))',
  "LARGE(Costs!B2:B6,ROWS(A$1:A3))",
];

test("what finds its rows by their names raises no doubt", async () => {
  // The answer is compared whole, so an added warning about pairs or changed results would fail
  // here.
  expect(await (await buses(ORDINARY)).set(SORTING, process.env)).toEqual({
    ...{ ok: true, output: expect.any(String), rowsSorted: 5, recalcNeeded: true },
    ...{ firstAndLast: expect.anything(), formerFirstAndLast: expect.anything() },
    leftInPlace: expect.anything(),
  });
  for (const change of [{ remove: "row" }, { insert: [["09", 5]] }])
    expect(await (await buses(ORDINARY)).set({ "Costs!A4": change })).not.toHaveProperty(
      "listsNoLongerPaired",
    );
});

test.skipIf(lacksPrograms("soffice"))(
  "a result that depends on the order is shown as it was and is",
  async () => {
    const formulas = [
      "LOOKUP(9E9,Costs!B2:B6)",
      "INDEX(Costs!A:A,MATCH(20,Costs!B:B,0))",
      "INDEX(Cost,COUNTA(Cost))",
    ];
    // The last cost is 70 before and 20 after. Sums!A2 must be absent: the first bus with cost 20
    // is 02 both times, as long as equal costs keep their order.
    expect((await (await buses(formulas)).set(SORTING, process.env)).resultsOfOtherOrder).toEqual({
      "Sums!A1": "=LOOKUP(9E9,Costs!B2:B6): 70 → 20",
      "Sums!A3": "=INDEX(Cost,COUNTA(Cost)): 70 → 20",
    });
  },
);
