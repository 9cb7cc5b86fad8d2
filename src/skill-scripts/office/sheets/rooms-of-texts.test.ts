/*
 * Changes cells of workbooks on disk through the `setCells` command, and checks in the saved file
 * how a longer text gets its room, or in the command's answer whether it is named as cut off. Each
 * test begins with an "a.xlsx" in a folder of its own. `changed` then applies one set of changes
 * to it and reads it again, so that several calls build on each other and their order counts.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { textWidth } from "../look.ts";
import { madeWorkbook } from "../testing/made-workbook.ts";
import { setCells } from "./set-cells.ts";

/** The first sheet of "a.xlsx" with these changes, and what the agent is told. */
async function changed(cwd: string, changes: object) {
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const workbook = await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"));
  const [sheet] = workbook.worksheets;
  if (!sheet) throw new Error("The workbook has no sheet.");
  // A column without a width of its own counts as 0 here, and adds nothing to the sum.
  const widths = sheet.columns.map(({ width = 0 }) => width);
  return { told: JSON.parse(stdout), sheet, widths, width: widths.reduce((sum, one) => sum + one, 0) };
}

const amounts = ["现金", "微信", "支付宝", "合计"].map((header) => ({ header, format: "decimal" }));

test.each([
  [
    "in one line, where the page has room",
    ["早班", "晚班"].map((header) => ({ header })),
    ["小芳", "小军"],
    1,
  ],
  ["in lines, where its letters would get small", amounts, [3812, 5880.5, 771, 10463.5], 2],
])("a longer title of a printed list stands whole: %s", async (_, columns, row, lines) => {
  const sheets = [
    { name: "S", heading: "值班表", columns: [{ header: "日期" }, ...columns], rows: [["4日", ...row]] },
  ];
  const { cwd } = await madeWorkbook(sheets);
  const title = lines === 1 ? "美兰文具店1月值班表" : "美兰文具店2026年下半年收入（现金、微信、支付宝）";
  const { told, sheet, width } = await changed(cwd, { A1: title });
  // A missing size becomes 0, which gives 0 lines below and so fails the test.
  const { size = 0 } = sheet.getCell("A1").font;
  // Widths count in letters of 10 points, so a title in larger ones takes size / 10 times its
  // width.
  expect(Math.ceil((textWidth(title) * size) / 10 / width)).toBe(lines);
  expect(sheet.getRow(1).height).toBeGreaterThan(1.5 * size * lines);
  // Room for just these lines: at 16 points, two of them need more than 48 points and less than
  // 72.
  expect(sheet.getRow(1).height).toBeLessThan(1.5 * size * (lines + 1));
  expect(told).not.toHaveProperty("textsCutOff");
});

test("the heading of a section runs across its list when it is changed, or put in with its entries", async () => {
  const columns = [{ header: "品名" }, { header: "数量", format: "integer" }, { header: "打勾", width: 8 }];
  const rows = [
    { section: ["红星幼儿园，周一送"] },
    ["彩纸", 5],
    { section: ["镇卫生院，周二送"] },
    ["剪刀", 20],
  ];
  const { cwd, workbook } = await madeWorkbook([{ name: "S", heading: "送货单", columns, rows }]);
  const before = workbook.worksheets[0]?.columns.map(({ width }) => width);
  const long = "老李五金店，周四上午送到镇政府对面的新仓库";
  await changed(cwd, { A3: "红星幼儿园，周二送" });
  // Two rows go in at row 5, which moves the section that stood there to row 7, where the next
  // change finds it.
  await changed(cwd, { A5: { insert: [["老李五金店，周四送"], ["胶水", 1]] } });
  const { sheet, widths } = await changed(cwd, { A7: long });
  expect(widths).toEqual(before);
  // Row 3 was made with the list and row 5 was inserted, and both must look the same, even in the
  // empty cell at the end.
  const looks = [3, 5].map((row) => [
    sheet.getRow(row).height,
    ...["A", "B", "C"].map((column) => sheet.getCell(`${column}${row}`).style),
  ]);
  expect(looks[1]).toEqual(looks[0]);
  expect(sheet.getCell("A3").alignment.wrapText).toBeUndefined();
  // What is longer than the list has several lines across it.
  expect([sheet.getCell("C7").master.address, sheet.getCell("A7").alignment.wrapText]).toEqual(["A7", true]);
});

test("in somebody's own sheet, a text is named that is longer than its merged cells, and none that these hold", async () => {
  const book = new ExcelJS.Workbook();
  const sheet = book.addWorksheet("S");
  for (const [cells, wrapText] of [
    ["A1:D1", false],
    ["A2:D2", true],
    ["A3:D6", true],
  ] as const) {
    sheet.mergeCells(cells);
    sheet.getCell(cells.slice(0, 2)).alignment = { wrapText };
  }
  sheet.getCell("E1").value = "No. 7";
  const cwd = scratchFolder();
  await book.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  const [short, long] = [
    "Costs of the summer trip",
    "Costs of the summer trip to the lake with both classes",
  ];
  expect((await changed(cwd, { A1: short, A2: short, A3: long })).told).not.toHaveProperty("textsCutOff");
  // A1 and A2 have one row each, so wrapping does not help A2. A3 has four rows, but 216
  // characters across four columns of about 9 need at least six lines.
  const { told, widths } = await changed(cwd, { A1: long, A2: long, A3: long.repeat(4) });
  expect(told.textsCutOff).toEqual(["S!A1:A3"]);
  // Nor may a column be widened to make the texts fit.
  expect(Math.max(0, ...widths)).toBeLessThan(10);
});
