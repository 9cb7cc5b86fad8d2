import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

test("a new sheet has the header of the others, also where a title stands above theirs", async () => {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("Budget");
  sheet.addRows([["Gala 2027"], [], ["Item", "Cost"], ["Hall", 900]]);
  sheet.mergeCells("A1:B1");
  sheet.getRow(1).font = { size: 20 };
  sheet.getRow(3).font = { bold: true };
  await workbook.xlsx.writeFile(file);
  const newSheet = [
    ["Name", "Offer"],
    ["Ada", 12],
  ];
  const Titled = { newSheet: [["Caterers"], [], ...newSheet] };
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ Caterers: { newSheet }, Titled }));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const added = await new ExcelJS.Workbook().xlsx.readFile(file);
  const isBold = (name: string, cells: readonly string[]) =>
    cells.map((cell) => added.getWorksheet(name)?.getCell(cell).font?.bold ?? false);
  expect(isBold("Caterers", ["A1", "B1", "A2"])).toEqual([true, true, false]);
  expect(isBold("Titled", ["A1", "A3", "B3", "A4"])).toEqual([false, true, true, false]);
});
