/*
 * Checks what sorting a range of rows through the set-cells command does to a workbook, from the
 * JSON answer and from the file as read back. A helper builds a sheet of marks, lets a test change
 * it before it is saved, and hands back one function that runs the command and one that loads the
 * sheet again. Rows are sorted by the results stored with formulas, not by working them out, so
 * the sheets here store results beside their formulas. The tests of refusals also compare the
 * bytes of the file before and after.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

const YELLOW = { type: "pattern", pattern: "solid", fgColor: { argb: "FFFFFF00" } } as const;

/** A marks sheet whose second pupil is marked in every way. */
async function marks(change?: (sheet: ExcelJS.Worksheet, workbook: ExcelJS.Workbook) => void) {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("期中");
  sheet.addRows([["Class 3"], ["姓名", "化学", "数学", "总分", "名次"]]);
  // The totals of rows 3 to 7 come to 69, 80, 170, none and 100. The empty row stands amid the
  // others, so a sort that left it in its place would show.
  const pupils = [
    ["张伟", 60, 9],
    ["黄欣怡", "缺考", 80],
    ["陈晨", 70, 100],
    ["", null, null],
    ["杨俊杰", 69, 31],
  ] as const;
  for (const [index, [name, ...figures]] of pupils.entries()) {
    // Two lines stand above the pupils and sheets count from 1, so index 0 is row 3.
    const row = index + 3;
    // A word counts as nothing, as it does for SUM: row 4 has "缺考" and 80, which gives 80.
    const total = figures.reduce<number>((sum, one) => sum + (typeof one === "number" ? one : 0), 0);
    // The rank mixes a reference to its own row, which has to change with the row, and one to the
    // whole column, which has to stay.
    const formulas = [
      { formula: `SUM(B${row}:C${row})`, result: total },
      { formula: `RANK($D${row},D$3:D$7)`, result: 1 },
    ];
    // Without a name the row gets no cells, so it has no formulas either.
    sheet.addRow(name ? [name, ...figures, ...formulas] : []);
  }
  // Remark, fill, link, height and picture are all put on row 4, so that this one pupil shows
  // whether each of them goes along.
  sheet.getCell("B4").note = "住院，下周补考";
  sheet.getCell("B4").fill = YELLOW;
  sheet.getCell("A4").value = { text: "黄欣怡", hyperlink: "https://example.org/huang" };
  sheet.getRow(4).height = 40;
  // This lands in row 8, right below the range A3:E7. It reads the totals as a whole, which no new
  // order changes.
  sheet.addRow(["平均", null, null, { formula: "AVERAGE(D3:D7)", result: 1 }]);
  const image = workbook.addImage({ buffer: PNG as never, extension: "png" });
  // Columns and rows count from 0 here, so the picture begins in C4.
  sheet.addImage(image, { tl: { col: 2, row: 3 }, ext: { width: 9, height: 9 } });
  // Runs before the file is written, so that the command finds the change in it.
  change?.(sheet, workbook);
  await workbook.xlsx.writeFile(file);
  return {
    file,
    async set(cells: object) {
      writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
      // A refusal comes as JSON on stdout too, so the tests of errors can use the same function.
      return JSON.parse((await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] })).stdout);
    },
    read: async () => (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("期中"),
  };
}

const namesOf = (sheet?: ExcelJS.Worksheet) => [3, 4, 5, 6, 7].map((row) => sheet?.getCell(row, 1).text);

test("sorted rows take along what belongs to them, and their formulas read their own row", async () => {
  const { file, set, read } = await marks((sheet, workbook) => {
    // Excel writes out the first formula of a column only.
    sheet.fillFormula("D3:D5", "SUM(B3:C3)", [69, 80, 170]);
    // The link stands on another sheet and points to row 4, so it has to be rewritten when that
    // row moves to row 5.
    const link = { text: "黄欣怡", hyperlink: "#期中!A4" };
    workbook.addWorksheet("Letters").getCell("A1").value = link;
  });
  const answer = await set({ "期中!A3:E7": { sortBy: "总分", order: "down" } });
  // The keys are places after the sort. 张伟 was first in row 3 and now stands in row 6; 杨俊杰 was
  // last in row 7 and now stands in row 4. The empty row is passed over, so the last row shown is
  // 6 and not 7.
  expect(answer).toMatchObject({
    ...{ ok: true, rowsSorted: 5, recalcNeeded: true },
    firstAndLast: { "期中!A3": expect.stringContaining("陈晨"), "期中!A6": expect.stringContaining("张伟") },
    // A total by hand that was sorted in would be seen here.
    formerFirstAndLast: {
      "期中!A6": expect.stringMatching("张伟"),
      "期中!A4": expect.stringMatching("杨俊杰"),
    },
    leftInPlace: { "期中!A2": expect.stringMatching("姓名"), "期中!A8": expect.stringMatching("平均") },
  });
  const sheet = await read();
  expect(namesOf(sheet)).toEqual(["陈晨", "杨俊杰", "黄欣怡", "张伟", ""]);
  // 黄欣怡 moves from row 4 to row 5. Row 4 now holds 杨俊杰 with 69, who has neither remark nor fill.
  const [own, former] = [sheet?.getCell("B5"), sheet?.getCell("B4")];
  expect([own?.value, own?.note, own?.fill]).toMatchObject(["缺考", "住院，下周补考", YELLOW]);
  expect([former?.value, former?.note, former?.fill]).toEqual([69, undefined, undefined]);
  expect([sheet?.getRow(5).height, sheet?.getRow(4).height]).toEqual([40, undefined]);
  expect(sheet?.getCell("A5").hyperlink).toBe("https://example.org/huang");
  // E5 was E4: its $D4 became $D5, while D$3:D$7 covers all sorted rows and is kept.
  expect([sheet?.getCell("D5").formula, sheet?.getCell("E5").formula, sheet?.getCell("D8").formula]).toEqual([
    ...["SUM(B5:C5)", "RANK($D5,D$3:D$7)", "AVERAGE(D3:D7)"],
  ]);
  // Counted from 0, so 4 is row 5.
  expect(sheet?.getImages()[0]?.range.tl.nativeRow).toBe(4);
  const zip = await JSZip.loadAsync(readFileSync(file));
  expect(await zip.file("xl/worksheets/sheet2.xml")?.async("string")).toContain("期中!A5");
  // Excel draws the remark where this says.
  const drawn = await zip.file(/\.vml$/)[0]?.async("string");
  expect(drawn).toMatch(/<x:Row>4<\/x:Row>\s*<x:Column>1</);
});

test("rows are sorted although their formulas read cells outside, and others read all of them", async () => {
  // Besides its own row it reads a cell beside the range, one on another sheet and a name. None of
  // these may change with the row.
  const total = (row: number) => `SUM(B${row}:C${row})*$H$1*Weights!$B$2*Weight`;
  const { file, set, read } = await marks((sheet, workbook) => {
    for (const row of [3, 4, 5, 7]) {
      // The result is kept with the new formula, since a total without one cannot be sorted by.
      const { result } = sheet.getCell(row, 4);
      sheet.getCell(row, 4).value = { formula: total(row), result } as ExcelJS.CellFormulaValue;
    }
    const count = { formula: "COUNTIF(期中!$D$3:$D$7,A1)", result: 1 };
    workbook.addWorksheet("Weights").addRow([80, count]);
    // On the marks sheet B3 would lie within the range. The name is harmless only because it
    // belongs to another sheet, so the sheet has to be compared as well.
    workbook.definedNames.add("Weights!$B$3", "Weight");
  });
  expect(await set({ "期中!A3:E7": { sortBy: "总分", order: "down" } })).toMatchObject({ rowsSorted: 5 });
  const sheet = await read();
  expect(namesOf(sheet)).toEqual(["陈晨", "杨俊杰", "黄欣怡", "张伟", ""]);
  expect([3, 4, 5, 6].map((row) => sheet?.getCell(row, 4).formula)).toEqual([3, 4, 5, 6].map(total));
  const weights = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Weights");
  expect(weights?.getCell("B1").formula).toBe("COUNTIF(期中!$D$3:$D$7,A1)");
});

// The word looked for stands in row 1, two lines above the rows, and D2 holds nothing or a unit.
// The search has to go on upwards from row 2.
test.each([
  { is: "one cell", change: (sheet: ExcelJS.Worksheet) => sheet.mergeCells("D1:D2") },
  {
    is: "two cells",
    change: (sheet: ExcelJS.Worksheet) => {
      sheet.getCell("D2").value = "(分)";
    },
  },
])("a heading over two lines is found, as $is", async ({ change }) => {
  const { set, read } = await marks((sheet) => {
    sheet.getCell("D1").value = "总分";
    sheet.getCell("D2").value = null;
    change(sheet);
  });
  await set({ "期中!A3:E7": { sortBy: "总分", order: "up" } });
  expect(namesOf(await read())).toEqual(["张伟", "黄欣怡", "杨俊杰", "陈晨", ""]);
});

// The names follow their pinyin: Chen, Huang, Yang, Zhang. The empty row stays last in both
// directions.
test.each([
  { by: "姓名", order: "up", names: ["陈晨", "黄欣怡", "杨俊杰", "张伟", ""] },
  { by: "姓名", order: "down", names: ["张伟", "杨俊杰", "黄欣怡", "陈晨", ""] },
  { by: "数学", order: "up", names: ["张伟", "杨俊杰", "黄欣怡", "陈晨", ""] },
  // Who was absent has no mark, and is neither the best nor the worst.
  { by: "化学", order: "down", names: ["陈晨", "杨俊杰", "张伟", "黄欣怡", ""] },
  { by: "化学", order: "up", names: ["张伟", "杨俊杰", "陈晨", "黄欣怡", ""] },
])("rows by $by, $order", async ({ by, order, names }) => {
  const { set, read } = await marks();
  await set({ "期中!A3:E7": { sortBy: by, order } });
  expect(namesOf(await read())).toEqual(names);
});

test("what is done can stand last, and the answer shows days as days", async () => {
  const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
  // The Z makes it UTC, so the days do not depend on the time zone of the machine.
  const [file, day] = [path.join(cwd, "a.xlsx"), (text: string) => new Date(`${text}Z`)];
  const sheet = workbook.addWorksheet("Due");
  sheet.addRows([
    ["Task", "Due", "Done"],
    ["Reply", day("2027-03-01T00:00"), "yes"],
    ["Survey", day("2027-05-07T14:30"), null],
    ["Bill", day("2027-01-04T00:00"), "yes"],
    [],
    ["Exchange", day("2027-04-09T00:00"), null],
  ]);
  sheet.getColumn(2).numFmt = "d mmm yyyy";
  await workbook.xlsx.writeFile(file);
  const set = async (cells: object) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
    return JSON.parse((await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] })).stdout);
  };
  // Exchange and Survey have nothing under Done and come first, then each group goes by its day: 9
  // April before 7 May, 4 January before 1 March. The wholly empty row does not count as undone
  // and goes to the end.
  const sorting = { sortBy: ["Done", "Due"], order: ["emptyFirst", "up"] };
  expect((await set({ "Due!A2:C6": sorting })).firstAndLast).toEqual({
    "Due!A2": "A: Exchange | B: 2027-04-09",
    "Due!A5": "A: Reply | B: 2027-03-01 | C: yes",
  });
  const sorted = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Due");
  expect([2, 3, 4, 5, 6].map((row) => sorted?.getCell(row, 1).text)).toEqual([
    ...["Exchange", "Survey", "Bill", "Reply", ""],
  ]);
  // Survey stands in row 3 after the sort, and the answer shows it as it was before this write,
  // without column C.
  expect((await set({ "Due!C3": "yes" })).rowsBefore).toEqual({
    "Due!A3": "A: Survey | B: 2027-05-07 14:30",
  });
});

test("rows alike in one column are sorted by the next, figures and days that are texts by what they say", async () => {
  // As figures these are 1250, 900, the day 46145, none and 900. The two with 900 are told apart
  // by column C, downwards: 80 before 31.
  const texts = ["1,250", "900", "2026-05-03", null, "900"];
  const { set, read } = await marks((sheet) => {
    for (const [index, text] of texts.entries()) sheet.getCell(index + 3, 2).value = text;
  });
  await set({ "期中!A3:E7": { sortBy: ["化学", "C"], order: ["up", "down"] } });
  expect(namesOf(await read())).toEqual(["黄欣怡", "杨俊杰", "张伟", "陈晨", ""]);
  // Of other texts the answer shows the order, in which only a reader sees that a Thursday stands last.
  await set({ "期中!B3": [["Thu 18 Feb"], ["Fri 19 Feb"]] });
  // The two new texts stand in rows 3 and 4 and go behind 1,250 and the date, to rows 5 and 6.
  const answer = await set({ "期中!A3:E7": { sortBy: "化学", order: "up" } });
  expect(answer).toMatchObject({ sortedAsText: { "期中!B5:B6": ["Fri 19 Feb", "Thu 18 Feb"] } });
});

// A case without a range or a column takes A3:E7 and the totals. What stands in "told" must be in
// the answer besides the error.
test.each<{
  what: string;
  error: string;
  range?: string;
  by?: string | number;
  change?: Parameters<typeof marks>[0];
  told?: object;
}>([
  {
    ...{ what: "the headings among the rows", range: "A2:E7", error: "NO_SUCH_HEADING" },
    told: { message: expect.stringContaining("begin the range below all lines of headings") },
  },
  {
    ...{ what: "headings of which none is named", range: "A1:E7", by: "D", error: "MAY_BE_HEADINGS" },
    told: { row: "A: Class 3" },
  },
  {
    ...{ what: "a second line of headings among the rows", error: "MAY_BE_HEADINGS" },
    // One row is taken out and one put in, so the rows below keep their numbers. Column B has "缺考"
    // further down, but C and D have words over nothing but figures, which is enough.
    change: (sheet) => sheet.spliceRows(3, 1, ["", "笔试", "笔试", "分"]),
    told: { row: "B: 笔试 | C: 笔试 | D: 分" },
  },
  {
    ...{ what: "a heading that two columns have", error: "NO_SUCH_HEADING" },
    change: (sheet) => {
      sheet.getCell("E2").value = "总分";
    },
    told: { rowsAbove: { 1: "A: Class 3", 2: "A: 姓名 | B: 化学 | C: 数学 | D: 总分 | E: 总分" } },
  },
  {
    ...{ what: "a heading that is no text", by: 2026, error: "INVALID_INPUT" },
    told: { message: expect.stringContaining("期中!A3:E7.sortBy: ") },
  },
  { what: "columns that would stay behind", range: "A3:D7", error: "PART_OF_TABLE" },
  {
    ...{ what: "a total among the rows", range: "A3:E8", error: "ROWS_NEEDED_IN_PLACE" },
    told: { formulas: expect.arrayContaining(["期中!D8"]) },
  },
  {
    ...{ what: "a formula elsewhere that reads one pupil", error: "ROWS_NEEDED_IN_PLACE" },
    // After the sort D4 would hold another pupil's total, and the letter would show it without an
    // error.
    change: (_, workbook) => {
      workbook.addWorksheet("Letter").getCell("A1").value = { formula: "期中!D4", result: 80 };
    },
    told: { formulas: ["Letter!A1"] },
  },
  {
    ...{ what: "cells merged over two rows", error: "MERGED_CELL" },
    change: (sheet) => sheet.mergeCells("C5:C6"),
  },
  {
    ...{ what: "totals that were never worked out", error: "NOT_COMPUTED" },
    change: (sheet) => {
      sheet.getCell("D5").value = { formula: "SUM(B5:C5)" } as ExcelJS.CellFormulaValue;
    },
  },
  {
    ...{ what: "a colour by a rule for one pupil", error: "RULED_IN_PART" },
    // The rule holds for D4 alone, so row 4 differs from the other rows.
    change: (sheet) =>
      sheet.addConditionalFormatting({
        ref: "D4",
        rules: [
          { type: "cellIs", operator: "lessThan", formulae: [60], priority: 1, style: { fill: YELLOW } },
        ],
      }),
  },
])("nothing is sorted with $what", async ({ range = "A3:E7", by = "总分", change, error, told = {} }) => {
  const { file, set } = await marks(change);
  const before = readFileSync(file);
  expect(await set({ [`期中!${range}`]: { sortBy: by, order: "down" } })).toMatchObject({
    error,
    ...told,
  });
  expect(readFileSync(file)).toEqual(before);
});

test("rows written anew in another order name the remarks and colours that stayed", async () => {
  const { set } = await marks();
  // Plain writing swaps the names and marks of rows 3 and 4 but moves neither remarks nor fills,
  // so B4 keeps a remark that was about 黄欣怡 beside the name 张伟.
  const swapped = [
    ["黄欣怡", "缺考"],
    ["张伟", 60],
  ];
  expect(await set({ "期中!A3": swapped })).toMatchObject({
    remarksToCheck: ["期中!B4"],
    looksToCheck: expect.arrayContaining(["期中!B3", "期中!B4"]),
  });
  // A corrected mark is no other pupil's, nor is a word that two have had, or a second entry.
  for (const cells of [
    { "期中!B4": 75 },
    { "期中!A3": [["王小明", "缺考"]], "期中!B4": 75 },
    { "期中!A4": [["黄欣怡", "缺考"]], "期中!A9": [["黄欣怡", 75]] },
  ]) {
    // Each case gets a workbook of its own, so that no write is judged against the one before.
    const answer = await (await marks()).set(cells);
    expect(answer).not.toHaveProperty("remarksToCheck");
    expect(answer).not.toHaveProperty("looksToCheck");
  }
  // Who moves down leaves the remark in the emptied row.
  const moved = await (await marks()).set({ "期中!A4": [[null, null]], "期中!A6": [["黄欣怡", "缺考"]] });
  expect(moved).toMatchObject({ remarksToCheck: ["期中!B4"] });
});

test("a row that was emptied is shown as such, though its formulas give 0", async () => {
  const { set } = await marks((sheet) => {
    // D7 keeps its 0, so the row still counts as filled and is the last of the former rows.
    // Without a name it ties with the empty row 6, and rows that tie keep their order, so it stays
    // in row 7.
    for (const place of ["A7", "B7", "C7", "E7"]) sheet.getCell(place).value = null;
    sheet.getCell("D7").value = { formula: "SUM(B7:C7)", result: 0 };
  });
  expect(await set({ "期中!A3:E7": { sortBy: "姓名", order: "up" } })).toMatchObject({
    formerFirstAndLast: expect.objectContaining({ "期中!A7": "(empty)" }),
  });
});
