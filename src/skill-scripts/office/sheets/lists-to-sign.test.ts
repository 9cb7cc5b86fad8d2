/*
 * Checks how sheets are laid out for paper: the direction of the page, its scale, column widths,
 * row heights, borders and alignment, judged by what a person has to read, sign, tick or write on
 * it. Tests describe sheets as plain objects, have madeWorkbook turn them into a workbook, and
 * read the page setup and cells back. Sizes on paper are the stored ones times the scale. Where
 * only a real page can tell, LibreOffice turns the file into a PDF, whose pages or text positions
 * are checked. With a heading, row 1 holds it, row 2 the column headers, and the data start in row
 * 3.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { madeWorkbook } from "../testing/made-workbook.ts";
import { setCells } from "./set-cells.ts";

/** In points, of a page on its side between the usual margins. */
const [WIDTH, HEIGHT] = [741, 487];
/** Of a column, for each character, as Excel has it. */
const CHARACTER = 5.25;

test("a wide list leaves hands the rest of its one page", async () => {
  // Cells under "Name" and "Pay" are filled, and the others are null. These stand for the places
  // where somebody writes by hand.
  const list = (name: string, heads: readonly string[], lines: number) => ({
    ...{ name, heading: name, lines, columns: heads.map((header) => ({ header })) },
    rows: Array.from({ length: 18 }, () =>
      heads.map((head) => (head === "Name" ? "Ann Lee" : /^Pay/.test(head) ? "1,250.00" : null)),
    ),
  });
  // "Days" gets 32 columns, a name and 31 days, while the other two have 12: a name, ten amounts
  // and a signature.
  const days = Array.from({ length: 31 }, (_, day) => `${day + 1}`);
  const wages = ["Name", ...days.slice(0, 10).map((one) => `Pay ${one}`), "Signature"];
  const sheets = [list("Days", ["Name", ...days], 1), list("Wages", wages, 1), list("High rows", wages, 2)];
  const { workbook } = await madeWorkbook(sheets);
  for (const worksheet of workbook.worksheets) {
    const { name, pageSetup } = worksheet;
    const width = worksheet.columns.reduce((sum, column) => sum + CHARACTER * (column.width ?? 0), 0);
    const heights = Array.from({ length: 20 }, (_, row) => worksheet.getRow(row + 1).height ?? 0);
    // A sheet wider than the page is shrunk to its width, and a narrower one is not enlarged. At
    // 988 points wide, the factor is 741 / 988 = 0.75, so rows that add up to 600 points print 450
    // high. That lies between the limits of 389.6 (0.8 * 487) and 487.
    const printed = Math.min(1, WIDTH / width) * heights.reduce((sum, height) => sum + height);
    expect([name, pageSetup.orientation, printed > 0.8 * HEIGHT, printed <= HEIGHT]).toEqual([
      name,
      "landscape",
      true,
      true,
    ]);
  }
  expect(workbook.getWorksheet("Wages")?.columns.at(-1)?.width).toBeGreaterThanOrEqual(18);
});

test("no word breaks in the heading of a narrow column for ticks", async () => {
  // The three middle columns all ask for a width of 8. "First aid" can break at its space and the
  // Chinese heading between its characters, so both keep it. "Extinguisher" is one word of twelve
  // letters, so its column has to become wider than was asked.
  const columns = ["Bus", "First aid", "Extinguisher", "灭火器检查", "Missing"].map((header, index) => ({
    header,
    ...([1, 2, 3].includes(index) && { width: 8 }),
  }));
  const { workbook } = await madeWorkbook([{ name: "S", heading: "Bus check", columns, rows: [["237"]] }]);
  const [, aid, extinguisher = 0, chinese] = workbook.worksheets[0]?.columns.map(({ width }) => width) ?? [];
  expect([aid, extinguisher > 12, chinese]).toEqual([8, true, 8]);
});

test("on a full page, amounts leave their spare room to who signs, and figures keep off the lines", async () => {
  const amounts = (width?: number) =>
    ["入股（元）", "土地（亩）", "折股（元）", "分红（元）"].map((header) => ({
      header,
      format: "decimal",
      total: "sum",
      width,
    }));
  // The sheets differ in the width asked for and in the last amount. In 12 characters, 3191.49
  // leaves room for an indent, while 1213191.49 takes ten even before any separators.
  const list = (name: string, width?: number, amount = 3191.49) => ({
    ...{ name, heading: "分红签字表" },
    columns: [{ header: "序号" }, { header: "姓名" }, ...amounts(width), { header: "签字" }],
    rows: ["曹立新", "林建国"].map((person, index) => [index + 1, person, 5000, 2.5, 7500, amount]),
  });
  const { workbook } = await madeWorkbook([list("Free"), list("Wide", 12), list("Narrow", 12, 1213191.49)]);
  const [free, ...given] = workbook.worksheets;
  const widths = free?.columns.map(({ width = 0 }) => width) ?? [];
  expect(widths.at(-1)).toBeGreaterThanOrEqual(18);
  // On an upright page 487 points lie between the margins. 92 characters take 92 * 5.25 = 483 of
  // them, so the widened column for signatures must not push the table over the edge.
  expect(widths.reduce((sum, width) => sum + width)).toBeLessThanOrEqual(92);
  // F3 is the last amount of the first person. Its indent keeps the figure off the line of the
  // column, and is given up where the figure needs the whole width.
  expect(given.map((sheet) => sheet.getCell("F3").alignment.indent)).toEqual([1, undefined]);
  // The box in which somebody signs for the sum is closed.
  expect(free?.getCell("G5").border.bottom).toBeDefined();
});

test("a page is turned for those who write on it, where it has too little room for them else", async () => {
  const columns = ["读者证号", "姓名", "书名", "地址", "联系结果"].map((header) => ({ header }));
  // There are four values for five columns. The last column, for the outcome of a call, stays
  // empty and is the one to write in.
  const row = ["QT020180", "黄佳宁", "《平凡的世界（第二部）》典藏版全套", "滨河路148号11栋1278"];
  // `more` is spread last, so that a sheet can replace the columns and rows as well as add an
  // orientation.
  const list = (name: string, more = {}) => ({
    ...{ name, heading: "逾期图书联系表", columns, rows: Array.from({ length: 79 }, () => row), ...more },
  });
  const narrow = { columns: columns.slice(1), rows: Array.from({ length: 79 }, () => row.slice(1)) };
  const sheets = [list("Full"), list("Asked", { orientation: "portrait" }), list("Narrow", narrow)];
  const { workbook } = await madeWorkbook(sheets);
  const pages = workbook.worksheets.map(({ pageSetup }) => pageSetup.orientation);
  // Five columns leave too little to write in on an upright page, so "Full" is turned. An
  // orientation that was asked for stands, and without the column of card numbers there is room
  // enough upright.
  expect(pages).toEqual(["landscape", "portrait", "portrait"]);
  expect(workbook.getWorksheet("Full")?.getColumn(5).width).toBeGreaterThan(30);
});

test("the months of a rota look alike, whether or not one of them has a remark", async () => {
  const month = (name: string, remark: string | null) => ({
    ...{ name, heading: `总馆前台值班表（${name}）` },
    columns: ["日期", "值班一", "值班二", "备注"].map((header) => ({ header })),
    rows: Array.from({ length: 20 }, (_, day) => [`${day + 1}日`, "吴敏", "陈雨", day === 3 ? remark : null]),
  });
  const looksOf = async (...remarks: (string | null)[]) => {
    const { workbook, told } = await madeWorkbook(remarks.map((one, index) => month(`${index + 1}月`, one)));
    // A line to the left of B5, a cell in the middle of the table, tells whether the sheet is
    // ruled for handwriting.
    return [...workbook.worksheets.map((sheet) => Boolean(sheet.getCell("B5").border?.left)), told.toFillIn];
  };
  // The remark in the first month also keeps the second from being ruled, though its own column is
  // empty. Only when the column is empty in both months do both get lines, and the answer then
  // names both columns as ones to fill in.
  expect(await looksOf("调休上班", null)).toEqual([false, false, undefined]);
  expect(await looksOf(null, null)).toEqual([true, true, ["1月!备注", "2月!备注"]]);
});

test("a list is laid out for the letters that the longest of its series leaves it, and no heading above amounts breaks for larger ones", async () => {
  const list = (name: string, count: number, last: string, cell: string | number = "陈雨") => ({
    ...{ name, heading: `2026年第四季度前台统计（${name}合计，人次）` },
    columns: ["类别", "10月", "11月", last].map((header) => ({ header })),
    rows: Array.from({ length: count }, () => ["文学", cell, cell, cell]),
  });
  const looksOf = async (...sheets: object[]) =>
    (await madeWorkbook(sheets)).workbook.worksheets.map((sheet) => ({
      ...{ scale: sheet.pageSetup.scale, isInOneLine: sheet.getRow(1).height === 28.8 },
    }));
  const names = list("滨河馆", 5, "合计");
  const sheets = [list("城东馆", 5, "12月"), list("总馆", 40, "12月"), names, list("三馆", 5, "全年", 1687)];
  const [short, , alone, amounts] = await looksOf(...sheets);
  // The sheet of 5 rows gets 107 percent, for its companion has 40 rows. The one with another last
  // header has 5 rows too, but its scale is the same as when it is made by itself, and above 125.
  expect([short, amounts?.isInOneLine]).toEqual([{ scale: 107, isInOneLine: true }, true]);
  expect([alone]).toEqual(await looksOf(names));
  expect(alone?.scale).toBeGreaterThan(125);
});

test("where nobody signs, amounts keep the room for larger ones", async () => {
  const amounts = Array.from({ length: 7 }, (_, index) => ({ header: `Sum ${index}`, format: "decimal" }));
  const rows = [["Ann Lee", ...amounts.map(() => 300.5)]];
  const { workbook } = await madeWorkbook([{ name: "S", columns: [{ header: "Name" }, ...amounts], rows }]);
  // Seven columns of 12 characters take 7 * 12 * 5.25 = 441 points. The figures here have only a
  // few digits, so a width of 12 is room kept for larger ones; no column for signatures claims it.
  expect(workbook.getWorksheet("S")?.getColumn(2).width).toBeGreaterThanOrEqual(12);
});

const NAMES = ["No.", "Pupil"];
/**
 * Signature and Telephone get no values in the lists below, which makes them the columns to write
 * in.
 */
const TO_SIGN = [...NAMES, "Signature", "Telephone"];

test("a list to sign keeps to one page where it can be read, and leaves the rest of its width to hands", async () => {
  const list = (name: string, heads: readonly string[], count: number) => ({
    ...{ name, heading: name, columns: heads.map((header) => ({ header })) },
    rows: Array.from({ length: count }, (_, index) =>
      heads.map((head) => (head === "No." ? index + 1 : head === "Pupil" ? "Ann Lee" : null)),
    ),
  });
  const sheets = [
    list("A little too long", TO_SIGN, 44),
    list("Short", TO_SIGN, 20),
    list("Two pages", TO_SIGN, 60),
    list("For the door", NAMES, 40),
    list("To search in", NAMES, 70),
    list("Two blocks", [...NAMES, ...NAMES], 20),
  ];
  const { workbook } = await madeWorkbook(sheets);
  // With fitToPage set, Excel goes by the number of pages and not by the scale, so the scale is
  // shown only where it counts. The third column is the one for signatures, and a sheet with just
  // two columns counts as 0 wide there.
  const seen = workbook.worksheets.map(({ pageSetup, autoFilter, columns }) => ({
    scale: pageSetup.fitToPage ? "as wide as the page" : pageSetup.scale,
    hasFilter: Boolean(autoFilter),
    hasRoom: (columns[2]?.width ?? 0) > 20,
  }));
  const fitted = "as wide as the page";
  // 44 lines are a little too many, so the letters shrink to 82 percent to keep one page, while 60
  // lines are left to run on. Only the list of 70 names with nothing to sign gets a filter. In
  // "Two blocks" the third column is the second "No.", so it needs no room, and 20 lines can grow
  // to 192 percent.
  expect(seen).toEqual([
    { scale: 82, hasFilter: false, hasRoom: true },
    { scale: fitted, hasFilter: false, hasRoom: true },
    { scale: fitted, hasFilter: false, hasRoom: true },
    { scale: fitted, hasFilter: false, hasRoom: false },
    { scale: fitted, hasFilter: true, hasRoom: false },
    { scale: 192, hasFilter: false, hasRoom: false },
  ]);
});

test("the letters of a short list grow only where people have room to write, or tick", async () => {
  const list = (name: string, toFillIn: string, more = {}) => ({
    ...{ name, heading: `家属会${name}`, ...more },
    columns: `老人 房间 ${toFillIn}`.split(" ").map((header) => ({ header })),
    rows: Array.from({ length: 12 }, () => ["赵桂兰", "201"]),
  });
  const toWrite = "家属 关系 电话 时间 签名";
  const sheets = [
    list("Free", toWrite),
    list("Upright", toWrite, { orientation: "portrait" }),
    list("Ticks", "一 二 三 四 五 六 日"),
    list("Many", "家属 电话 时间 件数 付款 签名", { orientation: "portrait" }),
    {
      ...list("Calls", "电话 他们说什么"),
      rows: Array.from({ length: 8 }, () => ["司马桂兰、欧阳建国", "201", "13655502967"]),
    },
  ];
  const { workbook } = await madeWorkbook(sheets);
  // Measures the fifth column, or the last where there are fewer, as for "Calls". A character of
  // 5.25 points is about 0.19 cm, at 28.35 points to the centimetre. A column of 14 at 130 percent
  // thus prints 0.19 * 130 * 14 / 100 = 3.46 cm wide, just over the limit for "Free".
  const [free, upright, ticks, many, calls] = workbook.worksheets.map(
    ({ pageSetup: { scale = 100 }, columns }) => ({
      ...{
        scale,
        centimetres: (0.19 * scale * (columns[Math.min(4, columns.length - 1)]?.width ?? 0)) / 100,
      },
    }),
  );
  expect(free?.centimetres).toBeGreaterThan(3.4);
  expect(upright?.centimetres).toBeGreaterThan(2.6);
  expect(ticks?.scale).toBeGreaterThan(120);
  expect(many?.centimetres).toBeGreaterThan(2.3);
  expect(calls?.centimetres).toBeGreaterThan(5);
});

const PROJECTS = ["Volcano", "Simple circuit", "Water from sand", "Model of a heart", "Rainbow"];

// `centimetres` is the least width of the first column to write in, `letters` the least scale, and
// `ofPage` the least share of the page's height that the five rows take. Who only ticks gets
// larger letters instead of more height.
test.each([
  { who: "judges", toFillIn: ["Remarks", "Advice", "Mark out of 20"], centimetres: 6.5 },
  { who: "a head who interviews", toFillIn: ["Opinion", "Out of 10"], centimetres: 6.5 },
  { who: "parents", toFillIn: ["What was good?", "What was not?", "What next?"], centimetres: 6 },
  { who: "whoever ticks", toFillIn: ["Done"], centimetres: 5, letters: 125, ofPage: 0.4 },
])(
  "$who has what is left of the page to write in, in width and height, and a mark takes no more than it needs",
  async ({ toFillIn, centimetres, letters = 100, ofPage = 0.6 }) => {
    const columns = ["Project", "Class", ...toFillIn].map((header) => ({ header }));
    const rows = PROJECTS.map((project) => [project, "4-1"]);
    const { workbook, told } = await madeWorkbook([{ name: "S", heading: "Fair", columns, rows }]);
    const [sheet] = workbook.worksheets;
    const { scale = 100, orientation } = sheet?.pageSetup ?? {};
    // Project and Class come first, so the columns to fill in start at the third.
    const widths = toFillIn.map(
      (_, index) => (0.19 * scale * (sheet?.getColumn(index + 3).width ?? 0)) / 100,
    );
    const [forWords = 0, last = 0] = [widths[0], widths.at(-1)];
    expect(forWords).toBeGreaterThan(centimetres);
    // A digit in the last header marks it as a column for a mark, which must be less than half as
    // wide as the first one for words. Without a digit it must not be that narrow. With "Done"
    // alone, both are the same column, so the comparison is false as it should be.
    expect(last < forWords / 2).toBe(/\d/.test(toFillIn.at(-1) ?? ""));
    expect(scale).toBeGreaterThanOrEqual(letters);
    const height = rows.reduce((sum, _, row) => sum + (sheet?.getRow(row + 3).height ?? 0), 0);
    // The constants are those of a page on its side, so an upright one is WIDTH high. Five rows of
    // 60 points at 120 percent print 360 high, which is 0.74 of the 487 on a turned page.
    const page = orientation === "landscape" ? HEIGHT : WIDTH;
    expect((scale * height) / 100 / page).toBeGreaterThan(ofPage);
    expect(told.toFillIn).toHaveLength(toFillIn.length);
  },
);

const TICKS = { header: "Done", width: 8 };
const COUNTS = ["A", "B", "Books", "Sum"].map((header) => ({ header, format: "integer", total: "sum" }));
/**
 * Eight values for the nine columns of the deliveries with sums, so that "Done" stays empty.
 * Without the first, seven remain for the eight columns of those to sign for, and the signature
 * stays empty.
 */
const ORDER = ["Block 3", "1203", "Ann Lee", 0, 1, 0, 168, "paid 73, 39 to come"];

// The number at the end of each case is the scale that has to be exceeded. It is lower for the
// deliveries, whose many filled columns take up the width.
test.each([
  ["telephone calls to tick off", ["Firm", "Who", "Telephone", TICKS], ["Quill", "Lin", "13800001111"], 170],
  ["deliveries with sums", ["Where", "Room", "Who", ...COUNTS, "Paid", TICKS], ORDER, 130],
  ["deliveries to sign for", ["Room", "Who", ...COUNTS, "Paid", "Signature"], ORDER.slice(1), 120],
  ["a week's pills", ["Pill", ...Array(7).fill({ ...TICKS, width: 6 })], ["Calcium"], 170],
  ["pupils who sign", ["م", "اسم الطالب", "الصف", "التوقيع"], ["1", "ريان سامي", "سادس أ"], 150],
  ["guests who sign", ["No.", "Name", "Signature", "Telephone"], ["1", "Ann Lee"], 180],
])(
  "a short list of %s has letters as large as either side of its page allows, and no rows much higher than these",
  async (_, heads, row, least) => {
    const columns = heads.map((head) => (typeof head === "string" ? { header: head } : head));
    const rows = Array.from({ length: 5 }, () => row);
    const { workbook } = await madeWorkbook([{ name: "S", heading: "送货单", columns, rows }]);
    const [sheet] = workbook.worksheets;
    const scale = sheet?.pageSetup.scale ?? 0;
    expect(scale).toBeGreaterThan(least);
    // Row 4 is the second line of data. A height of 30 points at 180 percent prints as 54 points,
    // and 54 / 28.35 is 1.9 cm: enough for a hand, yet below the limit of 2.6 where rows would
    // look empty.
    const centimetres = ((sheet?.getRow(4).height ?? 0) * scale) / 100 / 28.35;
    expect(centimetres).toBeGreaterThan(1);
    expect(centimetres).toBeLessThan(2.6);
  },
);

test("a list to read from behind the counter has large letters, also with an empty column for remarks", async () => {
  const columns = ["客户", "联系人", "电话", "邮箱", "备注"].map((header) => ({ header, format: "text" }));
  const rows = Array.from({ length: 7 }, () => ["阳光托管班", "小林", "13666601123", "zhang@example.test"]);
  const { workbook } = await madeWorkbook([{ name: "S", heading: "客户电话", columns, rows }]);
  const [sheet] = workbook.worksheets;
  const scale = sheet?.pageSetup.scale ?? 0;
  expect(scale).toBeGreaterThan(130);
  // At 130 percent the column for remarks needs more than 20 characters to be over 5 cm wide.
  // Large letters must not be won by squeezing it.
  expect((0.19 * scale * (sheet?.getColumn(5).width ?? 0)) / 100).toBeGreaterThan(5);
});

test("beside two columns for words, a mark's heading has two lines, and that of the sheet one where it fits", async () => {
  const list = (heading: string, heads: string, row: readonly string[], count: number) => ({
    ...{ name: heading.slice(0, 9), heading },
    columns: [...heads.split(", "), "العلامة من 10"].map((header) => ({ header })),
    rows: Array.from({ length: count }, () => row),
  });
  const pupil = ["12", "سند سامر أبو رمان", "3-1"];
  const { workbook } = await madeWorkbook([
    list("ورقة التحكيم", "م, اسم الطالب, الصف, ملاحظة عن القصة, اقتراح للطالب", pupil, 12),
    list("مقابلات المعلمات – الأحد 3 كانون الثاني", "الوقت, الاسم, رأي المديرة", ["9:00", "هند"], 6),
  ]);
  const [judges, interviews] = workbook.worksheets;
  // The sixth column is the one for the mark, which the helper adds behind the five given. At 12
  // wide it leaves the rest to the two columns for words.
  expect(judges?.getColumn(6).width).toBe(12);
  expect(interviews?.getRow(1).height).toBe(28.8);
  expect(interviews?.pageSetup.scale).toBeGreaterThan(140);
});

// Only the first two cases count as results for a board. The others each have something that
// points to amounts or counts: a total, a currency in the header or in the format, or plain
// figures such as 1687 without a format.
test.each([
  { column: { header: "Time (seconds)", format: "decimal" }, isForBoard: true },
  { column: { header: "Points", format: "integer" }, isForBoard: true },
  { column: { header: "Time (seconds)", total: "average" } },
  { column: { header: "المدفوع (دينار)" } },
  { column: { header: "Paid", format: '0.00 "€"' } },
  { column: { header: "Visitors" }, value: 1687 },
])(
  "results fill the board, and a list of amounts stays among upright pages: $column",
  async ({ column, value = 10.4, isForBoard }) => {
    const columns = [{ header: "Place" }, { header: "Name" }, column, { header: "Medal" }];
    const rows = Array.from({ length: 10 }, (_, row) => [row + 1, "Niall Brannock", value, "Bronze"]);
    const { workbook } = await madeWorkbook([{ name: "S", heading: "Results", columns, rows }]);
    const { orientation, scale = 0 } = workbook.worksheets[0]?.pageSetup ?? {};
    // Each case is checked for one thing only: a scale above 200 for the board, or an upright page
    // for the rest.
    expect(isForBoard ? scale > 200 : orientation === "portrait").toBe(true);
  },
);

test("a list to sign that takes two pages has rows as high as these allow", async () => {
  const columns = NAMES.concat("Signature").map((header) => ({ header }));
  const list = (count: number) => ({
    ...{ name: `${count}`, heading: `Keys ${count}`, columns },
    rows: Array.from({ length: count }, (_, row) => [row + 1, "Ann Lee"]),
  });
  const heights = [];
  for (const count of [50, 68])
    heights.push((await madeWorkbook([list(count)])).workbook.worksheets[0]?.getRow(9).height);
  // The second page is full.
  expect(heights).toEqual([24.625, 19]);
});

test("no long heading makes the letters of a plan for the wall smaller, nor turns one page of a series", async () => {
  // The name is taken from the end of the heading, because the two long ones begin alike and
  // sheets of one workbook need different names.
  const list = (heading: string) => ({
    ...{ name: heading.slice(-9), heading },
    columns: ["Name", "Where", "When"].map((header) => ({ header })),
    rows: Array.from({ length: 10 }, () => ["Niall Brannock", "Car park", "Sat 16:00"]),
  });
  const looksOf = async (...headings: string[]) =>
    (await madeWorkbook(headings.map(list))).workbook.worksheets.map(({ pageSetup }) => pageSetup);
  const [short] = await looksOf("Helpers");
  const long = "Who helps where, 12 to 14 June";
  // Looks at four sheets: the long heading by itself, then a series of three. A short list at 200
  // percent would allow the others to fall to no less than 188.
  for (const look of [...(await looksOf(long)), ...(await looksOf("Helpers", long, `${long}, by the sea`))]) {
    expect(look.orientation).toBe(short?.orientation);
    expect(look.scale).toBeGreaterThan(0.94 * (short?.scale ?? 0));
  }
});

test("a list of marks stays on its page, with averages that can be told apart, and a plan for the wall fills it", async () => {
  const subjects = ["Sums", "Texts", "Shapes", "All"];
  const marks = (name: string, names: string) => ({
    ...{ name, heading: name },
    columns: [
      { header: "No.", format: "integer" },
      { header: "Pupil" },
      ...subjects.map((header) => ({ header, format: "integer", total: "average" })),
    ],
    rows: Array.from({ length: 42 }, (_, index) => [index + 1, names, 32, 23, 21, 76 + (index % 2)]),
  });
  const plan = (name: string, more = {}) => ({
    ...{ name, heading: name, ...more },
    columns: Array.from({ length: 6 }, (_, index) => ({ header: `Row ${index + 1}` })),
    rows: Array.from({ length: 7 }, () => Array.from({ length: 6 }, () => "Ann Lee")),
  });
  const printed = async (sheet: object) => {
    const { workbook } = await madeWorkbook([sheet]);
    const [worksheet] = workbook.worksheets;
    const { orientation, fitToPage, fitToHeight, scale } = worksheet?.pageSetup ?? {};
    // F45 is the average of the last column, below 42 rows that start in row 3. The plans have no
    // such row, so their format is undefined.
    return [worksheet?.getCell("F45").numFmt, orientation, fitToPage ? { pages: fitToHeight } : scale];
  };
  expect(await printed(marks("Marks", "Ann Lee"))).toEqual(["#,##0.0", "portrait", 84]);
  const wide = marks("Wide", "Ann Lee, who came in spring from another school");
  // The long names make the table too wide for a fixed scale, so it is fitted to the width, with a
  // height of one page at most.
  expect(await printed(wide)).toEqual(["#,##0.0", "portrait", { pages: 1 }]);
  expect(await printed(plan("Seats"))).toEqual([undefined, "landscape", 205]);
  expect(await printed(plan("Seats", { orientation: "portrait" }))).toEqual([undefined, "portrait", 217]);
});

const PERIODS = ["عربي", "رياضيات", "إنجليزي", "علوم", "عربي", "رياضة", "فن", "دين"];
const TIMETABLE = {
  ...{ name: "3-2", heading: "جدول الحصص" },
  columns: ["الحصة", "من", "إلى", "الأحد", "الاثنين", "الثلاثاء", "الأربعاء", "الخميس"].map((header) => ({
    header,
  })),
  rows: PERIODS.map((period, row) => [`${row + 1}`, "10:35", "11:20", ...Array(5).fill(period)]),
};

/** A row for each day. */
const WEEK = {
  ...{ name: "3-2", heading: "برنامج الصف 3-2 – الفصل الثاني" },
  columns: "اليوم 8:00 8:45 9:30 10:15 10:40 11:25 12:10".split(" ").map((header) => ({ header })),
  rows: [
    "الأحد عربي عربي رياضيات استراحة علوم دين رياضة",
    "الاثنين رياضيات إنجليزي عربي استراحة فن عربي مكتبة",
    "الثلاثاء إنجليزي عربي رياضيات استراحة حاسوب دين علوم",
    "الأربعاء عربي رياضيات إنجليزي استراحة رياضة عربي موسيقى",
    "الخميس دين عربي رياضيات استراحة إنجليزي علوم نشاط",
  ].map((day) => day.split(" ")),
};

test.each([
  ["periods", TIMETABLE],
  ["days", WEEK],
])(
  "a timetable with a row for each of its %s fills its page, with large letters and with the height that these leave",
  async (_, timetable) => {
    const { workbook } = await madeWorkbook([timetable]);
    const [sheet] = workbook.worksheets;
    const { orientation, scale = 0 } = sheet?.pageSetup ?? {};
    const width = (sheet?.columns ?? []).reduce((sum, column) => sum + CHARACTER * (column.width ?? 0), 0);
    // The week has only seven rows, a heading, the headers and five days. Those missing up to ten
    // count as 0.
    const heights = Array.from({ length: 10 }, (_, row) => sheet?.getRow(row + 1).height ?? 0);
    const height = heights.reduce((sum, one) => sum + one);
    expect(orientation).toBe("landscape");
    expect(scale).toBeGreaterThan(130);
    // The two shares hold together: the table has to print more than 556 of 741 points wide and
    // more than 341 of 487 high. Large letters alone would not do.
    expect((scale * width) / 100 / WIDTH).toBeGreaterThan(0.75);
    expect((scale * height) / 100 / HEIGHT).toBeGreaterThan(0.7);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a plan for the wall stays on its page where a wider typeface takes the place of its own",
  async () => {
    const { cwd } = await madeWorkbook([TIMETABLE]);
    const file = path.join(cwd, "a.xlsx");
    const made = await OfficePackage.open(readFileSync(file), file);
    const styles = await made.text("xl/styles.xml");
    // Puts a wider typeface in place of each font name in the styles, and leaves scale, widths and
    // heights as they were worked out for the first one. Only the spare room on the page can then
    // keep the text on it.
    made.write("xl/styles.xml", styles.replace(/(?<=<name val=")[^"]*/g, "DejaVu Sans"));
    writeFileSync(file, await made.save());
    await runCommand(convertDocument, { cwd, args: ["a.xlsx", "a.pdf"], env: process.env });
    const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    expect(document.numPages).toBe(1);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a list with large letters stays on its page, also with one more column and somebody's remark beside it",
  async () => {
    const list = {
      ...{ name: "S", heading: "Stock", columns: ["Article", "Unit", "Left"].map((header) => ({ header })) },
      rows: Array.from({ length: 28 }, () => ["Glue", "box", 12]),
    };
    const steps = [
      "Sign in",
      "Welcome",
      ...Array(3).fill("Read out who gets a prize, and hand it over"),
      "Tea",
    ];
    const agenda = {
      ...{
        name: "A",
        heading: "Agenda",
        columns: ["Time", "What", "Who", "Where"].map((header) => ({ header })),
      },
      rows: steps.map((step) => ["13:30", step, "Ann Lee", "Hall"]),
    };
    const { cwd, workbook } = await madeWorkbook([list, agenda]);
    const [sheet] = workbook.worksheets;
    expect(sheet?.pageSetup.scale).toBeGreaterThan(100);
    const remark = "Tom says that there are two more boxes in his room, to be fetched on Monday";
    // The table ends at column C, so the remark in E5 stands beside it with an empty column
    // between. It must not widen what is printed.
    writeFileSync(path.join(cwd, "b.json"), JSON.stringify({ "S!E5": remark }));
    await runCommand(setCells, { cwd, args: ["a.xlsx", "b.json", "b.xlsx"] });
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ "S!D2": { insertColumn: ["Shelf", "4"] } }));
    await runCommand(setCells, { cwd, args: ["b.xlsx", "c.json", "c.xlsx"] });
    await runCommand(convertDocument, { cwd, args: ["c.xlsx", "c.pdf"], env: process.env });
    const { document } = await openPdf(readFileSync(path.join(cwd, "c.pdf")));
    // One page for each of the two sheets. A third would mean that the remark, the new column or
    // the long steps of the agenda had spilled over.
    expect(document.numPages).toBe(2);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a rota for the wall stays on its page with another helper and another team",
  async () => {
    const pair = "Ada Marsh\nSid Page";
    const columns = ["Team", "13:00 to 17:00", "16:30 to 20:30"].map((header) => ({ header }));
    const rows = ["Door", "Tickets", "Bar", "Kitchen"].map((team) => [team, pair, pair]);
    const { cwd } = await madeWorkbook([{ name: "S", heading: "Who helps where", columns, rows }]);
    // The first change doubles the names in the last cell of the Kitchen row to four lines. The
    // second adds a fifth team in row 7, right below the table. Both are written into the same
    // file, so the page has to hold them together.
    for (const changes of [{ "S!C6": `${pair}\nKay Irwin\nEli Dyer` }, { "S!A7": [["Lift", pair, pair]] }]) {
      writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
      await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
    }
    await runCommand(convertDocument, { cwd, args: ["a.xlsx", "a.pdf"], env: process.env });
    const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    expect(document.numPages).toBe(1);
    const { worksheets } = await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"));
    // The letters have to stay large after the changes too, so the page may not be kept by
    // shrinking them to a small scale.
    expect(worksheets[0]?.pageSetup.scale).toBeGreaterThan(130);
  },
);

test("an average among other results shows more than the whole figures above it, unless it has a format", async () => {
  const results = ["=AVERAGE(B2:B3)", "=MAX(B2:B3)", { value: "=AVERAGE(B2:B3)", format: "0" }];
  const columns = [{ header: "Pupil" }, { header: "Sums", format: "integer" }];
  const rows = [["Ann", 80], ["Joe", 81], ...results.map((result) => ({ total: ["", result] }))];
  const { workbook } = await madeWorkbook([{ name: "a", columns, rows }]);
  // There is no heading here, so the data are in rows 2 and 3 and the results from row 4 on. The
  // average is 80.5 and gets a decimal, the maximum of 81 needs none, and the last one keeps the
  // "0" it was given.
  const formats = [3, 4, 5, 6].map((row) => workbook.getWorksheet("a")?.getCell(row, 2).numFmt);
  expect(formats).toEqual(["#,##0", "#,##0.0", "#,##0", "0"]);
});

test("whoever signs a whole list has the room for it below its table", async () => {
  const below = ["Paid out by:", "Checked by:", "Date:"];
  const sheetOf = (name: string, heads: readonly string[]) => ({
    ...{ name, heading: name, below, columns: heads.map((header) => ({ header })) },
    rows: Array.from({ length: 20 }, () => heads.map((head) => (head === "Name" ? "Ann Lee" : null))),
  });
  const heads = ["Name", "Signature", "Telephone", "Remarks", "Address"];
  const { workbook } = await madeWorkbook([sheetOf("Wide", heads), sheetOf("Narrow", heads.slice(0, 1))]);
  const [wide = "", narrow = ""] = workbook.worksheets.map((sheet) => {
    // Who sorts the table leaves it where it is.
    expect(sheet.getRow(sheet.rowCount - 1).hasValues).toBe(false);
    return sheet.getCell(sheet.rowCount, 1).text;
  });
  // With five columns the three texts stand side by side in one cell, at least four wide spaces
  // apart. A table of one column is too narrow for that, so they stand below each other with an
  // empty line between.
  expect(wide.split(/\u3000{4,}/)).toEqual(below);
  expect(narrow.split("\n\n")).toEqual(below);
});

test.skipIf(lacksPrograms("soffice"))(
  "on paper, the figures of a column keep one distance from its line",
  async () => {
    const columns = [
      { header: "No.", format: "integer" },
      { header: "Bonus", format: "decimal" },
      { header: "Signature" },
    ];
    const sheets = [{ name: "a", heading: "Bonus", columns, rows: [3, 4, 5].map((one) => [one, 100 * one]) }];
    const { cwd } = await madeWorkbook(sheets);
    await runCommand(convertDocument, { cwd, args: ["a.xlsx", "a.pdf"], env: process.env });
    const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    const { items } = await (await document.getPage(1)).getTextContent();
    // The pattern takes only the figures of the first column, as those of the bonus have more than
    // one digit. In a PDF, transform[4] is where a text starts from the left, so adding its width
    // gives its right edge, here rounded to whole points.
    const ends = items.flatMap((item) =>
      "str" in item && /^[345]$/.test(item.str) ? Math.round(item.transform[4] + item.width) : [],
    );
    expect(ends).toHaveLength(3);
    expect(new Set(ends).size).toBe(1);
  },
);

test("on a plan for the wall, columns of like figures look alike, and none stands at the edge of its colour", async () => {
  const lines = ["7", "12", "45"].map((header) => ({ header, format: "0%" }));
  const rows = ["5:00", "6:00", "7:00"].map((hour) => [hour, 0.74, 0.39, 0.21]);
  const columns = [{ header: "Hour" }, ...lines];
  const { workbook } = await madeWorkbook([{ name: "Wall", heading: "Punctual trips", columns, rows }]);
  const sheet = workbook.getWorksheet("Wall");
  // Takes the header and the first figure of each of the three columns, six looks in all. They are
  // compared as JSON, because a Set would hold equal objects apart.
  const looks = ["B", "C", "D"].flatMap((column) =>
    [2, 3].map((row) => [sheet?.getColumn(column).width, sheet?.getCell(`${column}${row}`).alignment]),
  );
  expect(new Set(looks.map((look) => JSON.stringify(look))).size).toBe(1);
  expect(looks[0]?.[1]).toMatchObject({ horizontal: "center" });
});
