/*
 * Checks that a workbook with Chinese text keeps Chinese dates while the commands run under an
 * English locale. Each format goes into one row twice, as the number format of a date and inside a
 * `TEXT` formula. The file is first converted to PDF, whose first page must show the texts, and
 * then recalculated in place, so that column 2 can be read back.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { pagesOf } from "../pdf/page-ends.ts";
import { recalculate } from "./recalculate.ts";

const DAY = new Date("2027-01-02");
/** As a Chinese Excel shows that day. */
const SHOWN: readonly [format: string, shown: string][] = [
  ['m"月"d"日" aaaa', "1月2日 星期六"],
  ['"周"aaa', "周六"],
  ['e"年"m"月"', "2027年1月"],
  ["mm-dd-yy", "2027-1-2"],
  ["mmmm d, yyyy", "January 2, 2027"],
  ["[$-411]aaaa", "土曜日"],
  ['[$-404]e"年"', "116年"],
  ["[$-401]dddd", "السبت"],
];

test.skipIf(lacksPrograms("soffice"))(
  "dates of a Chinese workbook come out in Chinese and by the usual calendar on any computer, in a PDF and in results (needs LibreOffice)",
  async () => {
    // Quotes inside the formula's own quoted text would end it, so the code goes in without them:
    // `"周"aaa` becomes `周aaa`.
    const cwd = scratchFolder();
    const workbook = new ExcelJS.Workbook();
    const sheet = workbook.addWorksheet("1月");
    for (const [format] of SHOWN) {
      const code = format.replaceAll('"', "");
      const row = sheet.addRow([DAY, { formula: `TEXT(DATE(2027,1,2),"${code}")` }]);
      row.getCell(1).numFmt = format;
    }
    // The second text tells the order of day and month: read with the month first it is 2 January,
    // 46389, and with the day first it would be 1 February, 46419.
    for (const text of ["2027年1月2日", "1/2/2027"])
      sheet.addRow([text, { formula: `DATEVALUE("${text}")` }]);
    sheet.getColumn(1).width = 30;
    const file = path.join(cwd, "a.xlsx");
    await workbook.xlsx.writeFile(file);
    const env = { ...process.env, LC_ALL: "en_US.UTF-8" };
    const { stdout } = await runCommand(convertDocument, { cwd, args: ["a.xlsx", "a.pdf"], env });
    const [page] = await pagesOf(readFileSync(JSON.parse(stdout).output));
    for (const [, shown] of SHOWN) expect(page?.text).toContain(shown);
    await runCommand(recalculate, { cwd, args: ["a.xlsx"], env });
    const computed = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("1月");
    // The two zeros only lengthen the list by the `DATEVALUE` rows, which follow the formats.
    const results = [...SHOWN, 0, 0].map((_, index) => computed?.getCell(index + 1, 2).result);
    // As a format in words, the usual one of the computer is a fixed one.
    expect(results).toEqual([
      ...SHOWN.map(([format, shown]) => (format === "mm-dd-yy" ? "01-02-27" : shown)),
      ...[46_389, 46_389],
    ]);
  },
);
