/*
 * Checks the hints that come with written cells: texts cut off, figures rounded, locked sheets,
 * and colours that no longer suit their values. Three tests save a workbook, run `setCells` with
 * changes from a JSON file and compare parts of its answer; the last reads the answer for a newly
 * made workbook instead. Cells that must be told stand beside similar ones that must not.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { madeWorkbook } from "../testing/made-workbook.ts";
import { setCells } from "./set-cells.ts";

test("what a page would not show as it was written is told, and whose sheet was locked", async () => {
  const book = new ExcelJS.Workbook();
  const list = book.addWorksheet("List");
  list.columns = [{ width: 20 }, { width: 12 }, { width: 12 }];
  list.addRows([
    ["Why", "Acres", "Share"],
    ["New", 4.2, 0.1],
    ["New", 4.2, 0.1],
    ["New", 4.2, 0.1],
  ]);
  list.getColumn(1).alignment = { wrapText: true };
  list.getColumn(2).numFmt = "0.0";
  list.getColumn(3).numFmt = "0%";
  list.getRow(2).height = 18;
  // The new text has 30 characters in a wrapped column 20 wide, so it needs two lines: row 2, at
  // 18 points, has room for one, and row 3, at 40, for both.
  list.getRow(3).height = 40;
  const rates = book.addWorksheet("Rates");
  rates.addRows([["Rent", 1100, 3]]);
  // C1 is unlocked, so writing B1 and C1 together names B1 alone.
  rates.getCell("C1").protection = { locked: false };
  await rates.protect("secret", {});
  const cwd = scratchFolder();
  await book.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  const why = "One field more, one field less";
  const set = async (changes: object) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    return JSON.parse((await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] })).stdout);
  };
  const told = await set({
    "List!A2": [
      [why, 5.25, 0.125],
      [why, 0.1 + 0.2, 0.07],
    ],
    "Rates!B1": [[1175, 4]],
  });
  // 5.25 shows as 5.3 and 0.125 as 13%, so both are told. The sum 0.1 + 0.2 differs from 0.3 only
  // by a binary error, and 0.07 shows whole as 7%.
  expect(told).toMatchObject({
    textsCutOff: ["List!A2"],
    figuresRounded: ["List!B2", "List!C2"],
    inLockedSheets: ["Rates!B1"],
  });
  expect(await set({ "Rates!A1": { remove: "row" } })).toMatchObject({ inLockedSheets: ["Rates"] });
});

test("a date that shows whole in its short format is no text that is cut off", async () => {
  const book = new ExcelJS.Workbook();
  const orders = book.addWorksheet("Orders");
  orders.addRows([
    ["Day", "Who", "Due"],
    [new Date("2027-01-01"), "Ann", new Date("2027-01-03")],
  ]);
  for (const column of orders.columns) Object.assign(column, { width: 10, numFmt: 'm"月"d"日"' });
  const cwd = scratchFolder();
  await book.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  // The name in B3 is wider than its column and can't run on into C3, which is filled. The dates
  // show in short, such as 1月2日.
  const changes = { "Orders!A3": [["2027-01-02", "Annabel Harcourt", "2027-01-04"]] };
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  expect(JSON.parse(stdout).textsCutOff).toEqual(["Orders!B3"]);
});

test("a colour that goes with another value than the new one is told, and one that says nothing of values is not", async () => {
  const book = new ExcelJS.Workbook();
  const [rota, striped] = [book.addWorksheet("Rota"), book.addWorksheet("Striped")];
  const fill = (argb: string) => ({ type: "pattern", pattern: "solid", fgColor: { argb } }) as const;
  for (const [row, [ann, bo]] of ["off late", "early off", "off late", "late off", "early late"]
    .map((days) => days.split(" "))
    .entries()) {
    rota.addRow([row + 1, ann, bo]).eachCell((cell) => {
      if (cell.value === "off") cell.fill = fill("FFFF9999");
    });
    // Here the fill follows the row and not the value, so the same changes must tell nothing.
    striped.addRow([row + 1, ann, bo]).eachCell((cell) => {
      if (row % 2) cell.fill = fill("FFDDDDDD");
    });
  }
  const cwd = scratchFolder();
  await book.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  // B1 loses the value that its colour goes with, and C1 takes that value without the colour. B2
  // goes from one uncoloured value to another, and B3 keeps "off", so neither is told.
  const swapped = { B1: "all day", C1: "off", B2: "late", B3: { value: "off" } };
  const changes = ["Rota", "Striped"].flatMap((sheet) =>
    Object.entries(swapped).map(([cell, value]) => [`${sheet}!${cell}`, value]),
  );
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(Object.fromEntries(changes)));
  const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  expect(JSON.parse(stdout).coloursToCheck).toEqual({ "Rota!B1": null, "Rota!C1": "FF9999" });
});

test("a new list tells which figures it shows with fewer decimals than they have", async () => {
  const columns = [
    { header: "Acres", format: "0.0" },
    { header: "Sum", format: "decimal" },
    { header: "Day" },
  ];
  // The header takes row 1, so 5.25 stands in A3; it is the one figure here that must be told, as
  // "0.0" leaves it a single decimal.
  const rows = [
    [4.2, 0.1 + 0.2, 1.25],
    [5.25, 537.08, { value: "2027-01-05", format: "date" }],
  ];
  const { told } = await madeWorkbook([{ name: "List", columns, rows }]);
  expect(told.figuresRounded).toEqual(["List!A3"]);
});
