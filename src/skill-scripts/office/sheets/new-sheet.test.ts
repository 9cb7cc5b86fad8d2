/*
 * Checks how a sheet that `setCells` adds takes over the look of the sheets already in the
 * workbook, and what it gets of its own: sides, number formats, a frozen header, a filter, column
 * widths. Each test makes a workbook in a folder of its own, writes the wanted sheets to `c.json`
 * as rows under their names, and runs the command. The command changes `a.xlsx` in place, so the
 * file is read again with ExcelJS before anything is expected of it. The last test also has the
 * formulas calculated before it reads.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { madeWorkbook } from "../testing/made-workbook.ts";
import { recalculate } from "./recalculate.ts";
import { setCells } from "./set-cells.ts";

test("a new sheet has the header and the rows of the others, also where a title stands above theirs", async () => {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("Budget");
  sheet.addRows([["Gala 2027"], [], ["Item", "Cost"], ["Hall", 900], ["Band", 700], ["Wine", 80]]);
  // B1 stays empty under the merged title, and `headerLook` counts filled cells only. So row 1
  // cannot pass for a header, and row 3 becomes the model.
  sheet.mergeCells("A1:B1");
  sheet.getRow(1).font = { size: 20 };
  sheet.getRow(3).font = { bold: true };
  // In each column rows 5 and 6 look alike and row 4 alone is yellow. `looksBelow` takes the most
  // frequent look, here two against one, so the yellow has to lose.
  for (const row of [4, 5, 6])
    for (const column of [1, 2])
      Object.assign(sheet.getCell(row, column), {
        border: { bottom: { style: "thin" } },
        ...(column === 2 && { numFmt: '0.00 "€"' }),
        ...(row === 4 && { fill: { type: "pattern", pattern: "solid", fgColor: { argb: "FFFFFF00" } } }),
      });
  await workbook.xlsx.writeFile(file);
  // The `null` beside "Dan" matters: `largestTable` cuts rows from the end that hold a single
  // change, and this one holds two. The last row holds one, so it counts as a remark and the table
  // ends at row 5.
  const newSheet = [
    ["Name", "Offer"],
    ["Ada", 12],
    ["Ben", "2026-11-30"],
    ["Cem", "=Budget!B4*2"],
    ["Dan", null],
    ["Prices without drinks"],
  ];
  // A row with one filled cell cannot begin a table in `headerOf`, so the header is found in row
  // 3.
  const Titled = { newSheet: [["All caterers that have sent an offer for the gala"], [], ...newSheet] };
  // Two tables compete here: the upper one has 4 filled cells, the one from row 4 on has 10. The
  // larger wins, so the labels in rows 1 and 2 must not turn bold.
  const Chosen = { newSheet: [["Caterer", "Ada"], ["Day", "Friday"], [], ...newSheet] };
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ Caterers: { newSheet }, Titled, Chosen }));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const added = await new ExcelJS.Workbook().xlsx.readFile(file);
  const isBold = (name: string, cells: readonly string[]) =>
    cells.map((cell) => added.getWorksheet(name)?.getCell(cell).font?.bold ?? false);
  expect(isBold("Caterers", ["A1", "B1", "A2"])).toEqual([true, true, false]);
  expect(isBold("Titled", ["A1", "A3", "B3", "A4"])).toEqual([false, true, true, false]);
  expect(isBold("Chosen", ["A1", "B1", "A4", "B4"])).toEqual([false, false, true, true]);
  // A title runs on over the cells beside it.
  expect(added.getWorksheet("Titled")?.getColumn(1).width ?? 0).toBeLessThan(25);
  // The look of most rows: their lines, but neither their currency nor the colour that marks one of them.
  const cells = ["A2", "B2", "B3", "B4", "B5", "A6"].map((name) =>
    added.getWorksheet("Caterers")?.getCell(name),
  );
  expect(cells.map((cell) => cell?.border?.bottom?.style)).toEqual([...Array(5).fill("thin"), undefined]);
  // These are B2, B3 and B4: a plain number gets no format, a date written as text gets one for
  // dates, and a formula gets that of the cell it reads.
  expect(cells.map((cell) => cell?.numFmt).slice(1, 4)).toEqual([undefined, "yyyy-mm-dd", '0.00 "€"']);
  expect(JSON.stringify(cells.map((cell) => cell?.fill))).not.toContain("FFFF00");
});

test("names on a new sheet begin on the left, also where the others have figures first", async () => {
  const columns = ["Line", "Delay"].map((header) => ({ header, format: "integer" }));
  // The only row has figures in both columns, so there is no look for words to copy. `looksBelow`
  // then answers with that of figures, whose side would be wrong for the weekdays.
  const { cwd } = await madeWorkbook([{ name: "Lines", columns, rows: [[14, 5]] }]);
  const newSheet = [
    ["Weekday", "Delay"],
    ["Monday", 5],
    ["Lines", "=COUNTIF(Lines!B:B,5)"],
    ["All", "=SUM(Lines!B2:B3)"],
    ["Half", "=B4*0.5"],
    ["Year", 2027],
  ];
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ Days: { newSheet } }));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const added = await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"));
  const sides = ["A1", "A2", "B1", "B2"].map((cell) => added.getWorksheet("Days")?.getCell(cell));
  expect(sides.map((cell) => cell?.alignment?.horizontal)).toEqual(["left", "left", "right", "right"]);
  // Sums and counts may be thousands, and have marks as on the other sheets.
  const formats = ["B3", "B4", "B5", "B6"].map((cell) => added.getWorksheet("Days")?.getCell(cell).numFmt);
  // The last two have no marks: B5 is neither a sum nor a count, and a year would read as 2,027.
  expect(formats).toEqual(["#,##0", "#,##0", undefined, undefined]);
});

test("headings and words stand on the side of their figures, also where the others have words there", async () => {
  const columns = [{ header: "Name" }, { header: "Class" }, { header: "Mark", format: "integer" }];
  const { cwd } = await madeWorkbook([{ name: "Marks", columns, rows: [["Ann", "2b", 81]] }]);
  // Columns B and C each have a figure below the header, which is enough for `dressLike` to treat
  // them as columns of figures. "none" has to follow the 4 below it.
  const newSheet = [
    ["Class", "A", "B"],
    ["2a", 9, "none"],
    ["2b", '=COUNTIF(Marks!B:B,"2b")', 4],
  ];
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ Grades: { newSheet } }));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const added = (await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"))).getWorksheet("Grades");
  const sideOf = (cell: string) => {
    const { horizontal, indent = 0 } = added?.getCell(cell).alignment ?? {};
    return `${horizontal} ${indent}`;
  };
  expect(sideOf("A1")).toMatch("left");
  expect(["B1", "C1", "C2"].map(sideOf)).toEqual(Array(3).fill(sideOf("B2")));
  // Without this the comparison above would also hold if none of the cells had a side at all.
  expect(sideOf("B2")).toMatch("right");
});

test("a new sheet takes the look of tables whose header has two lines, as rosters have it", async () => {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("May");
  sheet.addRows([
    ["Driver", "Mon", null],
    [null, "from", "to"],
    ["Ann", 6, 14],
    ["Ben", 7, 15],
  ]);
  for (const row of [1, 2]) for (const column of [1, 2, 3]) sheet.getCell(row, column).font = { bold: true };
  for (const row of [3, 4])
    for (const column of [1, 2, 3]) sheet.getCell(row, column).border = { bottom: { style: "thin" } };
  // A2 is now empty with the look of A1, by which `headerLook` sees that the header goes on to row
  // 2. It then compares row 1 with row 3. Row 2 would not do, as B1 and B2 are both bold.
  for (const range of ["A1:A2", "B1:C1"]) sheet.mergeCells(range);
  await workbook.xlsx.writeFile(file);
  // "Harbour" stands right of a column of figures and has none in its own, the case for
  // `apartFromFigure`.
  const newSheet = [
    ["Driver", "Rest", "Depot"],
    ["Ann", 7.25, "Harbour"],
  ];
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ Rest: { newSheet } }));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const added = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Rest");
  const looks = ["A1", "B1", "A2", "B2"].map((name) => {
    const { font, border } = added?.getCell(name) ?? {};
    return [font?.bold ?? false, border?.bottom?.style];
  });
  const [head, entry] = [
    [true, undefined],
    [false, "thin"],
  ];
  expect(looks).toEqual([head, head, entry, entry]);
  // Else the figure would touch it.
  expect(added?.getCell("C2").alignment).toMatchObject({ horizontal: "left", indent: 1 });
});

test("the header of a new sheet stays in sight and on each page, and a long list has a filter above its total", async () => {
  const columns = ["Depot", "Buses"].map((header) => ({ header }));
  const { cwd } = await madeWorkbook([{ name: "Depots", columns, rows: [["Harbour", 5]] }]);
  const head = ["Date", "Costs"];
  // The days run from 10 to 29, so each is a real date with two digits.
  const rows = Array.from({ length: 20 }, (_, row) => [`2026-05-${row + 10}`, 100 * row]);
  // The apostrophe must be doubled in the defined name for the printed rows. "May" is a row with
  // one cell, and sorting by a filter would part it from its entries. In the third, two rows of
  // two cells below the gap make another table.
  const sheets = {
    "Ann's list": [head, ...rows, ["Total", "=SUM(B2:B21)"]],
    Sections: [head, ["May"], ...rows],
    Two: [head, ...rows, [], ["Depot", "Sum"], ["Harbour", 7]],
  };
  const given = Object.entries(sheets).map(([name, newSheet]) => [name, { newSheet }]);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(Object.fromEntries(given)));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const workbook = await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"));
  const held = Object.keys(sheets).map((name) => {
    const { views, pageSetup, autoFilter } = workbook.getWorksheet(name) ?? {};
    return [views?.[0]?.state, pageSetup?.printTitlesRow, autoFilter ?? undefined];
  });
  // The first list fills rows 1 to 22. Row 22 is the total, so the filter ends at row 21 and
  // sorting leaves the total in place.
  expect(held).toEqual([
    ["frozen", "1:1", "A1:B21"],
    ["frozen", "1:1", undefined],
    // The second table has a header of its own.
    ["normal", undefined, undefined],
  ]);
  // The filter's button would cover a heading at the right end.
  expect(workbook.getWorksheet("Ann's list")?.getCell("B1").alignment.indent).toBe(2);
});

test.skipIf(lacksPrograms("soffice"))(
  "words that formulas give have room on a new sheet (needs LibreOffice)",
  async () => {
    const items = ["Workshop parts and labour", "Tea"].map((item) => [item, 5]);
    const columns = ["Item", "Cost"].map((header) => ({ header }));
    const { cwd } = await madeWorkbook([{ name: "Data", columns, rows: items }]);
    // `=Data!A2` has 8 characters but shows 25, so a width measured on the formula's own text
    // would be too small.
    const newSheet = [["Item", "Cost"], ...[2, 3].map((row) => [`=Data!A${row}`, `=Data!B${row}`])];
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ Sums: { newSheet } }));
    await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
    await runCommand(recalculate, { cwd, args: ["a.xlsx"], env: process.env });
    const sums = (await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"))).getWorksheet("Sums");
    expect(sums?.getColumn(1).width).toBeGreaterThan(25);
    // The long words must widen their own column only.
    expect(sums?.getColumn(2).width).toBeLessThan(15);
  },
);
