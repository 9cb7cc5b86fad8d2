/*
 * Runs the commands that convert and render documents on small workbooks and checks what they
 * answer and what the pages show. The workbooks are written to scratch folders with ExcelJS,
 * LibreOffice makes the pages, and the PDF is opened again to find its texts and their positions.
 * Most of the tests share one list whose columns are too narrow, which `customersList` builds anew
 * for each of them. Where soffice is missing, the tests are skipped.
 */
import { copyFileSync, readFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { renderDocument } from "../render-document.ts";
import { madeWorkbook } from "../testing/made-workbook.ts";

const HEAD = ["姓名", "身份证号", "入职日期", "家庭住址", "加班费", "电话", "备注"];
const ADDRESS = "浙江省杭州市西湖区和平社区文化路一百二十号3幢2单元1204室朝南的那一套";
/**
 * The long number is a string, since a spreadsheet keeps only 15 digits of a number. The telephone
 * number is a real number, so it shows as ### where it does not fit, while a text is cut off.
 */
const ROW = ["张伟明", "330106198001011234", new Date("2020-12-12"), ADDRESS, 1234567.5, 13800001111, "已交"];

/**
 * The title is in row 1, the headers in row 2, the same person in rows 3 and 4, and whatever a
 * test adds begins in row 5.
 */
async function customersList(...more: string[][]) {
  const cwd = scratchFolder();
  const book = new ExcelJS.Workbook();
  const list = book.addWorksheet("人员");
  list.addRows([["物业公司人员一览表，请在五号以前核对"], HEAD, ROW, ROW.slice(0, 6), ...more]);
  // The columns exist only once the rows have been added. At 9 characters, the amount 1,234,567.50
  // with its 12 does not fit.
  for (const column of list.columns) column.width = 9;
  list.getColumn(3).numFmt = "yyyy年mm月dd日";
  list.getColumn(5).numFmt = "#,##0.00";
  for (const row of [3, 4]) list.getRow(row).height = 15;
  await book.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  return {
    at: (name: string) => path.join(cwd, name),
    // The line is split at each space, so file names here must not contain one. The command has to
    // print JSON and nothing else.
    run: async (command: typeof convertDocument, line: string) =>
      JSON.parse((await runCommand(command, { cwd, args: line.split(" "), env: process.env })).stdout),
  };
}

test.skipIf(lacksPrograms("soffice"))(
  "a list with narrow columns can be read whole in its PDF, and stays as it is itself (needs LibreOffice)",
  async () => {
    const { at, run } = await customersList();
    const before = readFileSync(at("a.xlsx"));
    await run(convertDocument, "a.xlsx old.xls");
    copyFileSync(at("old.xls"), at("old.et"));
    for (const name of ["a.xlsx", "old.et"]) {
      expect(await run(convertDocument, `${name} ${name}.pdf`)).toMatchObject({
        columnsWidened: {
          columns: ["人员: B, C, D, E, F"],
          note: expect.stringContaining("in the PDF only"),
        },
      });
      const { document } = await openPdf(readFileSync(at(`${name}.pdf`)));
      const { items } = await (await document.getPage(1)).getTextContent();
      // Joined without anything between, because a text in several lines comes as several items.
      const text = items.map((item) => ("str" in item ? item.str : "")).join("");
      const cells = ["330106198001011234", "2020年12月12日", ADDRESS, "1,234,567.50", "13800001111"];
      // Three pieces mean that a text occurs twice, once for each of the rows 3 and 4. A text that
      // is lost is missing from the list, so a failure names it.
      expect([document.numPages, ...cells.filter((cell) => text.split(cell).length === 3)]).toEqual([
        1,
        ...cells,
      ]);
      await document.destroy();
    }
    expect(readFileSync(at("a.xlsx"))).toEqual(before);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a text that is longer than a row can be high is named, since its PDF lacks the end (needs LibreOffice)",
  async () => {
    // The added row is the fifth, hence B5. Even in the widest column that a text gets, 900
    // characters need more lines than a row can hold.
    const { run } = await customersList(["张伟明", "字".repeat(900), "已交"]);
    expect(await run(convertDocument, "a.xlsx a.pdf")).toMatchObject({
      textsCutOff: { cells: ["人员!B5"], note: expect.stringContaining("Tell the user") },
    });
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "whoever looks at a workbook is told which cells nobody can read on paper (needs LibreOffice)",
  async () => {
    const { run } = await customersList();
    const { tooNarrow } = await run(renderDocument, "a.xlsx");
    // Neighbouring rows are put together as one range. Figures and texts are listed apart, because
    // the first show as ### and the second lose their end.
    expect(tooNarrow).toEqual({
      figuresTooWide: ["人员!C3:C4", "人员!E3:E4", "人员!F3:F4"],
      textsCutOff: ["人员!B3:B4", "人员!D3:D4"],
      note: expect.stringContaining("show as ###"),
    });
    const columns = ["品名", "单位", "单价"].map((header) => ({ header }));
    const made = await madeWorkbook([{ name: "S", heading: "报价", columns, rows: [["话筒", "支", 320]] }]);
    const { stdout } = await runCommand(renderDocument, {
      cwd: made.cwd,
      args: ["a.xlsx"],
      env: process.env,
    });
    // Where everything fits, the key is absent rather than empty.
    expect(JSON.parse(stdout)).not.toHaveProperty("tooNarrow");
    // An older one is not read here, and its pages tell.
    await run(convertDocument, "a.xlsx old.xls");
    expect(await run(renderDocument, "old.xls")).toMatchObject({ shownAsHashes: { pages: [1] } });
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "in a PDF, months have room in a column of the usual width, and all lines in a low row (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const book = new ExcelJS.Workbook();
    const list = book.addWorksheet("S");
    list.addRows([
      ["September", 7],
      ["June", "Field\nYard\nMill"],
    ]);
    list.getCell("B2").alignment = { wrapText: true };
    // Room for one line, although B2 has three.
    list.getRow(2).height = 15;
    await book.xlsx.writeFile(path.join(cwd, "a.xlsx"));
    const { stdout } = await runCommand(convertDocument, {
      ...{ cwd, args: ["a.xlsx", "a.pdf"], env: process.env },
    });
    // In the workbook's own typeface, the column is wide enough.
    expect(JSON.parse(stdout)).not.toHaveProperty("columnsWidened");
    const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    const { items } = await (await document.getPage(1)).getTextContent();
    await document.destroy();
    const [month, field] = ["September", "Field"].map((text) => {
      const found = items.flatMap((item) => ("str" in item && item.str === text ? item : []))[0];
      // The last two numbers of the matrix are the position on the page. A text that is not found
      // counts as 0, and then one of the comparisons below fails.
      const [x = 0, y = 0] = found?.transform.slice(4) ?? [];
      return { x, y, end: x + (found?.width ?? 0) };
    });
    expect(month?.end).toBeLessThan(field?.x ?? 0);
    // In a PDF, y grows upwards, so the first line of B2 has to be lower than the month in row 1.
    expect(field?.y).toBeLessThan(month?.y ?? 0);
  },
);
