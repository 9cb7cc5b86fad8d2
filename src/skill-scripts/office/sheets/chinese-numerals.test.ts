/*
 * Runs one small workbook through both the PDF conversion and the recalculation, and compares the
 * Chinese amounts each of them yields. The formulas in the table all read A1, so each text beside
 * them holds for 374.5 alone. The PDF is made first, while the formula cells have no stored
 * results yet, so its words have to be computed during the conversion.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { pagesOf } from "../pdf/page-ends.ts";
import { recalculate } from "./recalculate.ts";

/** Of claims and receipts, with what Excel shows for 374.5 in A1. */
const IN_WORDS: readonly [formula: string, shown: string][] = [
  [
    'TEXT(INT(A1),"[DBNum2][$-804]G/通用格式元")&TEXT(MOD(A1,1)*10,"[DBNum2][$-zh-CN]0角整")',
    "叁佰柒拾肆元伍角整",
  ],
  [
    'TEXT(A1,";负")&TEXT(INT(ABS(A1)+0.5%),"[dbnum2]G/通用格式元;;")&TEXT(RIGHT(FIXED(A1),2),"[dbnum2]0角0分;;整")',
    "叁佰柒拾肆元伍角零分",
  ],
  ['SUBSTITUTE(TEXT(ROUND(MAX(A1,0),2),"[DBNum2]"),".","元")&"角"', "叁佰柒拾肆元伍角"],
  // The second place behind the point is empty, which is an error.
  ['NUMBERSTRING(INT(MAX(A1,ABS(0))),2)&IF(ISERROR(NUMBERSTRING(MID(A1,6,1),2)),"元","")', "叁佰柒拾肆元"],
  ['TEXT(A1*10^5,"0!.0,万")', "3745.0万"],
];

test.skipIf(lacksPrograms("soffice"))(
  "amounts in Chinese words come out as Excel writes them, in results and in a PDF (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const workbook = new ExcelJS.Workbook();
    const sheet = workbook.addWorksheet("报销单");
    sheet.addRow([374.5]).getCell(1).numFmt = '[DBNum2][$-804]G/通用格式"元"';
    // The comma divides by a thousand and the point is a plain sign before the last digit: 1234567
    // becomes 1235, shown as 123.5万.
    sheet.addRow([1_234_567]).getCell(1).numFmt = '0!.0,"万"';
    for (const [formula] of IN_WORDS) sheet.addRow([{ formula }]);
    sheet.getColumn(1).width = 40;
    const file = path.join(cwd, "a.xlsx");
    await workbook.xlsx.writeFile(file);
    // LC_ALL overrides the other locale settings, so the outcome doesn't hang on the language of
    // the machine.
    const env = { ...process.env, LC_ALL: "en_US.UTF-8" };
    const { stdout } = await runCommand(convertDocument, { cwd, args: ["a.xlsx", "a.pdf"], env });
    const [page] = await pagesOf(readFileSync(JSON.parse(stdout).output));
    for (const shown of ["叁佰柒拾肆点伍元", "123.5万", ...IN_WORDS.map(([, words]) => words)])
      expect(page?.text).toContain(shown);
    const answer = JSON.parse((await runCommand(recalculate, { cwd, args: ["a.xlsx"], env })).stdout);
    expect(answer).toMatchObject({ ok: true, errors: [] });
    const computed = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("报销单");
    // Two rows of plain numbers come first, so the formula at index 0 stands in row 3.
    const cells = IN_WORDS.map((_, index) => computed?.getCell(index + 3, 1));
    // The formulas must also read back as they were written, whatever was put in their place for
    // computing. Whole values count here, since 叁佰柒拾肆元 is also the beginning of longer results.
    expect(cells.map((cell) => [cell?.formula, cell?.result])).toEqual(IN_WORDS);
  },
);
