/*
 * Runs the set-cells command on small workbooks and checks which formulas a new row or column gets
 * when its neighbours read the same line of another sheet. Each helper builds a workbook in a
 * scratch folder, writes the changes to `c.json`, runs the command on the file and reads the saved
 * file again. The tests then compare the places reported in the JSON on stdout with the formulas
 * that really stand in the cells. A formula may go on only where the line it would read belongs to
 * the same entry; otherwise the cell stays empty and its place is named.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

/** Hours with the pay from the rate in the same row of another sheet, where one more person stands. */
async function payAfter(cells: object, rateOf = (row: number) => `Staff!C${row}`) {
  const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
  const file = path.join(cwd, "a.xlsx");
  // Depots alternate S, N, S, N, so a new person often shares a depot with whoever stands in that
  // row of Staff. One equal value must not pass for the same person while the names differ.
  const people = ["Ahmed", "Brown", "Clarke", "Doyle"].map((name, index) => [name, index % 2 ? "N" : "S"]);
  const rows = people.map(([name, depot], index) => [
    ...[name, depot, 8],
    { formula: `C${index + 2}*${rateOf(index + 2)}`, result: 1 },
  ]);
  workbook.addWorksheet("Hours").addRows([["Name", "Depot", "Hours", "Pay"], ...rows]);
  // Staff goes on after Doyle with Irwin in row 6 and Cole in row 7, while Hours ends at row 5.
  // The rates run from 17 in row 2 to 22 in row 7.
  const staff = [...people, ["Irwin", "S"], ["Cole", "S"]].map((one, index) => [...one, 17 + index]);
  workbook.addWorksheet("Staff").addRows([["Name", "Depot", "Rate"], ...staff]);
  await workbook.xlsx.writeFile(file);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
  const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const hours = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Hours");
  const { formulasFilledDown: filled, formulasToCheck: toCheck } = JSON.parse(stdout);
  // Column 4 is Pay. Its formula is read from the saved file, so a cell left empty gives
  // undefined.
  return { filled, toCheck, payIn: (row: number) => hours?.getCell(row, 4).formula };
}

/**
 * The closing null leaves Pay to the formula of its column. Put into Staff, the same values make
 * 10 the rate.
 */
const COLE = ["Cole", "S", 10, null];
const IRWIN = ["Irwin", "S", 10, null];

// In each case the pay would read a row of Staff that is not the new person's. Cole in row 4 of
// Hours would get `C4*Staff!C4`, the rate of Clarke, and in row 6 that of Irwin. Fox in row 8
// finds no row in Staff at all, while Irwin and Cole above do match theirs, so only D8 is named.
// In the last case Cole goes into row 3 of Staff, which leaves Brown in row 4.
test.each([
  { what: "between others", row: 4, cells: { "Hours!A4": { insert: [COLE] } } },
  { what: "first", row: 2, cells: { "Hours!A2": { insert: [COLE] } } },
  { what: "below the last", row: 6, cells: { "Hours!A6": [COLE] } },
  {
    what: "who stands nowhere else yet",
    row: 8,
    cells: { "Hours!A6": [IRWIN, COLE, ["Fox", "S", 1, null]] },
  },
  {
    what: "put in elsewhere on the other sheet",
    row: 4,
    cells: { "Hours!A4": { insert: [COLE] }, "Staff!A3": { insert: [["Cole", "S", 30]] } },
  },
])("a new person $what gets nobody else's rate, and the place is named", async ({ row, cells }) => {
  const { toCheck, payIn } = await payAfter(cells);
  expect([toCheck, payIn(row)]).toEqual([[`Hours!D${row}`], undefined]);
});

test.each([
  { what: "put into both lists", cells: { "Hours!A4": { insert: [COLE] }, "Staff!A4": { insert: [COLE] } } },
  {
    what: "put into both lists, with a name that is left to its column's formula there",
    cells: { "Hours!A4": { insert: [COLE] }, "Staff!A4": { insert: [[null, null, 30]] } },
  },
  { what: "who stands in that row already", row: 6, cells: { "Hours!A6": [IRWIN] }, rate: "Staff!C6" },
  {
    what: "with the rate of all",
    cells: { "Hours!A4": { insert: [COLE] } },
    // More than one neighbour reads this very cell, so it counts as a rate for all and whose row
    // it is does not matter.
    rateOf: () => "Staff!C2",
    rate: "Staff!C2",
  },
])("the pay of a new person $what goes on", async ({ cells, row = 4, rate = "Staff!C4", rateOf }) => {
  const { filled, toCheck, payIn } = await payAfter(cells, rateOf);
  expect([filled, toCheck, payIn(row)]).toEqual([[`Hours!D${row}`], undefined, `C${row}*${rate}`]);
});

test("a row that takes its name from the other sheet too goes on, unless the next row reads the same there", async () => {
  const cwd = scratchFolder();
  // Builds the workbook anew at each call, so the second change does not see the first.
  const formulasIn = async (place: string, change: object) => {
    const [file, workbook] = [path.join(cwd, "b.xlsx"), new ExcelJS.Workbook()];
    const names = ["Ahmed", "Brown", "Clarke", "Doyle"];
    workbook
      .addWorksheet("Hours")
      .addRows(
        names
          .slice(0, 3)
          .map((name, index) => [
            { formula: `Staff!A${index + 1}`, result: name },
            8,
            { formula: `B${index + 1}*Staff!B${index + 1}`, result: 1 },
          ]),
      );
    workbook.addWorksheet("Staff").addRows(names.map((name) => [name, 17]));
    await workbook.xlsx.writeFile(file);
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ [place]: change }));
    await runCommand(setCells, { cwd, args: ["b.xlsx", "c.json"] });
    const hours = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Hours");
    return ["A", "C"].map((column) => hours?.getCell(place.replace("Hours!A", column)).formula);
  };
  expect(await formulasIn("Hours!A4", [[null, 10, null]])).toEqual(["Staff!A4", "B4*Staff!B4"]);
  // The row pushed down to 4 still reads `Staff!A3`. The new row 3 would repeat that name, so
  // neither its name nor its pay goes on.
  expect(await formulasIn("Hours!A3", { insert: [[null, 10, null]] })).toEqual([undefined, undefined]);
});

test("hours that a new person does not have yet are no total and nobody else's, where a staff list gives the names", async () => {
  const [cwd, names] = [scratchFolder(), ["Ahmed", "Brown", "Clarke"]];
  const file = path.join(cwd, "a.xlsx");
  const rows = [2, 3, 4];
  // No result is given, so whose row it is has to be found by following the formula into Staff.
  const nameIn = (row: number) => ({ formula: `Staff!A${row}` });
  const total = ["Total", { formula: "SUM(B2:B4)" }, { formula: "SUM(B5:B5)" }];
  const begin = async (below: readonly unknown[]) => {
    const workbook = new ExcelJS.Workbook();
    workbook.addWorksheet("Staff").addRows([["Name"], ...names.map((name) => [name])]);
    // A sum over `B2:B2` stays within its own row, so it does not make that row a total;
    // `SUM(B2:B4)` in row 5 does.
    const hours = rows.map((row) => [nameIn(row), 30 + row, { formula: `SUM(B${row}:B${row})` }]);
    workbook.addWorksheet("Hours").addRows([["Name", "Week", "Sum"], ...hours, below]);
    const pay = rows.map((row) => [nameIn(row), { formula: `Hours!C${row}` }]);
    workbook.addWorksheet("Pay").addRows([["Name", "Hours"], ...pay, total.slice(0, 2)]);
    await workbook.xlsx.writeFile(file);
  };
  const set = async (cells: object) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
    const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
    const pay = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Pay");
    return [JSON.parse(stdout).formulasToCheck, pay?.getCell("A5").formula, pay?.getCell("B5").formula];
  };
  const onPay = { "Staff!A5": [["Frost"]], "Pay!A5": { insert: [[null, null]] } };
  const onHours = { "Hours!A5": { insert: [[null, null, null]] } };
  // Row 5 of Hours holds another person, nothing, or the total. Frost has no hours in any of
  // these, so `Pay!B5` stays empty although the name goes on as `Staff!A5`.
  for (const below of [["Evans", 9, 9], [], total]) {
    await begin(below);
    expect(await set(onPay)).toEqual([["Pay!B5"], "Staff!A5", undefined]);
  }
  // It read the total until now.
  await set({ "Pay!B5": "=Hours!C5" });
  // The new row 5 of Hours moves the total to row 6, and the formula in Pay follows it there. Both
  // rows 5 now take their name from `Staff!A5`, so `Pay!B5` is named as lacking the new row.
  expect(await set(onHours)).toEqual([["Pay!B5"], "Staff!A5", "Hours!C6"]);
  expect(await set({ "Pay!B5": "=Hours!C5" })).toEqual([undefined, "Staff!A5", "Hours!C5"]);
  await begin(total);
  // With both rows put in by one run, they have the same name and the formula can go on at once.
  expect(await set({ ...onPay, ...onHours })).toEqual([undefined, "Staff!A5", "Hours!C5"]);
});

const column = (name: string, ...values: unknown[]) => ({ insertColumn: [name, ...values] });
/**
 * The nulls leave rows 2 and 3 of the new column to the formulas beside it.
 */
const onBoth = (at: string) => ({ [`Both!${at}1`]: column("Quay", null, null) });

/** The costs of depots in two months, and both together. Answers what each run says, and the formula there in a column. */
async function costsAfter(at: string, ...runs: readonly object[]) {
  const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
  const file = path.join(cwd, "a.xlsx");
  const heads = ["Cost", "Ashby", "Mill", "North", "All"];
  const total = (row: number) => ({ formula: `SUM($B${row}:$D${row})` });
  for (const month of ["Oct", "Nov"])
    workbook
      .addWorksheet(month)
      .addRows([heads, ["Fuel", 10, 11, 12, total(2)], ["Tyres", 20, 21, 22, total(3)]]);
  const sums = (row: number) =>
    ["B", "C", "D"].map((one) => ({ formula: `Oct!${one}${row}+Nov!${one}${row}` }));
  workbook
    .addWorksheet("Both")
    .addRows([heads, ["Fuel", ...sums(2), total(2)], ["Tyres", ...sums(3), total(3)]]);
  await workbook.xlsx.writeFile(file);
  const found: unknown[] = [];
  // The runs build on each other, since each one changes the file that the one before it saved.
  for (const cells of runs) {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
    const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
    const both = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Both");
    found.push([JSON.parse(stdout).formulasToCheck, both?.getCell(`${at}2`).formula]);
  }
  return found;
}

test.each([
  ["last", "E"],
  ["between others", "D"],
])("a new depot %s gets nobody else's costs, and is named until it has its own", async (_, at) => {
  const [oct, nov] = ["Oct", "Nov"].map((month) => ({ [`${month}!${at}1`]: column("Quay", 1, 2) }));
  const [places, own] = [[`Both!${at}2:${at}3`], `Oct!${at}2+Nov!${at}2`];
  expect(await costsAfter(at, { ...oct, ...nov, ...onBoth(at) })).toEqual([[undefined, own]]);
  const written = { [`Both!${at}2`]: `=Nov!${at}2`, [`Both!${at}3`]: `=Oct!${at}3+Nov!${at}3` };
  // Without Quay in Oct, column E there is still the total and column D is North, so nothing is
  // filled in. Once Oct gets Quay too, both cells are named again: row 2 reads only Nov, and what
  // is written there stays as it is.
  expect(await costsAfter(at, { ...nov, ...onBoth(at) }, written, { ...oct })).toEqual([
    [places, undefined],
    [undefined, `Nov!${at}2`],
    [places, `Nov!${at}2`],
  ]);
});

test("a new column reads the one with its name on the other sheets and none with another, and is named where it stands first", async () => {
  const months = (name: string) => ({ "Oct!E1": column(name, 1, 2), "Nov!E1": column(name, 1, 2) });
  const [, same] = await costsAfter("E", months("Quay"), onBoth("E"));
  const [, another] = await costsAfter("E", months("Rent"), onBoth("E"));
  expect([same, another]).toEqual([
    [undefined, "Oct!E2+Nov!E2"],
    [["Both!E2:E3"], undefined],
  ]);
  // Column B of Oct and Nov is Ashby, so a Quay put in first on Both alone would read those costs.
  expect(await costsAfter("B", onBoth("B"))).toEqual([[["Both!B2:B3"], undefined]]);
});
