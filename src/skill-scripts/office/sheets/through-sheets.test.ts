import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { recalculate } from "./recalculate.ts";

const SHEETS = ["Week 1", "O'Neil", "第 3 周", "أسبوع ٤", "Pay"];
/** Of sheets whose cells hold 5, 6, 7 and 8. */
const READING_SEVERAL: readonly [formula: string, result: number | string][] = [
  ["SUM('Week 1:O''Neil'!A1)", 11],
  ["AVERAGE('O''Neil:第 3 周'!$A$1:$A$2)", 6.5],
  ["LARGE('Week 1:أسبوع ٤'!A:A,2)", 7],
  ["SUM('أسبوع ٤:第 3 周'!1:1)*2", 30],
  ["SUM(Weeks)", 26],
  [`"'Week 1:O''Neil'!A1"&'Week 1'!A1`, "'Week 1:O''Neil'!A15"],
];

test.skipIf(lacksPrograms("soffice"))(
  "sums through several sheets get their results whatever the names of these, and stay as they are (needs LibreOffice)",
  async () => {
    const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
    const file = path.join(cwd, "a.xlsx");
    for (const [index, name] of SHEETS.entries()) workbook.addWorksheet(name).addRow([index + 5]);
    for (const [formula] of READING_SEVERAL) workbook.getWorksheet("Pay")?.addRow([{ formula }]);
    workbook.definedNames.model = [{ name: "Weeks", ranges: ["'Week 1:أسبوع ٤'!$A$1"] }];
    await workbook.xlsx.writeFile(file);
    const { stdout } = await runCommand(recalculate, { cwd, args: ["a.xlsx"], env: process.env });
    expect(JSON.parse(stdout)).toMatchObject({ ok: true, errors: [] });
    const pay = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Pay");
    const cells = READING_SEVERAL.map((_, index) => pay?.getCell(index + 2, 1));
    expect(cells.map((cell) => [cell?.formula, cell?.result])).toEqual(READING_SEVERAL);
  },
);
