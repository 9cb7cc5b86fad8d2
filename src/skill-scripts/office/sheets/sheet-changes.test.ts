/*
 * Runs the setCells command on small workbooks and checks what it leaves in the file and what it
 * prints. A workbook is built with ExcelJS and saved as a.xlsx in a scratch folder, the wanted
 * changes go into c.json beside it, and the command gets both names. Afterwards the file is read
 * afresh, as cells through ExcelJS or as raw XML where the library would hide the detail, and the
 * printed JSON is parsed for its warnings. Many cases go through changedBook, which does all of
 * this in one call and hands back readers for the result. The addresses expected are those after
 * rows or columns have moved, so the row numbers of the sample sheets have to be counted along
 * with each insertion.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { OfficePackage } from "../office-package.ts";
import { madeWorkbook } from "../testing/made-workbook.ts";
import { setCells } from "./set-cells.ts";
import { sheetParts } from "./sheet-text.ts";
import { sumsOneByOne } from "./sums-one-by-one.ts";

/**
 * Shared by reference on purpose: the loop that builds the sheet finds the heading row with ===,
 * so a case that spelled out the same three values in a new array would get no bold headings.
 */
const HEADINGS = ["Name", 2025, 2026];

// Each case writes one cell, 15 unless a value is given, and says whether it should come out bold.
// The years in the headings are numbers, so a figure below them could be taken for one more entry
// of the same kind and inherit their bold; C2 below 2026 must not.
test.each([
  { what: "a plain figure below a year", rows: [HEADINGS, ["Ann", 12, 13]], cell: "C2" },
  { what: "the same below a title", rows: [["Hours"], HEADINGS, ["Ann", 12, 13]], cell: "C3" },
  { what: "a weekday below a day", rows: [HEADINGS, [null, "Mo", "Di"]], cell: "B2", value: "Do" },
  { what: "the first figure of a table", rows: [HEADINGS], cell: "B2" },
  { what: "an empty place of its first row", rows: [["Sum"], HEADINGS, ["Ann"]], cell: "B3" },
  { what: "a plain figure below a bold one", rows: [HEADINGS, ["Ann", "*5", 6], ["Bo", 7, 8]], cell: "B3" },
  // What is new looks like the entries above it.
  { what: "an entry below others", rows: [HEADINGS, ["Ann", "*5"], ["Bo", "*7"]], cell: "B4", isBold: true },
])("$what has the look of no heading", async ({ rows, cell, value = 15, isBold = false }) => {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("T");
  for (const row of rows) {
    // A leading star asks for bold and is cut off here: "*5" gives Number("5"), so 5. For "Ann"
    // the rest "nn" is no number, and the || keeps the whole text. For the same reason "*0" would
    // stay a text, since 0 is falsy.
    const texts = row.map((one) => (typeof one === "string" ? Number(one.slice(1)) || one : one));
    const added = sheet.addRow(texts);
    row.forEach((one, index) => {
      // A null in a row turns into the text "null" in the template, which has no star, so empty
      // places pass through without a special case. ExcelJS counts columns from 1, hence index +
      // 1.
      if (row === HEADINGS || `${one}`.startsWith("*")) added.getCell(index + 1).font = { bold: true };
    });
  }
  await workbook.xlsx.writeFile(file);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ [`T!${cell}`]: value }));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const changed = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("T")?.getCell(cell);
  // A cell without any font or bold flag counts as not bold, so both ways in which a file can say
  // "plain" satisfy the check.
  expect([changed?.value, changed?.font?.bold ?? false]).toEqual([value, isBold]);
});

test("a colour marks the named cells, empty ones too, and none that looked like them", async () => {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("Staff & leave");
  sheet.addRows([
    ["Name", "Days", "Note"],
    ["Ann", 12],
    ["Bo", 7],
    ["Cy", 9, "new"],
  ]);
  // Gives three rows one common look. Cells with equal looks share a style entry in an xlsx file,
  // so changing that entry for A3 would also colour A2 and A4; the list of marked cells below
  // would show it.
  for (const row of [2, 3, 4]) sheet.getRow(row).font = { bold: true };
  await workbook.xlsx.writeFile(file);
  const change = async (cells: object) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
    const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
    const changed = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Staff & leave");
    const marked: string[] = [];
    changed?.eachRow((row) => {
      // C3 is coloured but has no value, and eachCell passes over such cells unless includeEmpty
      // is set. Without it the list would lack C3 even if the fill was written.
      row.eachCell({ includeEmpty: true }, (cell) => {
        // Changes name a colour with six digits in either case, the file holds eight with the
        // opacity in front: "ffff00" has to arrive as "FFFFFF00".
        if (cell.fill?.type === "pattern" && cell.fill.fgColor?.argb === "FFFFFF00")
          marked.push(cell.address);
      });
    });
    return { marked, changed, covered: JSON.parse(stdout).coloursCovered };
  };
  // The range takes in C3, which is empty, while B4 gets a value only. The sheet's name holds
  // spaces and an ampersand, which XML has to escape, so the name in the change must be matched
  // with its unescaped form.
  const { marked, changed, covered } = await change({
    "Staff & leave!A3:C3": { fill: "ffff00" },
    "Staff & leave!B4": 10,
  });
  expect(marked).toEqual(["A3", "B3", "C3"]);
  expect(covered).toBeUndefined();
  expect(["A3", "B3", "B4"].map((cell) => changed?.getCell(cell).value)).toEqual(["Bo", 7, 10]);
  expect(changed?.getCell("A3").font?.bold).toBe(true);
  // Works on the file that the first change left, and without a sheet name, as the book has just
  // one sheet. A fill of null takes the colour from B3 and C3, so A3 alone stays marked, and
  // taking a colour away is not reported as covering one.
  expect(await change({ "B3:C3": { fill: null } })).toMatchObject({ marked: ["A3"], covered: undefined });
  // It may have meant something.
  const again = await change({ "A2:A4": { fill: "FF0000" } });
  // Of A2 to A4 just A3 still had a fill, so it alone is reported, with its former colour in the
  // six digits that a change would use to bring it back.
  expect(again.covered).toEqual({ "Staff & leave!A3": "FFFF00" });
});

test("empty rows below a list are marked and formatted for what will stand there", async () => {
  const columns = [{ header: "Code", format: "text" }, { header: "Day" }];
  const { cwd } = await madeWorkbook([{ name: "S", columns, rows: [["0087", "Mon"]] }]);
  const change = async (cells: object) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
    return JSON.parse((await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] })).stdout);
  };
  // D2 stands in the sheet's last row.
  const marked = { "S!A3:B4": { fill: "FFF9DB" }, "S!D2": { fill: "FFF9DB" }, "S!B3:B4": { format: "text" } };
  // Looks are counted for each change and not for each distinct cell: four in A3:B4, one in D2 and
  // two in B3:B4 make 7, although B3 and B4 occur twice.
  expect(await change(marked)).toMatchObject({ ok: true, looksChanged: 7 });
  // The list starts at A3 and runs to the right, so "009" lands in B3. Its zeros survive because
  // that cell was given the text format in the run before, while it was still empty.
  await change({ "S!A3": [["0088", "009"]] });
  const sheet = (await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"))).getWorksheet("S");
  const cells = ["A3", "B3", "B4", "D2"].map((place) => sheet?.getCell(place));
  expect(cells.map((cell) => cell?.value)).toEqual(["0088", "009", null, null]);
  for (const cell of cells) expect(cell?.fill).toMatchObject({ fgColor: { argb: "FFFFF9DB" } });
  const package1 = await OfficePackage.open(readFileSync(path.join(cwd, "a.xlsx")), "a.xlsx");
  // Cells and rows must follow their order in the sheet's XML. D2 belongs behind the other cells
  // of row 2 and before row 3, as an element with a style and no value.
  expect(await package1.text("xl/worksheets/sheet1.xml")).toMatch(/<c r="D2" s="\d+"\/><\/row><row r="3"/);
  // From row 5 to 1048576 there are 1048572 rows, in two columns 2097144 cells. The command has to
  // refuse this instead of writing an element for each.
  expect(await change({ "S!A5:B1048576": { fill: "FFF9DB" } })).toMatchObject({ error: "TOO_MANY_CELLS" });
});

test("new pupils at the end of a list get its choices and colours, also in the columns that stay empty, and its total gets none", async () => {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("May");
  sheet.addRows([["Name", 1, 2], ["Ann"], ["Bo"]]);
  // B2 to C3 are empty and hold nothing but their choices, which is why the new rows can show
  // whether the choices go down columns for which no value is given.
  for (const cell of ["B2", "C2", "B3", "C3"])
    sheet.getCell(cell).dataValidation = { type: "list", formulae: ['"late,ill"'] };
  const late = {
    type: "containsText",
    operator: "containsText",
    text: "late",
    priority: 1,
    style: {},
  } as const;
  sheet.addConditionalFormatting({ ref: "B2:C3", rules: [late] });
  await workbook.xlsx.writeFile(file);
  // The list ended in row 3, so Cy and Di take rows 4 and 5 and the count takes row 6. The new
  // rows have a value in column A alone.
  const rows = [["Cy"], ["Di"], ["Late", '=COUNTIF(B2:B5,"late")']];
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ "May!A4": rows }));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const xml = await (await OfficePackage.open(readFileSync(file), file)).text("xl/worksheets/sheet1.xml");
  // One range is that of the choices, the other that of the colour rule. Both grow from B2:C3 to
  // B2:C5 and stop above the count in row 6, which would otherwise offer "late" and "ill" for a
  // formula.
  expect([...xml.matchAll(/ sqref="([^"]*)"/g)].map(([, cells]) => cells)).toEqual(["B2:C5", "B2:C5"]);
});

test("a colour that one column gives whole rows goes on into a column written behind the last one", async () => {
  const { parts } = await changedBook(
    {
      S: (sheet) => {
        sheet.addRows([
          ["Bus", "Due"],
          [237, "yes"],
          [242, "no"],
        ]);
        const style = { fill: coloured("FFFF0000") };
        // Both rules cover A2:B3, but the dollar sign in $B2 makes the first ask the same column
        // for each cell of a row, so it colours whole rows. A2>240 has no such anchor and asks
        // each cell about itself.
        for (const [ref, formula] of [
          ["A2:B3", '$B2="yes"'],
          ["A2:B3", "A2>240"],
        ] as const)
          sheet.addConditionalFormatting({
            ref,
            rules: [{ type: "expression", formulae: [formula], style, priority: 1 }],
          });
      },
    },
    { "S!C1": [["Remark"], ["called"], ["fine"]] },
  );
  const xml = await parts.file("xl/worksheets/sheet1.xml")?.async("string");
  // The first range grows to C3 with the remarks in column C, the second stays, since a remark is
  // not a figure to compare with 240.
  expect(xml?.match(/(?<=conditionalFormatting sqref=")[^"]*/g)).toEqual(["A2:C3", "A2:B3"]);
});

test("white letters on a colour can still be read where it is taken away or gets light, and keep to a dark one", async () => {
  const white = { color: { argb: "FFFFFFFF" }, bold: true };
  // Five cells on the same red: white by its code, white by the theme's first colour, white twice
  // more, and blue. They separate letters that need their dark ground from letters that can be
  // read without it.
  const letters = [white, { color: { theme: 0 } }, white, white, { color: { argb: "FF0070C0" } }];
  const { cell } = await changedBook(
    {
      S: (sheet) => {
        // Object.assign writes through the setters of the ExcelJS cell, so value, font and fill
        // arrive as if each had been set by hand.
        for (const [index, font] of letters.entries())
          Object.assign(sheet.getCell(1, index + 1), { value: "Early", font, fill: coloured("FFFF0000") });
      },
    },
    {
      "S!A1:B1": { fill: null },
      "S!C1": { fill: "FFFF00" },
      "S!D1": { fill: "1F4E79" },
      "S!E1": { fill: null },
    },
  );
  const colours = ["A1", "B1", "C1", "D1", "E1"].map((place) => cell(place).font?.color?.argb);
  // A1 and B1 lose their ground and C1 gets yellow, so white must go from all three. D1 gets a
  // dark blue and keeps it. E1 loses its fill too, but its blue letters are readable on paper and
  // stay.
  expect(colours).toEqual([undefined, undefined, undefined, "FFFFFFFF", "FF0070C0"]);
  // The argb of B1 would be undefined in any case, because its colour came from the theme. Only
  // the absence of the whole colour entry proves that it was taken away.
  expect(cell("B1").font?.color).toBeUndefined();
  // Just the colour of the letters is dropped; the rest of the font has to survive.
  expect(cell("A1").font?.bold).toBe(true);
});

test("days off that move within a plan look like those before, by their colour or by a cell that has their look", async () => {
  const dayOff = (argb: string) => ({
    font: { color: { argb: "FFFFFFFF" }, bold: true },
    fill: coloured(argb),
  });
  const plan = (sheet: ExcelJS.Worksheet) => {
    sheet.addRow(["Off", "Early", "Late", "Early"]);
    sheet.addRow(["Off", "Early", "Late", "Early"]);
    Object.assign(sheet.getCell("A1"), dayOff("FF00B050"));
    Object.assign(sheet.getCell("A2"), dayOff("FFC00000"));
  };
  // A2 and B2 trade places in one run: A2 is to look like B2, and B2 like A2. This works only if
  // each look is read as it was before the run; taken one after the other, B2 and C2 would copy an
  // A2 that is already plain.
  const { cell } = await changedBook(
    { S: plan },
    {
      "S!B1": { fill: "00B050" },
      "S!C1": { fill: "C00000" },
      // Black is read well on it, and no other cell has it.
      "S!D1": { fill: "FF8000" },
      "S!A2": { like: "B2" },
      "S!B2:C2": { like: "A2" },
    },
  );
  const looks = ["B1", "C1", "D1", "A2", "B2", "C2"].map((place) => {
    const { font, fill } = cell(place);
    const ground = fill?.type === "pattern" ? fill.fgColor?.argb : undefined;
    return [ground, font?.color?.argb, Boolean(font?.bold)];
  });
  const WHITE = "FFFFFFFF";
  // B1 and C1 were given a colour alone. They take over the white letters of the cell that already
  // has this colour, but not its bold. B2 and C2 were told to look like a day off and get the bold
  // as well.
  expect(looks).toEqual([
    ["FF00B050", WHITE, false],
    ["FFC00000", WHITE, false],
    ["FFFF8000", undefined, false],
    [undefined, undefined, false],
    ["FFC00000", WHITE, true],
    ["FFC00000", WHITE, true],
  ]);
});

/** Writes the sheets, changes them, and answers the result with how to read it. */
async function changedBook(
  sheets: Readonly<Record<string, (sheet: ExcelJS.Worksheet) => void>>,
  cells: object,
  names: Readonly<Record<string, string>> = {},
) {
  // Each call has a folder of its own, so tests may all use the same two file names, and a second
  // call starts again from the unchanged sheets.
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  // The order of the object's keys becomes the order of the sheets, and the first key is the sheet
  // that the returned reader uses when none is named.
  for (const [name, fill] of Object.entries(sheets)) fill(workbook.addWorksheet(name));
  // ExcelJS wants the range first and the name second, the other way round than the pairs here.
  for (const [name, range] of Object.entries(names)) workbook.definedNames.add(range, name);
  await workbook.xlsx.writeFile(file);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
  // A refused change also comes back as JSON on stdout. The file is read in either case, so a
  // caller can check both the error and that nothing was changed.
  const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const changed = await new ExcelJS.Workbook().xlsx.readFile(file);
  return {
    answer: JSON.parse(stdout),
    // The cast hides that the result is undefined when no sheet has the given name. For a sheet
    // that exists, ExcelJS makes an empty cell for a place without one, so callers can read the
    // look of places that were not written.
    cell: (place: string, sheet = Object.keys(sheets)[0]) =>
      changed.getWorksheet(sheet)?.getCell(place) as ExcelJS.Cell,
    parts: await JSZip.loadAsync(readFileSync(file)),
  };
}

test("a form with too few lines gets more like its own, filled in the same run", async () => {
  const line = { top: { style: "thin" }, bottom: { style: "thin" } } as const;
  const { cell } = await changedBook(
    {
      T: (sheet) => {
        sheet.addRow(["No.", "For", "Amount", "Note"]);
        sheet.getRow(1).font = { bold: true };
        // Rows 2 and 3 are the empty lines of the form. They hold borders, a number format and a
        // merged pair but no value, so the command has to recognise them as lines by their look.
        for (const row of [2, 3]) {
          for (const column of [1, 2, 3, 4]) sheet.getRow(row).getCell(column).border = line;
          sheet.getRow(row).getCell(3).numFmt = "0.00";
          sheet.mergeCells(`D${row}:E${row}`);
        }
        // Lands in row 4, since the two empty lines count as rows once their cells exist. The
        // insertion at A4 therefore goes directly above the total.
        sheet.addRow(["Total", null, { formula: "SUM(C2:C3)" }]);
      },
    },
    {
      "T!A2": [
        [1, "Taxi", 5],
        [2, "Train", 6],
      ],
      "T!A4": {
        insert: [
          [3, "Hotel", 7],
          [4, "Tram", 8],
        ],
      },
    },
  );
  // Rows 2 and 3 were filled in place, 4 and 5 were put in. All four must be alike, down to the
  // merged pair in D and E, where the master of E4 is D4 and not a cell of the row it was copied
  // from.
  for (const row of [2, 3, 4, 5]) {
    for (const column of ["A", "B", "C", "D"]) expect(cell(`${column}${row}`).border).toEqual(line);
    expect(cell(`C${row}`).numFmt).toBe("0.00");
    expect(cell(`A${row}`).font?.bold ?? false).toBe(false);
    expect(cell(`E${row}`).master.address).toBe(`D${row}`);
  }
  // Two rows above it push the total from row 4 to 6, and its range has to grow from C2:C3 to
  // C2:C5, although the insertion came behind the range's last row.
  expect(cell("C6").formula).toBe("SUM(C2:C5)");
});

test.each<{ prepared: string; prepare: (cell: ExcelJS.Cell) => void; lines?: ExcelJS.BorderStyle }>([
  {
    prepared: "choices",
    // The parentheses make the assignment an expression; its result is thrown away.
    prepare: (cell) => (cell.dataValidation = { type: "list", formulae: ['"open,paid"'] }),
  },
  { prepared: "lines", prepare: (cell) => (cell.border = { bottom: { style: "double" } }), lines: "double" },
])("a new row where $prepared were prepared looks like the entries above it", async (one) => {
  const columns = [{ header: "Name" }, { header: "State" }, { header: "Sum" }];
  const rows = [
    ["Ann", "open", 5],
    ["Bo", "paid", 7],
  ];
  const { cwd, workbook } = await madeWorkbook([
    { name: "List", columns, rows },
    { name: "New", columns, rows: [] },
  ]);
  const file = path.join(cwd, "a.xlsx");
  // Prepares column B wherever it has no value yet: rows 4 to 8 in List, which has two entries,
  // and rows 2 to 8 in New, which has none. The book is then saved again over the file that
  // madeWorkbook wrote.
  for (const sheet of workbook.worksheets)
    for (let row = 2; row < 9; row += 1) if (!sheet.getCell(row, 2).value) one.prepare(sheet.getCell(row, 2));
  await workbook.xlsx.writeFile(file);
  // "Di" has no state and no sum. Her row is checked in column B all the same, as an entry must
  // look right before it is complete.
  const entries = [["Cy", "open", 9], ["Di"]];
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ "List!A4": entries, "New!A2": entries }));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const changed = await new ExcelJS.Workbook().xlsx.readFile(file);
  const [list, first] = changed.worksheets;
  // Row 3 is the last entry that was there before. Height, alignment and font of rows 4 and 5 have
  // to match it, even though cells of these rows already had something prepared.
  for (const row of [4, 5]) {
    expect(list?.getRow(row).height).toBe(list?.getRow(3).height);
    const [own, above] = [row, 3].map((number) => list?.getCell(number, 2));
    expect([own?.alignment, own?.font]).toEqual([above?.alignment, above?.font]);
    // Prepared lines win over those of the entry above, here the double ones. Where only choices
    // were prepared, the line below the entry above applies.
    expect(own?.border?.bottom?.style).toBe(one.lines ?? above?.border?.bottom?.style);
  }
  // A heading is no entry.
  expect(first?.getRow(2).height).not.toBe(first?.getRow(1).height);
  expect(first?.getCell("B2").font?.bold ?? false).toBe(false);
});

test.each([
  { what: "below a table", place: "A6", given: [["Eva", "Kiel"], ["Finn"]], rows: [6, 7] },
  { what: "between its rows", place: "A4", given: { insert: [["Eva", "Kiel"]] }, rows: [4] },
])("a new row $what has its lines in each column, whichever cells are wrapped or marked", async (one) => {
  const line = { bottom: { style: "thin" } } as const;
  const { cell } = await changedBook(
    {
      T: (sheet) => {
        sheet.addRow(["Name", "Town", "Remark"]).font = { bold: true };
        for (const name of ["Ann", "Bo", "Cy", "Di"]) sheet.addRow([name, "Ulm", "fine"]);
        for (const row of [2, 3, 4, 5])
          for (const column of [1, 2, 3]) sheet.getRow(row).getCell(column).border = line;
        // Wrapping in A3 and A5 and bold in C5 give neighbouring cells of one column different
        // styles, though their lines are equal. A new row must not lose its lines because the rows
        // around it disagree about something else.
        for (const place of ["A3", "A5"]) sheet.getCell(place).alignment = { wrapText: true };
        sheet.getCell("C5").font = { bold: true };
      },
    },
    { [`T!${one.place}`]: one.given },
  );
  // Finn comes without a town and nobody gets a remark, so B7 and column C check that empty places
  // are given their lines too.
  for (const row of one.rows)
    for (const column of ["A", "B", "C"]) expect(cell(`${column}${row}`).border).toEqual(line);
  // C5 is bold for Di alone. C6 stands directly below it and C4 is put in one row above its place,
  // and neither may take it over.
  expect(cell(`C${one.rows[0]}`).font?.bold ?? false).toBe(false);
});

test("a day marked as leave marks nobody else's, whatever is written below it", async () => {
  const { cell } = await changedBook(
    {
      Rota: (sheet) => {
        sheet.addRows([
          ["Carer", "Mon", "Tue", "Wed", "Pay"],
          ["Ann", "E", null, null, 12.5],
          ["Ben", "L"],
        ]);
        // The leave covers Ann's whole row, including the pay cell, whose number format should be
        // passed on while its colour should not.
        for (const place of ["B2", "C2", "D2", "E2"])
          sheet.getCell(place).fill = { type: "pattern", pattern: "solid", fgColor: { argb: "FFFFFF00" } };
        sheet.getCell("E2").numFmt = "0.00 €";
      },
    },
    { "Rota!B3": null, "Rota!C3": "L", "Rota!D3": "=C3", "Rota!E3": 14 },
  );
  // Searches the fill as text, so the colour is found wherever ExcelJS puts it inside the object.
  const isMarked = (place: string) => JSON.stringify(cell(place).fill ?? {}).includes("FFFFFF00");
  expect(["B2", "C2", "D2", "E2"].every(isMarked)).toBe(true);
  expect(["B3", "C3", "D3", "E3"].filter(isMarked)).toEqual([]);
  expect([cell("C3").value, cell("E3").numFmt]).toEqual(["L", "0.00 €"]);
});

const [PLAIN, GREY, YELLOW] = ["", "FFDDDDDD", "FFFFFF00"];
/**
 * Has to stand above WHITE_ON_BLUE, which calls it while the module loads. Earlier tests use it
 * too, but inside callbacks that run after loading. The const assertion keeps the literal types
 * that ExcelJS demands of a fill.
 */
const coloured = (argb: string) => ({ type: "pattern", pattern: "solid", fgColor: { argb } }) as const;

// The table lists the fill of each row below the heading, row is where the new entry goes, and
// gets is the fill that each new row should have. One yellow row is somebody's mark, while grey in
// all rows or in every second one belongs to the table. In the striped case four rows end on grey,
// so three new ones go on plain, grey, plain.
test.each([
  { what: "on leave above it", table: [PLAIN, PLAIN, YELLOW], row: 5, gets: [PLAIN] },
  { what: "on leave, of two", table: [PLAIN, YELLOW], row: 4, gets: [PLAIN] },
  {
    what: "on leave above and below it",
    table: [PLAIN, YELLOW, YELLOW, PLAIN, PLAIN],
    row: 4,
    gets: [PLAIN],
  },
  { what: "on leave first of all", table: [YELLOW, PLAIN, PLAIN], row: 2, gets: [PLAIN] },
  { what: "in a table on grey", table: [GREY, GREY, YELLOW], row: 5, gets: [GREY] },
  { what: "in a striped table", table: [PLAIN, GREY, PLAIN, GREY], row: 6, gets: [PLAIN, GREY, PLAIN] },
])("a new row has its table's colours and nobody else's: $what", async ({ table, row, gets }) => {
  const fill = (sheet: ExcelJS.Worksheet) => {
    sheet.addRow(["Carer", "Hours", "Pay"]).font = { bold: true };
    for (const [index, argb] of table.entries()) {
      // The first entry stands in row 2, so index + 2 is its own row, and the pay of entry 0 is
      // B2*14.
      const added = sheet.addRow([`Carer ${index}`, 8, { formula: `B${index + 2}*14` }]);
      added.getCell(3).numFmt = "0.00 €";
      for (const column of argb ? [1, 2, 3] : []) added.getCell(column).fill = coloured(argb);
    }
  };
  const given = gets.map(() => ["Eva", 7, null]);
  // The heading takes row 1, so a table of three ends in row 4 and row 5 is below it: the values
  // are typed there. With five rows the table ends in row 6, and row 4 asks for an insertion.
  const isBelow = row > table.length + 1;
  const { cell } = await changedBook({ T: fill }, { [`T!A${row}`]: isBelow ? given : { insert: given } });
  for (const [index, argb] of gets.entries())
    for (const column of ["A", "B", "C"])
      expect(cell(`${column}${row + index}`).fill, column).toEqual(
        argb ? coloured(argb) : expect.not.objectContaining({ fgColor: expect.anything() }),
      );
  // The pay was given as null, yet the formula of the other rows has to be filled in for the new
  // row: in row 5 it is B5*14.
  expect(cell(`C${row}`)).toMatchObject({ numFmt: "0.00 €", value: { formula: `B${row}*14` } });
});

const [BOLD, WHITE_ON_BLUE] = [
  { font: { bold: true } },
  { font: { color: { argb: "FFFFFFFF" } }, fill: coloured("FF1F4E79") },
];

// A colour that a single line or the headings have is no proof of what the table's lines look
// like. The cases go from one marked line down to no line at all, where nothing but a heading is
// left to copy from.
test.each([
  { what: "the user's only line", headings: [BOLD], lines: [YELLOW] },
  { what: "the user's line and a plain one", headings: [BOLD], lines: [YELLOW, PLAIN] },
  { what: "a coloured heading and the user's line", headings: [WHITE_ON_BLUE], lines: [YELLOW] },
  {
    what: "two coloured headings and a plain line",
    headings: [WHITE_ON_BLUE, WHITE_ON_BLUE],
    lines: [PLAIN],
  },
  { what: "a coloured heading alone", headings: [WHITE_ON_BLUE], lines: [] },
])("a new line has no colour that one line or a heading has: $what", async ({ headings, lines }) => {
  const fill = (sheet: ExcelJS.Worksheet) => {
    for (const look of headings)
      sheet.addRow(["Text", "Amount", "Twice"]).eachCell((one) => Object.assign(one, look));
    // rowCount is read before the row is added, so the formula points at its own row: below one
    // heading it is B2*2.
    for (const argb of lines)
      sheet.addRow(["Rent", 5, { formula: `B${sheet.rowCount + 1}*2` }]).eachCell((one) => {
        one.font = { name: "SimSun", size: 12, ...(argb && { color: { argb: "FFFF0000" } }) };
        if (argb) one.fill = coloured(argb);
      });
  };
  // The first free row below all of them: one heading and two lines give row 4.
  const row = headings.length + lines.length + 1;
  const { cell } = await changedBook(
    { T: fill },
    {
      [`T!A${row}`]: [
        ["Tea", 9, `=B${row}*2`],
        ["Ink", 7, `=B${row + 1}*2`],
      ],
    },
  );
  // The inner parentheses matter. "A" + 4 is "A4", and "A" + (4 + 1) is "A5", while without them
  // the text would become "A41".
  for (const place of ["A", "B", "C"].flatMap((column) => [column + row, column + (row + 1)])) {
    expect(cell(place).fill, place).not.toHaveProperty("fgColor");
    expect(cell(place).font?.color?.argb, place).toBeUndefined();
    // Its typeface is that of the others.
    if (lines.length) expect(cell(place).font, place).toMatchObject({ name: "SimSun", size: 12 });
  }
});

// The first case types three cells beside the table, the second puts a column in and gives just a
// heading and a figure. In the second the sum in D3 is not given at all and has to be filled in
// from its neighbours.
test.each([
  { what: "typed beside it", cells: { "S!D1": "April", "S!D2": 7, "S!D3": "=SUM(D2:D2)" } },
  { what: "put in behind it", cells: { "S!D1": { insertColumn: ["April", 7] } } },
])("a month $what is not marked like the one before", async ({ cells }) => {
  const months = (sheet: ExcelJS.Worksheet) => {
    const sums = ["B", "C"].map((column) => ({ formula: `SUM(${column}2:${column}2)` }));
    sheet.addRows([
      ["", "February", "March"],
      ["Rent", 5, 9],
      ["Sum", ...sums],
    ]);
    sheet.getRow(3).eachCell((one) => {
      one.font = { bold: true };
      one.numFmt = "#,##0.00";
    });
    // March alone has a red sum and a yellow rent. These marks stand directly beside the new
    // column and are the nearest look to copy, while February shows the sums without them.
    sheet.getCell("C3").font = { bold: true, color: { argb: "FFFF0000" } };
    sheet.getCell("C2").fill = coloured(YELLOW);
  };
  const { cell } = await changedBook({ S: months }, cells);
  expect(cell("D3")).toMatchObject({
    numFmt: "#,##0.00",
    font: { bold: true },
    value: { formula: "SUM(D2:D2)" },
  });
  // Bold and number format are common to both sums and go on; the red belongs to C3 alone.
  expect(cell("D3").font.color).toBeUndefined();
  expect(cell("D2").fill).not.toEqual(coloured(YELLOW));
});

test("an amount with the currency that its column shows is a number", async () => {
  const fees = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([["Fee"], [20], [35.5]]);
    // The currency sits in the number format, and the two cells differ in their decimals. "CHF 25"
    // names the same unit and becomes 25; "EUR 25" names another and stays a text, since as a bare
    // 25 it would be shown as francs.
    sheet.getCell("A2").numFmt = '"CHF "0';
    sheet.getCell("A3").numFmt = '"CHF "0.00';
  };
  const { answer, cell } = await changedBook({ S: fees }, { "S!A4": [["CHF 25"], ["EUR 25"]] });
  expect([cell("A4").value, cell("A5").value]).toEqual([25, "EUR 25"]);
  // However many decimals each has, it is the same unit.
  expect(answer).not.toHaveProperty("unitsToCheck");
});

test("a text below numbers becomes one of them only where it then reads the same, and is named otherwise", async () => {
  const book = (sheet: ExcelJS.Worksheet) => {
    const day = new Date("2026-12-07");
    sheet.addRows([
      ["日期", "Price", "No.", "Score", "Day"],
      [12.28, 9.5, 7, 3, day],
      [12.29, 8, 8, 2, day],
    ]);
    // Shown this way the days read 12.7, so "12.8" below them looks like a decimal number. As the
    // number 12.8 it would stand for a day in January 1900, hence it must stay a text.
    for (const place of ["E2", "E3"]) sheet.getCell(place).numFmt = "m.d";
  };
  const rows = [
    ["12.30", "1,250.50", "440301199001", "1-2", "12.8"],
    ["12.31", "12.50", "0015", "3/4", "12.10"],
  ];
  const { answer, cell } = await changedBook({ S: book }, { "S!A4": rows });
  const written = [4, 5].map((row) => ["A", "B", "C", "D", "E"].map((column) => cell(column + row).value));
  // "12.30" as a number would read 12.3 and, among days written with a dot, mean another one;
  // "12.31" loses nothing. The zeros of "0015" would be lost as well, and "1-2" and "3/4" are no
  // figures.
  expect(written).toEqual([
    ["12.30", 1250.5, "440301199001", "1-2", "12.8"],
    [12.31, "12.50", "0015", "3/4", "12.10"],
  ]);
  // Named row by row. The list has the texts that look like plain figures of their column; "0015",
  // the scores and the days are not among them.
  expect(answer.figuresAsText).toEqual(["S!A4", "S!C4", "S!B5"]);
});

test("copied months stand in their order, each with its own area to print", async () => {
  const area = { December: "A1:B2", Year: "A1:C9" };
  const book = Object.fromEntries(
    Object.entries(area).map(([name, printArea]) => [
      name,
      (sheet: ExcelJS.Worksheet) => Object.assign(sheet.pageSetup, { printArea }),
    ]),
  );
  // February is a copy of January, which is itself made in this run, so the copies have to be
  // worked off in an order where the source exists. March comes from December but must stand
  // behind February.
  const copies = { January: "December", February: "January", March: "December" };
  const { parts } = await changedBook(
    book,
    Object.fromEntries(Object.entries(copies).map(([name, copyOf]) => [name, { copyOf }])),
  );
  const xml = (await parts.file("xl/workbook.xml")?.async("text")) ?? "";
  const sheets = Array.from(xml.matchAll(/<sheet [^>]*name="(\w+)"/g), ([, name]) => name);
  expect(sheets).toEqual(["December", "January", "February", "March", "Year"]);
  // localSheetId is the position of a sheet in the workbook, counted from 0. A copy that kept the
  // number or the sheet name of its source would print the area of another month.
  const areas = Array.from(xml.matchAll(/localSheetId="(\d)">'?(\w+)/g), ([, index, name]) => [
    sheets[Number(index)],
    name,
  ]);
  // The areas may be stored in any order, so both sides are sorted. Each pair has to name the same
  // sheet twice: the one it belongs to and the one it points to.
  expect(areas.toSorted()).toEqual(sheets.toSorted().map((name) => [name, name]));
});

test("a new article among others with different units has that of the one above it, and is named", async () => {
  const fill = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([["Packung"], [10], [400]]);
    sheet.getCell("A2").numFmt = '0 "Stück"';
    sheet.getCell("A3").numFmt = '0 "Gramm"';
  };
  const { answer, cell } = await changedBook({ P: fill }, { "P!A4": 50 });
  // The column mixes pieces and grams, so the format of the cell above is no more than a guess.
  // The cell gets it and is also listed, so that somebody can look at it.
  expect([cell("A4").numFmt, answer.unitsToCheck]).toEqual(['0 "Gramm"', ["P!A4"]]);
});

/** Two sections with their subtotals in E5 and E9, and the total in E10. */
function bill(sheet: ExcelJS.Worksheet): void {
  // The heading is row 1. Section A takes rows 2 to 5 and B rows 6 to 9, each with a heading, two
  // items and a subtotal. The expectations of several tests count on these numbers.
  sheet.addRow(["Item", "Work", "Qty", "Rate", "Sum", "Supplier"]).font = { bold: true };
  const colour = (row: ExcelJS.Row, argb: string) => {
    for (const column of [1, 2, 3, 4, 5, 6])
      row.getCell(column).fill = { type: "pattern", pattern: "solid", fgColor: { argb } };
  };
  for (const section of ["A", "B"]) {
    const heading = sheet.addRow([section, "EARTHWORKS", null, null, null]);
    colour(heading, "FFDDEEFF");
    sheet.mergeCells(heading.number, 2, heading.number, 5);
    for (const rate of [7, 8]) {
      // The row that is about to be added, so that each amount multiplies quantity and rate of its
      // own row, first C3*D3.
      const row = sheet.rowCount + 1;
      sheet
        .addRow([`${section}.1`, "Digging", 2, rate, { formula: `C${row}*D${row}` }, "Noor"])
        .getCell(5).numFmt = "#,##0.000";
    }
    const last = sheet.rowCount;
    const sum = { formula: `SUM(E${last - 1}:E${last})` };
    sheet.addRow([null, "Subtotal", null, null, sum]).getCell(5).font = { bold: true };
  }
  // The order fixes the references: TOTAL lands in row 10, VAT in 11 and GRAND TOTAL in 12, and
  // the last two point at rows 10 and 11.
  for (const [name, formula] of [
    ["TOTAL", "E5+E9"],
    ["VAT", "E10*0.05"],
    ["GRAND TOTAL", "E10+E11"],
  ])
    colour(sheet.addRow([null, name, null, null, { formula }]), "FFFFE699");
}

test("a new section of a bill looks like the others, also where it has no supplier yet", async () => {
  // Rows as a user would give them: the heading has two cells, a rate comes as text, and one
  // amount is missing. Its own formulas name rows as they are after the insertion, so E11:E12 are
  // the items of this section.
  const section = [
    ["C", "FENCES"],
    ["C.1", "Gate", 1, "96.25", null],
    ["C.2", "Lump sum", null, null, 50],
    [null, "Subtotal", null, null, "=SUM(E11:E12)"],
  ];
  const { cell } = await changedBook({ S: bill }, { "S!A10": { insert: section } });
  expect(cell("A10").fill).toMatchObject({ fgColor: { argb: "FFDDEEFF" } });
  expect(cell("E10").master.address).toBe("B10");
  expect(cell("D11").value).toBe(96.25);
  // C.1 came without an amount and gets the product of its row. C.2 has a lump sum of 50, which
  // must not be replaced by such a formula, but takes the same number format.
  expect(cell("E11")).toMatchObject({ numFmt: "#,##0.000", value: { formula: "C11*D11" } });
  expect(cell("E12")).toMatchObject({ numFmt: "#,##0.000", value: 50 });
  expect(cell("E13").font?.bold).toBe(true);
  // An entry of words only is none, though it has them where the list's header has.
  const staff = (sheet: ExcelJS.Worksheet) => {
    // The header consists of words only and is bold. "Cy" with "ill" also consists of words only,
    // so a search for a row of the same kind could find the header and make the entry bold.
    sheet.addRow(["Name", "Days"]).font = { bold: true };
    sheet.addRows([
      ["Ann", 5],
      ["Bo", 6],
    ]);
  };
  const { cell: entry } = await changedBook(
    { S: staff },
    {
      "S!A4": [
        ["Cy", "ill"],
        ["Di", 7],
      ],
    },
  );
  expect(entry("A4").font?.bold ?? false).toBe(false);
});

test.each([
  {
    what: "at the end",
    place: "S!A10",
    lacking: { "S!E13": "=E5+E9", "Cover!B3": "=SUM(B1:B2)", "Cover!C1": "=S!E5+S!E9" },
  },
  {
    what: "between others",
    place: "S!A6",
    lacking: { "S!E13": "=E5+E12", "Cover!B3": "=SUM(B1:B2)", "Cover!C1": "=S!E5+S!E12" },
  },
  // Each month of a meter starts where the one above ended.
  { what: "and not of a new reading", place: "M!A5", rows: [["=B4", 90, "=B5-A5"]], lacking: undefined },
])("each total that lacks the subtotal of a new section $what is named, on any sheet", async (given) => {
  // Takes the row out of a place such as "S!A10", which gives 10. It works because the names of
  // the sheets in question have one letter.
  const first = Number(given.place.slice(3));
  // The subtotal refers to one cell and has no SUM, so it has to be recognised by its place and
  // its label and not by the function.
  const section = [
    ["C", "FENCES"],
    ["C.1", "Gate", 1, 96, null],
    [null, "Subtotal", null, null, `=E${first + 1}`],
  ];
  const cover = (sheet: ExcelJS.Worksheet) => {
    // C1 adds both subtotals one by one, as the bill's own total does, so both lack the new one.
    // B1 and B2 take one section each and are summed in B3, which lacks a line. C3 points at the
    // grand total, and the answer must not list it.
    sheet.addRow(["A", { formula: "S!E5" }, { formula: "S!E5+S!E9" }]);
    sheet.addRow(["B", { formula: "S!$E$9" }]);
    // What builds on a total has all that it needs from there.
    sheet.addRow(["Sum", { formula: "SUM(B1:B2)" }, { formula: "S!E12" }, { formula: "B1/B3" }]);
  };
  // Row 1 starts at 0, and from row 2 on each start is the end of the row above: row 3 has =B2, 60
  // and =B3-A3. A new reading therefore points at an earlier row just as a subtotal might, without
  // being one.
  const meter = (sheet: ExcelJS.Worksheet) => {
    for (const row of [1, 2, 3, 4])
      sheet.addRow([row > 1 ? { formula: `B${row - 1}` } : 0, row * 20, { formula: `B${row}-A${row}` }]);
    sheet.getCell("E1").value = { formula: "SUM(C1:C3)" };
  };
  const { answer } = await changedBook(
    { Cover: cover, S: bill, M: meter },
    { [given.place]: { insert: given.rows ?? section } },
  );
  expect(answer.totalsWithoutNewSubtotal).toEqual(given.lacking);
});

test("a section with its subtotal beside its heading stays out of the one above it", async () => {
  const sections = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([
      ["A", { formula: "SUM(B2:B3)" }],
      ["Gate", 5],
      ["Wall", 6],
      ["B", { formula: "SUM(B5:B6)" }],
      ["Door", 7],
      ["Roof", 8],
      ["TOTAL", { formula: "B1+B4" }],
    ]);
  };
  // B5:B6 are Lamp and Sink in the finished sheet. Before the insertion the same addresses held
  // Door and Roof, so these references must not be shifted along with the old ones.
  const section = [
    ["C", "=SUM(B5:B6)"],
    ["Lamp", 3],
    ["Sink", 4],
  ];
  const { answer, cell } = await changedBook({ S: sections }, { "S!A4": { insert: section } });
  // Three rows directly below its last item could look like more items of section A. The heading
  // with its own sum shows that they are not, so B1 stays as it is.
  expect(cell("B1").formula).toBe("SUM(B2:B3)");
  // Three new rows move B's subtotal from B4 to B7 and the total from row 7 to 10. It still adds A
  // and B alone and lacks B4.
  expect(answer.totalsWithoutNewSubtotal).toEqual({ "S!B10": "=B1+B7" });
  // Whoever lets the one above grow counts the new section twice.
  expect(answer.formulasEndingAbove).toBeUndefined();
});

test("the start month that all months count from is no end of a list, and a balance that is kept by $ alone is one", async () => {
  const sheets = {
    Rates: (sheet: ExcelJS.Worksheet) => void sheet.addRows([["Dollar", 1.08], [], ["Start", 46082]]),
    Months: (sheet: ExcelJS.Worksheet) => {
      // Three formulas point at the same cell, B3, and differ in the number of months alone. That
      // is the mark of a fixed starting point, although B3 is also the last row of its sheet.
      for (const month of [0, 1, 2]) sheet.addRow([{ formula: `EDATE(Rates!$B$3,${month})` }]);
      sheet.getCell("C5").value = { formula: "Rates!$B$3*2" };
    },
  };
  const { answer } = await changedBook(sheets, { "Rates!A4": [["Reduction", 0.05]] });
  // C5 is the only formula of its kind on B3. With a new row below, it may have to look further
  // down, so it is named, while the three month cells are not.
  expect(answer.formulasEndingAbove).toEqual({ "Months!C5": "=Rates!$B$3*2" });
});

test("a column that repeats a list lacks no new row, also where its sheet is called like a cell", async () => {
  // Used for both sheets: whole in Pay, where the third column doubles the hours on Wk1, and cut
  // to two columns for Wk1 itself. "Wk1" reads like the address of a cell in column WK, which a
  // search for references could mistake it for.
  const rows = [2, 3, 4].map((row) => [`P${row}`, 8, { formula: `Wk1!B${row}*2` }]);
  const sheets = {
    Wk1: (sheet: ExcelJS.Worksheet) =>
      void sheet.addRows([["Who", "Hours"], ...rows.map((row) => row.slice(0, 2))]),
    Pay: (sheet: ExcelJS.Worksheet) => void sheet.addRows([["Who", "Days", "Pay"], ...rows]),
  };
  const added = { "Wk1!A5": [["P5", 7]], "Pay!A5": [["P5", 7]] };
  const { answer } = await changedBook(sheets, added);
  // Pay!C4 points at the last old row of Wk1, but the formula filled into C5 covers the new one,
  // so nothing is left to warn about.
  expect(answer.formulasFilledDown).toEqual(["Pay!C5"]);
  expect(answer.formulasEndingAbove).toBeUndefined();
});

test("sums elsewhere are named that end above rows of the user's own, but not those of a quarter that is over", async () => {
  const totals = { formula: "SUM(B2:B7)" };
  const sheets = {
    Dec: (sheet: ExcelJS.Worksheet) => {
      sheet.addRows([
        ["Day", "Spent"],
        [1, 5],
        [2, 5],
        [3, 5],
        [4, 5],
        [5, 7],
        [6, 8],
        ["All", totals],
      ]);
    },
    Sums: (sheet: ExcelJS.Worksheet) => {
      // The days stand in rows 2 to 7. A1 and C1 end in row 5, B1 ends in row 3, where C1 goes on
      // with row 4, and D1 reaches the old last day.
      const ranges = ["B2:B5", "B$2:B$3", "B4:B5", "B2:B7"];
      sheet.addRow(ranges.map((range) => ({ formula: `SUM(Dec!${range})` })));
    },
  };
  const named = async (cells: object) =>
    (await changedBook(sheets, cells, { Spent: "Dec!$B$2:$B$5" })).answer.formulasEndingAbove;
  // B1 is missing from the answer because the range beside it continues where it ends. The defined
  // name Spent ends in row 5 as well and is listed under its name, as it has no cell.
  expect(await named({ "Dec!A8": { insert: [[7, 9]] } })).toEqual({
    "Sums!A1": "=SUM(Dec!B2:B5)",
    "Sums!C1": "=SUM(Dec!B4:B5)",
    Spent: "=Dec!$B$2:$B$5",
  });
  // What stands below the total belongs to no sum.
  expect(await named({ "Dec!A9": [["Paid", 20]] })).toBeUndefined();
});

test("a list of rows fills the cells that it names, null empties them all, and a list that does not fit is refused", async () => {
  const sheets = {
    S: (sheet: ExcelJS.Worksheet) =>
      void sheet.addRows([
        ["A", "B"],
        [1, 2],
        [3, 4],
      ]),
  };
  const { cell } = await changedBook(sheets, { "S!A2:B2": [[5, 6]] });
  expect(["A2", "B2", "A3"].map((place) => cell(place).value)).toEqual([5, 6, 3]);
  const emptied = await changedBook(sheets, { "S!B2:B3": null });
  expect(["A2", "B2", "A3", "B3"].map((place) => emptied.cell(place).value)).toEqual([1, null, 3, null]);
  const { answer, cell: kept } = await changedBook(sheets, {
    "S!A2:B2": [
      [5, 6],
      [7, 8],
    ],
  });
  // Two rows were given for the single row A2:B2. The whole change is refused, and A2 still holds
  // 1: the row that would have fitted was not written either.
  expect([answer.error, kept("A2").value]).toEqual(["NO_SUCH_CELL", 1]);
});

test("a total is named that lacks a new section without a code or subtotal", async () => {
  const sections = (sheet: ExcelJS.Worksheet) => {
    for (const name of ["WALLS", "ROOF"]) {
      // The coming name takes rowCount + 1, so the first item is at + 2. For WALLS that is row 2
      // and the sum is C2:C3 in row 4; for ROOF it is row 6 with its sum in row 8.
      const first = sheet.rowCount + 2;
      sheet.addRows([[name], ["Slate", "Ann", 5], ["Tile", "Ann", 6]]);
      sheet.addRow(["Subtotal", null, { formula: `SUM(C${first}:C${first + 1})` }]);
    }
    sheet.addRow(["All", null, { formula: "C4+C8" }]);
  };
  const insert = [["FENCES"], ["Gate", "Ann", 9], ["Door", "Bo", 9]];
  const { answer } = await changedBook({ S: sections }, { "S!A9": { insert } });
  // Three rows at A9 move the total to row 12. The new section has a name and items but neither a
  // code nor a sum, so it has to be recognised by its resemblance to the two above it.
  expect(answer.totalsWithoutNewSubtotal).toEqual({ "S!C12": "=C4+C8" });
});

/** With a subtotal below each heading, and its items in a group. */
function groupedBill(sheet: ExcelJS.Worksheet): void {
  sheet.addRows([
    ["A", "WALLS"],
    [null, "Total", null, null, { formula: "SUM(E3:E4)" }],
    ["A.1", "Brick", 2, 7, { formula: "C3*D3" }],
    ["A.2", "Stone", 3, 7, { formula: "C4*D4" }],
    ["B", "ROOF"],
    [null, "Total", null, null, { formula: "SUM(E7:E7)" }],
    ["B.1", "Slate", 3, 8, { formula: "C7*D7" }],
    ["Sum", null, null, null, { formula: "E2+E6" }],
  ]);
  // Rows 3, 4 and 7 are the items. Headings, subtotals and the sum keep level 0, so a folded sheet
  // still shows them.
  for (const row of [3, 4, 7]) sheet.getRow(row).outlineLevel = 1;
}

// The old sum is in row 8. Heading, subtotal and two items move it to row 12, and without the
// subtotal it is row 11.
test.each([
  { what: "with its subtotal", subtotal: [[null, "Total", null, null, "=SUM(E7:E8)"]], total: "S!E12" },
  { what: "without one", subtotal: [], total: "S!E11" },
])("a new section $what is named as lacking in the total only, and folds up", async ({ subtotal, total }) => {
  const items = [
    ["C.1", "Lamp", 1, 9],
    ["C.2", "Sink", 1, 8],
  ];
  const insert = [["C", "FITTINGS"], ...subtotal, ...items];
  const { answer, cell } = await changedBook({ S: groupedBill }, { "S!A5": { insert } });
  expect(answer.totalsWithoutNewSubtotal).toEqual({ [total]: expect.any(String) });
  expect(answer.formulasEndingAbove).toBeUndefined();
  // ExcelJS keeps the row of a cell in the internal field _row, which its types do not show, hence
  // the double cast. It is the way from the cell reader to the outline level of a row.
  const levels = insert.map((_, index) => (cell(`A${5 + index}`) as never as { _row: ExcelJS.Row })._row);
  // An outline level may be missing when it is 0. Heading and subtotal stay at 0 and the two items
  // get 1, like those of the sections around them.
  expect(levels.map(({ outlineLevel = 0 }) => outlineLevel)).toEqual([0, ...subtotal.map(() => 0), 1, 1]);
});

test.each([
  { what: "an open price", first: ["A.3", "Paint, price open"] },
  { what: "a remark", first: [null, "Extras by the mason"] },
])("the sum of a section takes in what follows $what", async ({ first }) => {
  const door = ["A.4", "Door", 1, "=1080/1.2"];
  // The first row has no amount and could be read as the start of something else. The sum above
  // must reach past it to the door in row 6, or its 900 would be missing.
  const inserted = await changedBook({ S: groupedBill }, { "S!A5": { insert: [first, door] } });
  expect(inserted.cell("E2").formula).toBe("SUM(E3:E6)");
  // Where its rows were typed below it, it is named.
  const withoutTotal = (sheet: ExcelJS.Worksheet) => {
    groupedBill(sheet);
    // Empties the row of the sum, so that A8 lies directly below the last item and can be typed
    // into without an insertion. E6 is then left unchanged and named.
    sheet.getRow(8).values = [];
  };
  const { answer } = await changedBook({ S: withoutTotal }, { "S!A8": [first, door] });
  expect(answer.formulasEndingAbove).toEqual({ "S!E6": "=SUM(E7:E7)" });
});

test("a sum takes in what follows an open price also where remarks stand below its list", async () => {
  const list = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([["Item", "By", "Cost"], ["Wood", "Ann", 40], ["Glue", "Bob", 6], ["Remarks"], ["Paid"]]);
    sheet.getCell("E1").value = { formula: "SUM(C2:C3)" };
  };
  const { cell } = await changedBook(
    { S: list },
    { "S!A4": { insert: [["Delivery"], ["Hinges", "Bob", 100]] } },
  );
  // The delivery in row 4 has no price, and below the new rows stand words only. The range still
  // has to grow to C5, so that the 100 for the hinges counts.
  expect(cell("E1").formula).toBe("SUM(C2:C5)");
});

test.each([
  { what: "below the last group", place: "S!A6", rows: [["Phase 3", 9]] },
  { what: "between two groups", place: "S!A4", rows: { insert: [["Phase 1b", 9]] } },
])("a new heading $what does not fold up with the group above it", async ({ place, rows }) => {
  const plan = (sheet: ExcelJS.Worksheet) => {
    // Says that headings stand above their groups. Without it a spreadsheet looks for the summary
    // row below the group, and a new row under the items would be taken for that.
    sheet.properties.outlineProperties = { summaryBelow: false, summaryRight: false };
    sheet.addRows([
      ["Phase 1", 6],
      ["Wall", 3],
      ["Door", 3],
      ["Phase 2", 4],
      ["Roof", 4],
    ]);
    for (const row of [2, 3, 5]) sheet.getRow(row).outlineLevel = 1;
  };
  const { cell } = await changedBook({ S: plan }, { [place]: rows });
  const { _row: row } = cell(place.slice(2)) as never as { _row: ExcelJS.Row };
  // In both cases the row directly above is an item of level 1. Copying its level along with its
  // look would hide the new heading when the group is folded.
  expect(row.outlineLevel ?? 0).toBe(0);
});

test.each([
  { what: "is named", codes: ["A", "B"], change: {}, lacking: { "Sum!B1:B2": "K" } },
  { what: "is none, but has a blank at its end", codes: ["A", "B"], code: "b ", change: {} },
  { what: "has got its line", codes: ["A", "B"], change: { "Sum!A3": { insert: [["K", null]] } } },
  { what: "is none, as others have no line", codes: ["A", "C"], change: {} },
])("a new code that a summary by SUMIF lacks $what", async ({ codes, code = "K", change, lacking }) => {
  // The list ends in row 4 with an empty row before its total. The new code goes in above the last
  // entry, and the sums over whole columns read it at once, but no line of the summary asks for
  // it.
  const list = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([["Code", "Amount"], ["A", 5], ["B", 6], ["A", 7], []]);
    sheet.addRow(["All", { formula: "SUM(B2:B4)" }]);
  };
  const summary = (sheet: ExcelJS.Worksheet) => {
    // This code is one of the summary's and hides the outer one, which is the new code put into
    // the list.
    for (const [index, code] of codes.entries())
      sheet.addRow([code, { formula: `SUMIF(L!$A:$A,A${index + 1},L!$B:$B)` }]);
    sheet.addRow(["Sum", { formula: "SUM(B1:B2)" }]);
  };
  const { answer } = await changedBook(
    { L: list, Sum: summary },
    { "L!A4": { insert: [[code, 9]] }, ...change },
  );
  // With codes A and C the B of the list already had no line, so the summary leaves codes out and
  // one more is no news. "b " counts as the B that is there, despite case and blank.
  expect(answer.codesWithoutSum).toEqual(lacking);
  // The total of the summary is reported together with the missing code, since its lines no longer
  // add up to the whole list. Where no code is missing, both answers are absent.
  expect(answer.totalsWithoutNewSubtotal).toEqual(lacking && { "Sum!B3": "=SUM(B1:B2)" });
});

test.each([
  { what: "with its subtotal", subtotal: "=SUM(D3:D4)", told: undefined },
  { what: "whose subtotal is missing", subtotal: null, told: ["S!E2"] },
])("a new section $what gets its amounts before all others", async ({ subtotal, told }) => {
  const sections = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([
      ["Item", "Qty", "Rate", "Amount", "Section"],
      ["Walls", null, null, null, { formula: "SUM(D3:D3)" }],
      ["Brick", 2, 7, { formula: "B3*C3" }],
      ["Roof", null, null, null, { formula: "SUM(D5:D5)" }],
      ["Slate", 3, 8, { formula: "B5*C5" }],
    ]);
  };
  const section = [
    ["Surveys", null, null, null, subtotal],
    ["Asbestos", 1, 1250],
    ["Radar", 1, 980],
  ];
  const { answer, cell } = await changedBook({ S: sections }, { "S!A2": { insert: section } });
  // There are no items above the new section, so the formula has to come from those below it, with
  // its row adjusted. The heading in row 2 gets none, because the old headings have no amount
  // either.
  expect(["D2", "D3", "D4"].map((place) => cell(place).formula)).toEqual([undefined, "B3*C3", "B4*C4"]);
  // If the section's sum was left empty, E2 is named: the other headings have a formula there.
  expect(answer.formulasToCheck).toEqual(told);
});

test.each([
  { total: "SUBTOTAL(9,A1:A3)", told: undefined },
  { total: "SUM(A1:A3)", told: ["S!A7"] },
])("a new SUBTOTAL counts twice in no other one: $total", async ({ total, told }) => {
  const list = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([[5], [6], [7], [{ formula: total }]]);
  };
  // Lands in A5 and adds 8 and 9. The old total moves to A7 and its range grows around the new
  // one. SUBTOTAL skips cells that hold a SUBTOTAL and gives 35, while SUM adds the 17 again and
  // gives 52.
  const section = [[8], [9], ["=SUBTOTAL(9,A3:A4)"]];
  const { answer } = await changedBook({ S: list }, { "S!A3": { insert: section } });
  expect(answer.formulasStillTakingItIn).toEqual(told);
});

test.each([
  { place: "in its column", subtotal: ["=SUM(D5:D6)"] },
  { place: "beside it", subtotal: [null, "=SUM(D5:D6)"] },
])("an amount that a new subtotal $place adds up is named when it stays empty", async ({ subtotal }) => {
  const items = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([
      ["A", "WALLS"],
      ["A.1", 2, 7, { formula: "B2*C2" }],
      [null, null, null, { formula: "SUM(D2:D2)" }],
    ]);
  };
  const section = [
    ["B", "FENCES"],
    ["B.1", 1, 96, null],
    ["B.2", null, null, 50],
    [null, null, null, ...subtotal],
  ];
  const { answer } = await changedBook({ S: items }, { "S!A4": section });
  // B.1 stands in row 5 with a quantity and a rate but no amount, so the new subtotal would
  // silently add nothing for it. The answer points to D5, whether the subtotal is in column D or
  // in E.
  expect(answer.formulasToCheck).toEqual(["S!D5"]);
});

test.each(["=-E10*0.03", -50])(
  "what builds on a total is named when a discount of %s follows it",
  async (discount) => {
    // The row ends with its amount in column E, the fifth of six coloured columns. That is why F11
    // is checked for the fill.
    const row = [null, "Discount", null, null, discount];
    const { answer, cell } = await changedBook({ S: bill }, { "S!A11": { insert: [row] } });
    // The discount goes in below the total in row 10. VAT and grand total move to rows 12 and 13
    // but still start from E10, so they work without the discount and are both named.
    expect(answer.formulasEndingAbove).toEqual({ "S!E12": "=E10*0.05", "S!E13": "=E10+E12" });
    // Its colour goes on behind the amount.
    expect(cell("F11").fill).toMatchObject({ fgColor: { argb: "FFFFE699" } });
  },
);

// A new line counts as lacking when its cost comes from outside the lines that the total already
// has. A sum or average of lines that are in it would be counted twice, and a line inside the
// range of Price arrives in the total by itself.
test.each([
  { what: "not yet there", cost: null, isNamed: false },
  { what: "put into its row in the next run", cost: "=B10*5", isThere: true },
  { what: "a figure", cost: 80 },
  { what: "worked out from other cells", cost: "=Rates!A1*3" },
  { what: "interest on another line", cost: "=B5*0.03" },
  { what: "a tax on several lines", cost: "=(B4+B5)*19%" },
  { what: "a subtotal of two lines", cost: "=B4+B5", row: 6, isNamed: false },
  { what: "a figure between others", cost: 80, row: 5 },
  { what: "a part of a subtotal", cost: 80, row: 3, isNamed: false },
  { what: "the average of the subtotal's parts", cost: "=AVERAGE(B2:B3)", row: 5, isNamed: false },
])("a total that names its lines one by one is named when it lacks a new one: $what", async (one) => {
  const { cost, row = 7, isThere = false, isNamed = true } = one;
  const costs = (sheet: ExcelJS.Worksheet) => {
    const [price, all] = ["SUM(B2:B3)", "B4+B5+B6"].map((formula) => ({ formula }));
    sheet.addRows([
      ["Cost", "Ulm"],
      ["Buses", 900],
      ["Pumps", 40],
      ["Price", price],
      ["Power", 50],
    ]);
    sheet.addRows([
      ["Care", { formula: "9*B10" }],
      ...(isThere ? [["New"]] : []),
      ["All", all],
      [],
      ["Years", 12],
    ]);
  };
  const rates = (sheet: ExcelJS.Worksheet) => void sheet.addRow([7]);
  // Either a new row is put in with its cost, or the row already exists with a name and just its
  // cost arrives. In both cases the total ends up in row 8.
  const change = isThere ? { "S!B7": cost } : { [`S!A${row}`]: { insert: [["New", cost]] } };
  const { answer, cell } = await changedBook({ S: costs, Rates: rates }, change);
  // Read from the file, because the references move with the insertion: at row 3, B4+B5+B6 becomes
  // B5+B6+B7.
  const total = `=${cell("B8").formula}`;
  expect(answer.formulasEndingAbove).toEqual(isNamed ? { "S!B8": total } : undefined);
});

test("a sum of two days that each row has lacks no later one", async () => {
  const days = (sheet: ExcelJS.Worksheet) => {
    // From row 2 on each formula adds its own day and the one before, as in A3+A4. It names its
    // cells one by one like a total, but the same pattern in every row shows that it is a running
    // pair.
    for (const row of [1, 2, 3, 4]) sheet.addRow([row, row > 1 ? { formula: `A${row - 1}+A${row}` } : null]);
  };
  const { answer } = await changedBook({ S: days }, { "S!A5": 5 });
  expect(answer).toMatchObject({ formulasFilledDown: ["S!B5"] });
  expect(answer).not.toHaveProperty("formulasEndingAbove");
});

test("a long list whose rows are all compared with its first one is read once, and not again for each row", async () => {
  const [book, length] = [new ExcelJS.Workbook(), 1000];
  const sheet = book.addWorksheet("S");
  // All rows refer to A$1, so each formula leads back to the same list. Reading the list again for
  // each of them would cost about 1000 times 1000 cells.
  for (let row = 1; row <= length; row += 1) sheet.addRow([row, { formula: `A${row}-A$1` }]);
  const workbook = await OfficePackage.open(Buffer.from(await book.xlsx.writeBuffer()), "a.xlsx");
  let cellsRead = 0;
  // The third argument is asked about single cells, and counting its calls measures the work. It
  // says yes to row 1001 alone, the one directly below the list.
  const found = await sumsOneByOne(workbook, await sheetParts(workbook), (_sheet, _column, row) => {
    cellsRead += 1;
    return row === length + 1;
  });
  expect(found.size).toBe(0);
  // A bound that grows with the length and not with its square: under 3000 calls for 1000 rows.
  // Counting calls keeps the check independent of the machine's speed.
  expect(cellsRead).toBeLessThan(3 * length);
});

test("a sum has the number format of the one beside it", async () => {
  const months = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([["May", "June"], [5, 6], [], [{ formula: "SUM(A2:A2)" }]]);
    sheet.getCell("A4").numFmt = "#,##0.00";
  };
  const { cell } = await changedBook({ S: months }, { "S!B4": "=SUM(B2:B2)" });
  expect(cell("B4").numFmt).toBe("#,##0.00");
});

test.each([
  { what: "in a new row", isThere: false },
  { what: "in a row that was there before", isThere: true },
])("the total of a new column $what looks like the figures that it adds up", async ({ isThere }) => {
  const hours = (sheet: ExcelJS.Worksheet) => {
    const total = ["All", { formula: "SUM(B2:B3)" }, { formula: "SUM(C2:C3)" }];
    sheet.addRows([["Name", "Due", "Done"], ["Ann", 7, 6.5], ["Bo", 7, 7.5], ...(isThere ? [total] : [])]);
    sheet.eachRow((row) =>
      row.eachCell((cell) => {
        cell.border = { left: { style: "thin" } };
        // Formulas have a type of their own, so the totals get the time format along with the
        // figures, and the headings do not.
        if (cell.type !== ExcelJS.ValueType.String) cell.numFmt = "[h]:mm";
      }),
    );
  };
  // Times are stored as parts of a day, so the difference is multiplied by 24 to give hours. Ann's
  // 6.5 less 7 gives -12, which needs a decimal format and not the time format of the columns
  // beside it.
  const more = (row: number) => ({ value: `=(C${row}-B${row})*24`, format: "decimal" });
  const totals = isThere ? {} : { "S!A4": [["All", "=SUM(B2:B3)", "=SUM(C2:C3)"]] };
  const { cell } = await changedBook(
    { S: hours },
    { "S!D": { like: "C" }, "S!D1": [["More"], [more(2)], [more(3)], ["=SUM(D2:D3)"]], ...totals },
  );
  const looks = ["C4", "D3", "D4"].map((place) => [cell(place).numFmt, cell(place).border?.left?.style]);
  // D4 was given no format of its own. Its neighbour C4 shows times, but D4 adds up decimals and
  // has to show them like D3. The line on the left comes from column C in all cases.
  expect(looks).toEqual([
    ["[h]:mm", "thin"],
    ["#,##0.00", "thin"],
    ["#,##0.00", "thin"],
  ]);
});

test("cells look like those of another row, also new ones in the same run, and are named as they were before", async () => {
  const rows = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([["North"], ["Ann", 5], ["Bo", 6], ["Sum", 11]]);
    sheet.getCell("A1").font = { bold: true };
  };
  const { cell } = await changedBook(
    { S: rows },
    { "S!A4": { insert: [["Cy", 7]] }, "S!A4:B4": { like: 1 }, "S!A3": { fill: "FFFF00" }, "S!A5": "South" },
  );
  expect(["A1", "A2", "A3", "A4", "A5"].map((place) => cell(place).font?.bold ?? false)).toEqual([
    true,
    ...[false, false, false, true],
  ]);
  expect(cell("A3").fill).toMatchObject({ fgColor: { argb: "FFFFFF00" } });
});

test("cells that look like another row keep what the same run gives them alone", async () => {
  const rows = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([["Ann", 0.5, 0.5, 5]]);
    sheet.getRow(1).numFmt = "0.0%";
  };
  const { cell } = await changedBook(
    { S: rows },
    {
      ...{ "S!D2": { fill: "FFFF00" }, "S!C2": { format: "0%" } },
      ...{ "S!A2": [["Bo", { value: 0.1, format: "+0.0%" }, 0.2, 0.3]], "S!A2:D2": { like: 1 } },
    },
  );
  // B2 has a format beside its value and C2 one by a separate change, and both keep it. D2 was
  // given a fill alone, so the percentages of row 1 reach it and the fill stays.
  expect(["B2", "C2", "D2"].map((place) => cell(place).numFmt)).toEqual(["+0.0%", "0%", "0.0%"]);
  expect(cell("D2").fill).toMatchObject({ fgColor: { argb: "FFFFFF00" } });
});

test("a new column of long texts in somebody's table is set in lines that its rows have room for", async () => {
  const marks = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([["Name"], ["Ann"], ["Bo"]]);
  };
  const note = "Works well, raises her hand often and helps the other children of her group.";
  const { cell, parts } = await changedBook(
    { S: marks },
    { "S!B1": [["Note"], [note], ["Good"]], "S!B": { like: "A" } },
  );
  expect(cell("B2").alignment?.wrapText).toBe(true);
  const heights = (await parts.file("xl/worksheets/sheet1.xml")?.async("string"))?.match(/<row [^>]*>/g);
  // A row without a height counts as 0. Just the row with the long note may be higher than 40; the
  // heading and the short "Good" stay low.
  expect(heights?.map((row) => Number(/ht="(\d+)"/.exec(row)?.[1] ?? 0) > 40)).toEqual([false, true, false]);
});

test("a title goes on over a column that comes behind its table, and a group's heading does not", async () => {
  const titled = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([["Risks"], ["", "Found"], ["No", "Place", "Remark"], [1, "Hall", "Boxes"]]);
    // A1:C1 spans the whole table and is its title. B2:C2 covers two of the three columns, so it
    // heads a group to which the new column does not belong.
    for (const cells of ["A1:C1", "B2:C2"]) sheet.mergeCells(cells);
    sheet.getCell("A2").value = "2027";
    sheet.getColumn(3).width = 50;
  };
  const { cell, parts } = await changedBook(
    { S: titled },
    { "S!D3": [["Who"], ["Ann"]], "S!D": { like: "C" } },
  );
  const xml = (await parts.file("xl/worksheets/sheet1.xml")?.async("string")) ?? "";
  // The title's range grows to D1, and the one of the group is written back as it was.
  expect(xml.match(/(?<=<mergeCell ref=")[^"]+/g)).toEqual(["A1:D1", "B2:C2"]);
  // The room for long remarks would make the whole page smaller.
  expect(cell("D3").worksheet.getColumn(4).width).toBe(13);
});

test("a new column goes on with the colour of a heading that it has nothing beside", async () => {
  const withStaff = (sheet: ExcelJS.Worksheet) => {
    bill(sheet);
    // Stands three rows below the bill, in the same column and with the same fill as a section's
    // heading. It shows whether the new column keeps to the rows of its own table.
    sheet.getCell("E15").value = "Staff";
    sheet.getCell("E15").fill = { type: "pattern", pattern: "solid", fgColor: { argb: "FFDDEEFF" } };
  };
  const change = { "S!G1": [["Done"]], "S!G3": 1, "S!G": { like: "E" } };
  const { cell } = await changedBook({ S: withStaff }, change);
  // Nothing was given for G2, and the change names values for G1 and G3 only. The fill of the
  // section's heading still has to reach it, or the bar would end one column early.
  expect(cell("G2").fill).toMatchObject({ fgColor: { argb: "FFDDEEFF" } });
  // Another table has no new column.
  expect(cell("G15").fill).toBeUndefined();
});

test("a column that is typed beside a table joins it, and formulas know a changed header", async () => {
  const columns = ["Name", "2025"].map((name) => ({ name }));
  const { cell, parts } = await changedBook(
    {
      S: (sheet) => {
        // Takes up A1:B2 with one row of data, so C is free for the new column, and the note in E1
        // stands apart.
        sheet.addTable({ name: "Fees", ref: "A1", headerRow: true, columns, rows: [["Ann", 5]] });
        sheet.getCell("E1").value = "Note";
      },
      T: (sheet) => {
        sheet.getCell("A1").value = { formula: "SUM(Fees[2025])" };
      },
    },
    { "S!B1": 2026, "S!C1": [[2027], [8]] },
  );
  const table = await parts.file("xl/tables/table1.xml")?.async("string");
  expect(table).toMatch(/ ref="A1:C2"/);
  // The table keeps its column names a second time outside the cells. Both the renamed header and
  // the added one must be the same in both places.
  expect(table?.match(/(?<=<tableColumn [^>]*name=")[^"]+/g)).toEqual(["Name", "2026", "2027"]);
  // Excel takes a file for damaged whose header is a number.
  expect(["B1", "C1"].map((place) => cell(place).value)).toEqual(["2026", "2027"]);
  // The formula knows the column by its name and not by its address, so a new header alone would
  // leave it pointing at 2025, which is gone.
  expect(cell("A1", "T").formula).toBe("SUM(Fees[2026])");
});

test("a sum on another sheet that took in a new row is named, since it may be of a time that is over", async () => {
  const { answer } = await changedBook(
    {
      Data: (sheet) => {
        sheet.addRows([
          ["Month", "Sum"],
          ["Feb", 5],
          ["Mar", 6],
          ["Total", { formula: "SUM(B2:B3)" }],
        ]);
      },
      Year: (sheet) => {
        sheet.addRow([
          "Q1",
          { formula: "SUM(Data!B2:B3)" },
          { formula: 'SUMIF(Data!A2:A3,"Mar",Data!B2:B3)' },
        ]);
      },
    },
    { "Data!A4": { insert: [["Apr", 7]] } },
  );
  // Of the three sums over the old rows one is named. The total on Data belongs to the list
  // itself, and the SUMIF asks for "Mar", so April adds nothing to it.
  expect(answer.sumsGrownElsewhere).toEqual({ "Year!B1": "=SUM(Data!B2:B4)" });
});

/** Prices in euros, a count, and a share in per cent. */
function stock(sheet: ExcelJS.Worksheet): void {
  sheet.addRows([
    ["Toy", "Price", "Qty", "Margin"],
    ["Kite", 10, 3, 0.4],
    ["Top", 2, 40, 0.5],
  ]);
  // Money and percentages have formats of their own, the count in column C has none. This lets the
  // tests tell whether a new cell took its unit from the formula or from the cell beside it.
  for (const row of [2, 3]) {
    sheet.getCell(row, 2).numFmt = "€0.00";
    sheet.getCell(row, 4).numFmt = "0%";
  }
}

// The new column E stands beside percentages, but the formula decides: a price times a count is
// money, a price by a sum of prices is a share, and counts have no unit. Where a formula such as
// OFFSET does not tell, the neighbour's format is used and the cell is named. A plain 30 would
// read 3000%, so it is named too, while 0.4 fits among the others.
test.each([
  { value: "=B2*C2", shown: "€0.00" },
  { value: "=IF(C2>5,ROUND(B2*(1-20%),2),B2)", shown: "€0.00" },
  { value: "=SUMIFS(B$2:B$3,A$2:A$3,A2)", shown: "€0.00" },
  { value: "=C2-1", shown: undefined },
  { value: "=COUNTIF(B$2:B$3,B2)", shown: undefined },
  { value: "=B2/SUM(B$2:B$3)", shown: "0%" },
  { value: '=IF(C2>5,"many","few")', shown: "0%" },
  { value: "=OFFSET(B2,0,0)", shown: "0%", toCheck: ["S!E2"] },
  { value: 30, shown: "0%", toCheck: ["S!E2"] },
  // What stood there before a change.
  { value: 0.4, shown: "0%" },
])("a new column of $value beside percentages shows $shown", async ({ value, shown, toCheck }) => {
  const { answer, cell } = await changedBook({ S: stock }, { "S!E1": { insertColumn: ["New", value] } });
  // Row 2 is the first row of data, where the formula was written for. An undefined entry in both
  // places means a cell without a format and nothing to look at.
  expect([cell("E2").numFmt, answer.unitsToCheck]).toEqual([shown, toCheck]);
});

test.each([
  { what: "spans as many rows as those beside it", below: null, merged: "C1" },
  { what: "leaves room for what stands below it", below: "Hours", merged: "C2" },
])("the heading of a new column $what", async ({ below, merged }) => {
  const fill = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([["Name", "Nights", "Days"], [], ["Ann", 3, 4]]);
    // Each heading covers two rows, and the data starts in row 3. The new column's list therefore
    // has an entry for the second heading row, either empty or with a text of its own.
    for (const cells of ["A1:A2", "B1:B2", "C1:C2"]) sheet.mergeCells(cells);
  };
  const { cell } = await changedBook({ S: fill }, { "S!C1": { insertColumn: ["Leave", below, 2] } });
  // A null below the heading lets C1 span both rows like its neighbours. With "Hours" there,
  // merging would swallow the text, so C2 stays a cell of its own. The old third column moves to D
  // with its merge intact.
  expect(["B2", "C2", "D2"].map((place) => cell(place).master.address)).toEqual(["B1", merged, "D1"]);
});

test("a value in an object needs no format beside it", async () => {
  // The object form is tried as a single cell and inside a list; in the first the value is a
  // formula, which must not be stored as a text.
  const { cell } = await changedBook({ S: stock }, { "S!E1": { value: "=1+1" }, "S!E2": [[{ value: 7 }]] });
  expect([cell("E1").formula, cell("E2").value]).toEqual(["1+1", 7]);
});

test("cells get another number format alone, wherever new rows move them", async () => {
  const { cell } = await changedBook(
    { S: stock },
    { "S!B2:B3": { format: "date" }, "S!A2": { insert: [["New"]] } },
  );
  // B2:B3 means the cells as they were before the insertion, so the format follows Kite and Top to
  // rows 3 and 4. C3 shows that their neighbours are left alone.
  expect(["B3", "B4", "C3"].map((place) => cell(place).numFmt ?? "")).toEqual([
    "yyyy-mm-dd",
    "yyyy-mm-dd",
    "",
  ]);
});

test("a quotient of amounts is none itself, also in a row of a column of amounts", async () => {
  const year = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([
      ["Sales", 800],
      ["Costs", 600],
    ]);
    for (const place of ["B1", "B2"]) sheet.getCell(place).numFmt = "#,##0 [$€-407]";
  };
  const { answer, cell } = await changedBook(
    { S: year },
    {
      "S!A3": [
        ["Profit", "=B1-B2"],
        ["Costs by sales", "=B2/B1"],
      ],
    },
  );
  // The profit is a difference of amounts and keeps the euro format. Costs by sales are 600 / 800,
  // so 0.75, which the same format would show as 1 €.
  expect([cell("B3").numFmt, cell("B4").numFmt]).toEqual(["#,##0 [$€-407]", "#,##0.00"]);
  // The format for the quotient differs from the rest of its column, so the cell is named as well.
  expect(answer.unitsToCheck).toEqual(["S!B4"]);
});

// The figures are 9.99 and 12. Their product 119.88 needs the two decimals of the price, though
// the nearer cell shows whole numbers. The growth of about 0.20 would read 0 in either format, so
// it gets decimals and is named. ROUNDUP gives 2, a whole number that needs none.
test.each([
  { what: "a price times pieces", formats: ["0.00", "0"], value: "=A2*B2", shown: "0.00" },
  { what: "a growth", formats: ["#,##0", "#,##0"], value: "=B2/A2-1", shown: "#,##0.00", toCheck: ["S!C2"] },
  { what: "whole boxes", formats: ["0", "0"], value: "=ROUNDUP(B2/A2,0)", shown: "0" },
])("beside whole numbers, $what shows no fewer decimals than it has", async (given) => {
  const fill = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([
      ["One", "Other"],
      [9.99, 12],
    ]);
    for (const [index, format] of given.formats.entries()) sheet.getCell(2, index + 1).numFmt = format;
  };
  const { answer, cell } = await changedBook({ S: fill }, { "S!C1": { insertColumn: ["New", given.value] } });
  expect([cell("C2").numFmt, answer.unitsToCheck]).toEqual([given.shown, given.toCheck]);
});

test("a balance may count on from the row below it, however long the table is", async () => {
  // A1 is =A2+B1, A2 is =A3+B2 and so on, so the first cell waits for a chain of 3000 others below
  // it. Working this out by calls nested in each other could run out of stack.
  const rows = Array.from({ length: 3000 }, (_, index) => [`=A${index + 2}+B${index + 1}`]);
  const { answer } = await changedBook({ S: (sheet) => sheet.addRow([1, 2]) }, { "S!A1": rows });
  expect(answer).toMatchObject({ ok: true, set: 3000 });
});

test.each([
  { what: "beside its cells", cells: { "S!D2": "=B2*C2" } },
  { what: "alone", cells: {} },
])("a column that is there gets the look that is asked for $what", async ({ cells }) => {
  // Column D held percentages and is told to look like the prices in B. D3 is not written in
  // either case, so the look has to reach cells that just keep their value.
  const { cell } = await changedBook({ S: stock }, { "S!D": { like: "B" }, ...cells });
  expect([cell("D2").numFmt, cell("D3").numFmt]).toEqual(["€0.00", "€0.00"]);
});

test.each([
  { what: "gets its formulas, though one heading has a format beside it", filled: ["S!C8"] },
  { what: "is named where its headings differ", heading: { italic: true }, toCheck: ["S!C8"] },
])("a new group $what", async ({ heading, filled, toCheck }) => {
  const groups = (sheet: ExcelJS.Worksheet) => {
    for (const name of ["PUZZLES", "GAMES"]) {
      // The row of the item, as the group's name takes rowCount + 1. PUZZLES has its item in row 2
      // and GAMES in row 5, each followed by its subtotal.
      const row = sheet.rowCount + 2;
      sheet.addRows([[name], ["Map", 5, { formula: `B${row}*2` }, 3]]);
      sheet.addRow(["Subtotal", null, null, { formula: `SUM(D${row}:D${row})` }]);
    }
    if (heading) sheet.getCell("A4").font = heading;
    // Sets a number format on an empty cell of the second heading. Unlike the italic name, this
    // alone should not make the two headings count as different.
    sheet.getCell("B4").numFmt = "€0.00";
  };
  const insert = [["DOLLS"], ["Aoife", 14, null, 6], ["Subtotal", null, null, "=SUM(D8:D8)"]];
  const { answer } = await changedBook({ S: groups }, { "S!A7": { insert } });
  // The new item stands in row 8 without its formula. With headings that agree, C8 is filled with
  // that of the other groups; otherwise it is left empty and named, so exactly one of the two
  // answers is present.
  expect([answer.formulasFilledDown, answer.formulasToCheck]).toEqual([filled, toCheck]);
});

test("with a person who is added for the first days, the counts of the later ones are named too", async () => {
  const { answer } = await changedBook(
    {
      Rota: (sheet) => {
        sheet.addRows([
          ["Carer", "Mon", "Tue", "Wed", null, "Phone"],
          ["Ann", "N", "N", "N", null, 214],
          ["Ben", "N", null, null, null, 215],
          [],
          [
            "At night",
            ...["B", "C", "D", "F"].map((column) => ({ formula: `COUNTA(${column}2:${column}3)` })),
          ],
        ]);
      },
    },
    { "Rota!A4": [["Eva", "N"]] },
  );
  // The telephones are another table.
  expect(Object.keys(answer.formulasEndingAbove)).toEqual(["Rota!B5", "Rota!C5", "Rota!D5"]);
});

test("a column of hours is as wide as they are, and not as the parts of a day behind them", async () => {
  const { cell } = await changedBook(
    { S: (sheet) => void sheet.addRows([["Driver"], ["Ann"]]) },
    { "S!B1": [["Contract"], [{ value: 4.583333333333333, format: "[h]:mm" }]] },
  );
  expect(cell("B2").worksheet.getColumn(2).width ?? 9).toBeLessThan(14);
});

test("a new text that is hardly longer than its column stands in one line, in a row like the others", async () => {
  const columns = [{ header: "Cost", width: 31 }, { header: "Ulm" }];
  const rows = [["Power", 5], { total: ["Cost over 12 years", "=SUM(B3:B3)"] }];
  const { cwd } = await madeWorkbook([{ name: "S", heading: "Four buses", columns, rows }]);
  // A text of 31 characters for a column of width 31, put in above the total in row 4. Wrapped
  // into two lines it would make its row higher than that of "Power" in row 3.
  const insert = [["New batteries, one for each bus", 7]];
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ "S!A4": { insert } }));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const [sheet] = (await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"))).worksheets;
  expect(sheet?.getRow(4).height).toBe(sheet?.getRow(3).height);
});

test("rows that are put in or lose lines are as high as others with so many", async () => {
  const columns = [{ header: "Song" }, { header: "By", width: 30 }];
  const rows = [
    ["Salt", "Falk"],
    ["Gull", "Hart"],
    ["Moon", "Ren Guang\nHuang Yating\nLeo Marsh"],
    ["Tea", "Orr"],
  ];
  const sheets = [
    { name: "Plain", columns, rows },
    { name: "Long", columns, rows: rows.slice(2, 3) },
    { name: "Form", columns: [...columns, { header: "Signed" }], lines: 2, rows },
  ];
  const { cwd } = await madeWorkbook(sheets);
  // Each call goes on with the file that the last one left, and answers the heights of all rows,
  // sheet by sheet.
  const heights = async (changes: object) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
    const { worksheets } = await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"));
    return worksheets.map((sheet) =>
      Array.from({ length: sheet.rowCount }, (_, row) => sheet.getRow(row + 1).height),
    );
  };
  const insert = [
    ["Low Tide", "Adler"],
    ["Whale", "Adler\nSloane"],
  ];
  // One line is 19 high, two are 34 and three are 49; the form has room for two lines in each row,
  // so 34 is its least. In Plain the new rows 5 and 6 get 19 and 34, although the row above them
  // is 49 high.
  expect(await heights({ "Plain!A5": { insert }, "Long!A3": insert, "Form!A5": { insert } })).toEqual([
    [24, 19, 19, 49, 19, 34, 19],
    [24, 49, 19, 34],
    [24, 34, 34, 49, 34, 34, 34],
  ]);
  // Taking lines away has to lower a row again: from 49 to 19 for one line in Plain, to 34 for two
  // in Long, and in Form no further than its own 34.
  expect(
    await heights({ "Plain!B4": "Ren Guang", "Long!B2": "Ren Guang\nLeo Marsh", "Form!B4": "Ren Guang" }),
  ).toEqual([
    [24, 19, 19, 19, 19, 34, 19],
    [24, 34, 19, 34],
    [24, 34, 34, 34, 34, 34, 34],
  ]);
});

// Each case gives the width of the columns beside the new one, its content, and the bounds between
// which its own width must lie. The neighbour's width is 5 to 40, so copying it would fail
// wherever the content needs more or far less. Ticks fit into 5 and have to keep it exactly.
test.each<[string, number, (string | number)[], least: number, most: number]>([
  ["amounts beside a narrow column", 8, ["Sum", 1234567.5, 2500000], 12, 16],
  ["days beside a narrow column", 8, ["Paid on", "2027-01-14", "2027-01-15"], 10.5, 16],
  ["texts beside narrow columns with several lines", 5, ["Remark", "comes later on Monday", "ill"], 22, 26],
  ["short figures beside a wide column", 40, ["VAT", 7, 19], 5, 14],
  ["ticks beside others", 5, ["We", "x", ""], 5, 5],
])("a column that is put in is as wide as its %s need", async (_, beside, insertColumn, least, most) => {
  const { cell, answer } = await changedBook(
    {
      S: (sheet) => {
        sheet.addRows([
          ["Name", "Mo", "Tu"],
          ["Ann", "x", "x"],
          ["Bo", "x", "x"],
        ]);
        // Wrapping is switched on just for the narrow columns of width 5, whose cells may have
        // several lines.
        for (const column of [2, 3])
          Object.assign(sheet.getColumn(column), { width: beside, alignment: { wrapText: beside === 5 } });
      },
    },
    { "S!C1": { insertColumn } },
  );
  // The new column stands between the two old ones, so the second width is its own and the other
  // two belong to its neighbours. Those may not change.
  const widths = [2, 3, 4].map((column) => cell("C1").worksheet.getColumn(column).width ?? 9);
  expect([widths[0], widths[2]]).toEqual([beside, beside]);
  expect(widths[1]).toBeGreaterThanOrEqual(least);
  expect(widths[1]).toBeLessThanOrEqual(most);
  // The amounts fit into their column, and texts such as "2027-01-14" were taken as dates;
  // otherwise one of these warnings would be present.
  expect([answer.figuresTooWide, answer.datesAsText]).toEqual([undefined, undefined]);
});

test("the dates of a form make their column as wide as they are, whatever stands above them, and its page stays upright", async () => {
  const form = (sheet: ExcelJS.Worksheet) => {
    sheet.addRows([["Purpose:"], [], ["No.", "Date", "What", "Currency", "Amount", "Rate", "NOK"], [1], [2]]);
    sheet.getColumn(3).width = 34;
    for (const row of [4, 5]) sheet.getCell(row, 2).numFmt = "dd.mm.yyyy";
  };
  const { answer, cell } = await changedBook(
    { S: form },
    { B1: "Meeting with the partners in Brussels", B4: [["2026-12-07", "Train", "NOK", 849]] },
  );
  expect(answer).not.toHaveProperty("pagesTurned");
  expect(answer).not.toHaveProperty("textsCutOff");
  const { width } = cell("B1").worksheet.getColumn(2);
  // Wide enough for a day such as 07.12.2026 with ten characters, and still far below the length
  // of the text in B1.
  expect(width).toBeGreaterThan(10);
  expect(width).toBeLessThan(14);
});

test("a cell that a list and a place of its own name is written once", async () => {
  const { parts } = await changedBook(
    { S: (sheet) => void sheet.addRows([["C"], [4], [6]]) },
    { B1: [["Half"], [null], [null]], B2: "=A2/2", B3: "=A3/2" },
  );
  const xml = (await parts.file("xl/worksheets/sheet1.xml")?.async("string")) ?? "";
  // Two elements for the same cell would make the sheet's XML invalid. ExcelJS would show one of
  // them and hide this, so the raw text is searched.
  expect(xml.match(/r="B\d"/g)).toEqual(['r="B1"', 'r="B2"', 'r="B3"']);
  expect(xml).toContain("<f>A3/2</f>");
});
