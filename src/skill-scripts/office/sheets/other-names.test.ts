/*
 * Has LibreOffice recalculate a workbook of look-ups into a short staff list, then checks the
 * report on standard output and the saved file. "Cole" is missing from that list, so a look-up
 * that is not exact gives Brown's row without an error.
 */
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { recalculate } from "./recalculate.ts";

test.skipIf(lacksPrograms("soffice"))(
  "a look-up that is not exact is named where it takes another name's row, and not where it is meant for steps",
  async () => {
    const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
    const people = ["Adams", "Cole", "Dixon"].map((name, index) => {
      const row = index + 2;
      // The first three find Adams and Dixon exactly, so their miss for Cole counts. The fourth is
      // exact, and the fifth looks for a number. The sixth finds no key's own text, and the
      // seventh finds "B" for "B+", which begins with it.
      const formulas = [
        `VLOOKUP(A${row},Staff!A:B,2)`,
        `LOOKUP(A${row},Staff!A$2:A$4,Staff!B$2:B$4)`,
        `INDEX(Staff!B:B,MATCH(A${row},Staff!A:A))`,
        `IFERROR(VLOOKUP(A${row},Staff!A:B,2,FALSE),0)`,
        `VLOOKUP(D${row},Staff!D:E,2)`,
        `LOOKUP(A${row},{"A","D"},{"one","two"})`,
        `VLOOKUP(C${row},Staff!F:G,2)`,
      ];
      return [name, 8, ["A", "B+", "B"][index], 900 * row, ...formulas.map((formula) => ({ formula }))];
    });
    workbook.addWorksheet("Hours").addRows([["Name", "Hours", "Grade", "Pay"], ...people]);
    workbook.addWorksheet("Staff").addRows([
      ["Name", "Rate", "", "From", "Tax", "Grade", "Points"],
      ["Adams", 10, "", 0, 0, "A", 3],
      ["Brown", 20, "", 1800, 0.1, "B", 2],
      ["Dixon", 30, "", 3000, 0.2, "C", 1],
    ]);
    const file = path.join(cwd, "a.xlsx");
    await workbook.xlsx.writeFile(file);
    const { stdout } = await runCommand(recalculate, { cwd, args: ["a.xlsx"], env: process.env });
    const { errors, otherNamesFound } = JSON.parse(stdout);
    expect(errors).toEqual([]);
    expect(otherNamesFound).toEqual([
      'Hours!E3 =VLOOKUP(A3,Staff!A:B,2): "Cole" → "Brown"',
      'Hours!F3 =LOOKUP(A3,Staff!A$2:A$4,Staff!B$2:B$4): "Cole" → "Brown"',
      'Hours!G3 =INDEX(Staff!B:B,MATCH(A3,Staff!A:A)): "Cole" → "Brown"',
    ]);
    // Four values and seven formulas make 11 columns, so no probe from the sheet's last columns
    // may stay in the saved file.
    const hours = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("Hours");
    expect([hours?.columnCount, hours?.getCell("E3").result]).toEqual([11, 20]);
  },
);
