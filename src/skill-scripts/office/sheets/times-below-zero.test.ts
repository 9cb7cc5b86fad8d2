/*
 * Recalculates the same workbook under both date systems and checks which negative times are
 * named.
 */
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { recalculate } from "./recalculate.ts";

test.skipIf(lacksPrograms("soffice"))(
  "hours below zero are named, which Excel hides and the pictures show, unless the workbook is from an old Mac",
  async () => {
    const cwd = scratchFolder();
    for (const date1904 of [false, true]) {
      const workbook = new ExcelJS.Workbook();
      workbook.properties.date1904 = date1904;
      const sheet = workbook.addWorksheet("Hours");
      // C1 comes to -0.5 in an hours format and is named. D1 is -12, but its column has no such
      // format, so it isn't.
      sheet.addRow([1.5, 2, { formula: "A1-B1" }, { formula: "(A1-B1)*24" }]);
      // In binary fractions, 0.3 - 0.1 - 0.2 can end a hair below zero; C2 must not be named for
      // that.
      sheet.addRow([0.3, 0.1, { formula: "A2-B2-0.2" }]);
      for (const column of [1, 2, 3]) sheet.getColumn(column).numFmt = "[h]:mm";
      await workbook.xlsx.writeFile(path.join(cwd, "a.xlsx"));
      const answer = JSON.parse(
        (await runCommand(recalculate, { cwd, args: ["a.xlsx"], env: process.env })).stdout,
      );
      expect(answer).toMatchObject({ ok: true, formulas: 3 });
      expect(answer.timesBelowZero?.cells).toEqual(date1904 ? undefined : ["Hours!C1"]);
    }
  },
);
