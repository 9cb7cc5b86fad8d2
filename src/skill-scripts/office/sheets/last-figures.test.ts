/*
 * Checks when figures that a formula got last survive a change of the workbook, and what is
 * computed or told from them afterwards. `exposure` writes a workbook whose formulas already carry
 * results, and returns functions that all work on that one file, so each step in a test starts
 * from what the one before left. The first test makes one change for each case and reads the
 * rates; the second chains edits, prints and recalculations.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { recalculate } from "./recalculate.ts";
import { setCells } from "./set-cells.ts";

/**
 * The result is written beside the formula as given and not computed, which lets it play the last
 * figure.
 */
const rate = (formula: string, result: number) => ({ formula, result });

/** Rates that only Excel knows, and an amount that builds on each. */
async function exposure() {
  const cwd = scratchFolder();
  const workbook = new ExcelJS.Workbook();
  const [rates, settings] = ["Rates", "Settings"].map((name) => workbook.addWorksheet(name));
  const rows = [
    ["SEK", rate('RTD("feed",,"SEK")', 10)],
    ["PLN", rate("_xll.FXRATE(A3,Settings!$B$2,TODAY())", 4)],
    ["CHF", rate('CUBEVALUE("Bank",A4)', 2)],
    ["NOK", rate("OurRate(A5)", 5)],
    ["EUR", rate("_xlfn.XLOOKUP(A6,Settings!A:A,Settings!B:B)", 1)],
  ] as const;
  rates?.addRow(["Currency", "Rate", "Open", "In EUR"]);
  // Row 1 has the headings, so index 0 is row 2 and its amount is `C2/B2`. The 7 is the true
  // result of no row (100/10 is 10, 100/4 is 25), so an amount that was not worked out anew shows.
  for (const [index, row] of rows.entries())
    rates?.addRow([...row, 100, rate(`C${index + 2}/B${index + 2}`, 7)]);
  // `B2` only hands on `B1`, so a change of `B1` reaches the PLN rate through a second formula.
  // The EUR rate reads the whole columns A and B.
  settings?.addRows([
    ["Day", "close"],
    ["Kind", { formula: 'B1&"!"', result: "close!" }],
    ["EUR", 1],
  ]);
  const at = (name: string) => path.join(cwd, name);
  await workbook.xlsx.writeFile(at("fx.xlsx"));
  const run = async (command: typeof setCells, ...args: string[]) =>
    JSON.parse((await runCommand(command, { cwd, args, env: process.env })).stdout);
  return {
    run,
    set(cells: object) {
      writeFileSync(at("c.json"), JSON.stringify(cells));
      return run(setCells, "fx.xlsx", "c.json");
    },
    // Figures go by the currency in column A and not by row, so a moved or sorted row still
    // compares equal. A cell without a result gives null.
    async results(column: string) {
      const sheet = (await new ExcelJS.Workbook().xlsx.readFile(at("fx.xlsx"))).getWorksheet("Rates");
      return Object.fromEntries(
        (sheet?.getRows(2, sheet.rowCount - 1) ?? []).map((row) => [
          row.getCell("A").value,
          row.getCell(column).result ?? null,
        ]),
      );
    },
    book: async () =>
      (await JSZip.loadAsync(readFileSync(at("fx.xlsx")))).file("xl/workbook.xml")?.async("string"),
  };
}

const ALL = { SEK: 10, PLN: 4, CHF: 2, NOK: 5, EUR: 1 };

// A changed input costs a formula its figure, a mere move doesn't. `A4` is read by the CHF formula
// alone, so its row, now USD, has null while the other four keep theirs.
test.each([
  ["a text elsewhere", { "Settings!D1": "x" }, ALL],
  ["a row above", { "Rates!A2": { insert: [["DKK", '=RTD("feed",,"DKK")', 5]] } }, { DKK: null, ...ALL }],
  ["another order", { "Rates!A2:D6": { sortBy: "Currency", order: "up" } }, ALL],
  ["another name of the sheet", { Settings: { rename: "Set up" } }, ALL],
  ["what another formula hands on", { "Settings!B1": "open" }, { ...ALL, PLN: null, EUR: null }],
  ["what stands beside it", { "Rates!A4": "USD" }, { SEK: 10, PLN: 4, USD: null, NOK: 5, EUR: 1 }],
])(
  "figures that only Excel can compute stay until something changes that they read: %s",
  async (_, cells, kept) => {
    const { set, results } = await exposure();
    expect(await set(cells)).toMatchObject({ ok: true });
    expect(await results("B")).toEqual(kept);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "what builds on the last figures of a feed is worked out with them, and a print says which it lacks",
  async () => {
    const { set, run, results, book } = await exposure();
    // Without the EUR row, rows 2 to 5 are left, all with formulas that LibreOffice can't work
    // out: hence `B2:B5` below.
    await set({ "Rates!A6": { remove: "row" } });
    await set({ "Rates!C2": 200 });
    expect(await run(convertDocument, "fx.xlsx", "fx.pdf")).not.toHaveProperty("figuresMissing");
    expect(await run(recalculate, "fx.xlsx")).toMatchObject({
      ok: true,
      errors: [],
      lastFromExcel: { cells: ["Rates!B2:B5"], note: expect.stringContaining("tell the user") },
    });
    // Amounts from the kept rates: 200/10, 100/4, 100/2 and 100/5.
    expect(await results("D")).toEqual({ SEK: 20, PLN: 25, CHF: 50, NOK: 20 });
    // It would wipe them where the feed is missing.
    expect(await book()).not.toContain("fullCalcOnLoad");

    // The new rate has never had a figure, so neither it nor the amount that divides by it can be
    // given, while the four rows above keep theirs.
    await set({ "Rates!A6": [["DKK", '=RTD("feed",,"DKK")', 5, "=C6/B6"]] });
    expect(await run(recalculate, "fx.xlsx")).toMatchObject({
      ok: true,
      leftToExcel: ["Rates!B6", "Rates!D6"],
    });
    expect(await results("D")).toEqual({ SEK: 20, PLN: 25, CHF: 50, NOK: 20, DKK: null });
    // Here a figure is still to come from Excel, so the workbook has to ask for computing at its
    // opening.
    expect(await book()).toContain("fullCalcOnLoad");
    expect(await run(convertDocument, "fx.xlsx", "fx.pdf")).toMatchObject({
      figuresMissing: { pages: [1], note: expect.stringContaining("tell the user") },
    });
  },
  120_000,
);
