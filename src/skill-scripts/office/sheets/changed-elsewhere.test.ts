/*
 * Changes two prices in a scratch workbook and checks what is told of the month sheets that depend
 * on them. The first recalculate gives the formulas their results, without which there would be no
 * former figures to keep. The two runs of setCells carry these along, and the next recalculate
 * compares them with its own.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { keptNote } from "../kept-notes.ts";
import { recalculate } from "./recalculate.ts";
import { setCells } from "./set-cells.ts";

test.skipIf(lacksPrograms("soffice"))(
  "totals that a new price changes on other sheets are named once, and only the workbook itself opens the former ones",
  async () => {
    const cwd = scratchFolder();
    const file = path.join(cwd, "stock.xlsx");
    const book = new ExcelJS.Workbook();
    book.addWorksheet("Prices").addRows([["Pen", 10.1], ["Pad", 4], [{ formula: "SUM(B1:B2)" }]]);
    for (const [month, pens] of [
      ["Nov", 5],
      ["Dec", 3],
    ] as const) {
      const value = (row: number) => ({ formula: `B${row}*VLOOKUP(A${row},Prices!A:B,2,FALSE)` });
      const share = (row: number) => ({ formula: `C${row}/C$3` });
      book.addWorksheet(month).addRows([
        ["Pen", pens, value(1), share(1)],
        ["Pad", 2, value(2), share(2)],
        ["Total", null, { formula: "SUM(C1:C2)" }, { formula: 'IF(C3>0,"some","none")' }],
      ]);
    }
    // Its result stays 3 whatever the prices are, so Staff must not be named.
    book.addWorksheet("Staff").addRow([{ formula: "SUM(1,2)" }]);
    await book.xlsx.writeFile(file);
    const run = async (command: typeof setCells, ...args: string[]) =>
      JSON.parse((await runCommand(command, { cwd, args, env: process.env })).stdout);
    const set = (cells: object) => {
      writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
      return run(setCells, "stock.xlsx", "c.json");
    };
    expect(await run(recalculate, "stock.xlsx")).not.toHaveProperty("changedOnOtherSheets");

    // Two changes before it is computed, of which the second one finds no results.
    await set({ "Prices!B1": 12 });
    await set({ "Prices!B2": 5 });
    const content = readFileSync(file);
    // Before the first change this was 5 × 10.1 + 2 × 4 = 58.5, and the second run has to carry it
    // on.
    expect(await keptNote("results", content).load()).toHaveProperty("Nov.C3", "58.5");
    expect(await keptNote("results", Buffer.from("another file")).load()).toBeNull();
    const { changedOnOtherSheets } = await run(recalculate, "stock.xlsx");
    expect(Object.keys(changedOnOtherSheets)).toEqual(["Nov", "Dec"]);
    // Nov is now 5 × 12 + 2 × 5 = 70. C1 and C2 lie in the area that C3 sums up, so they are left
    // out and the shares follow.
    expect(changedOnOtherSheets).toMatchObject({
      Nov: ["C3 58.5 → 70", expect.stringMatching(/^D1 /), expect.stringMatching(/^D2 /)],
      Dec: expect.arrayContaining(["C3 38.3 → 46"]),
    });
    expect(await run(recalculate, "stock.xlsx")).not.toHaveProperty("changedOnOtherSheets");
  },
);
