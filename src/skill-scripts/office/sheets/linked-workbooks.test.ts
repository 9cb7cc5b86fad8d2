/*
 * Checks that formulas in one workbook read cells of others through links that can be added,
 * reused, moved and restored. Each test makes three small workbooks, runs commands on July.xlsx,
 * and looks at their JSON answers, at computed results or at the link targets inside the zip. The
 * steps of a test build on what the earlier ones left in that file, so their order counts. Tests
 * that need computed results are skipped where LibreOffice is lacking.
 */
import { copyFileSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { recalculate } from "./recalculate.ts";
import { setCells } from "./set-cells.ts";

/** This month's pack, beside those of earlier ones with a figure for each line. */
async function packs() {
  const cwd = scratchFolder();
  // May has 5 and 20 in B2:B3, June 2 has 20 and 60, and July has no figures. As 20 stands in a
  // different row of each, looking it up shows whose figures were read: "7" for May, "X21 & 4" for
  // June 2. The space and the ampersand must survive in addresses and XML.
  for (const [month, ...figures] of [["May", 5, 20], ["June 2", 20, 60], ["July"]] as const) {
    const workbook = new ExcelJS.Workbook();
    workbook.addWorksheet("Per line").addRows([
      ["Line", "Late"],
      ["X21 & 4", ...figures.slice(0, 1)],
      ["7", figures[1]],
    ]);
    await workbook.xlsx.writeFile(path.join(cwd, `${month}.xlsx`));
  }
  const run = async (command: typeof setCells, args: string[]) =>
    JSON.parse((await runCommand(command, { cwd, args, env: process.env })).stdout);
  return {
    cwd,
    async set(cells: object) {
      writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
      return run(setCells, ["July.xlsx", "c.json"]);
    },
    recalculate: () => run(recalculate, ["July.xlsx"]),
    async results() {
      const workbook = await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "July.xlsx"));
      return ["C2", "C3", "D2"].map((place) => workbook.getWorksheet("Per line")?.getCell(place).result);
    },
    /** As exceljs does by itself. */
    async loseLinks() {
      const file = path.join(cwd, "July.xlsx");
      await (await new ExcelJS.Workbook().xlsx.readFile(file)).xlsx.writeFile(file);
    },
    async links() {
      // Looks into the zip itself, as exceljs does not keep the links. Targets come back as
      // stored, with a space as %20.
      const zip = await JSZip.loadAsync(readFileSync(path.join(cwd, "July.xlsx")));
      const lists = zip.file(/^xl\/externalLinks\/_rels\//).map((one) => one.async("string"));
      return (await Promise.all(lists)).map((list) => /Target="([^"]*)/.exec(list)?.[1]);
    },
  };
}

const lastMonth = (file: string) => ({
  "Per line!C2": [[`='[${file}]Per line'!B2`], [`='[${file}]Per line'!B3`]],
  "Per line!D2": `=INDEX('[${file}]Per line'!A:A,MATCH(20,'[${file}]Per line'!B:B,0))`,
});

test.skipIf(lacksPrograms("soffice"))(
  "formulas read another workbook by its name, and move on to the next one, with its figures",
  async () => {
    const { cwd, set, recalculate: work, results, links } = await packs();
    expect(await set(lastMonth("May.xlsx"))).toMatchObject({ linkedTo: ["May.xlsx"], recalcNeeded: true });
    const places = ["Per line!C2:C3", "Per line!D2"];
    expect(await work()).toMatchObject({
      ok: true,
      asLastReadFromOtherWorkbooks: { "May.xlsx": expect.arrayContaining(places) },
    });
    expect(await results()).toEqual([5, 20, "7"]);

    expect(await set({ "[May.xlsx]": { linkTo: "June 2.xlsx" } })).toMatchObject({ linksMoved: 1 });
    expect(await work()).toHaveProperty("asLastReadFromOtherWorkbooks", { "June 2.xlsx": expect.anything() });
    expect([await results(), await links()]).toEqual([[20, 60, "X21 & 4"], ["June%202.xlsx"]]);

    // Written anew, they leave no link to the former one behind.
    await set(lastMonth("May.xlsx"));
    await work();
    // Writing over C2:C3 and D2 left nothing that reads the June link, so May.xlsx takes its place
    // and the list stays at one entry.
    expect([await results(), await links()]).toEqual([[5, 20, "7"], ["May.xlsx"]]);

    // So do those that another program has written, or that came before their file.
    await set(lastMonth("April.xlsx"));
    // The formulas were set before this file existed, so they still hold its name instead of a
    // number. The next recalculation finds the file and links it.
    copyFileSync(path.join(cwd, "June 2.xlsx"), path.join(cwd, "April.xlsx"));
    expect(await work()).toMatchObject({ linkedTo: ["April.xlsx"] });
    expect(await results()).toEqual([20, 60, "X21 & 4"]);
  },
);

test("a link is not moved to what is not there, and the answer names a file that was not found", async () => {
  const { set, links } = await packs();
  expect(await set(lastMonth("April.xlsx"))).toMatchObject({ workbooksNotFound: ["April.xlsx"] });
  await set(lastMonth("May.xlsx"));
  expect(await set({ "[May.xlsx]": { linkTo: "April.xlsx" } })).toMatchObject({ error: "NOT_FOUND" });
  // The link is looked up before the file, so it does not help that May.xlsx exists.
  expect(await set({ "[April.xlsx]": { linkTo: "May.xlsx" } })).toMatchObject({
    ...{ error: "NO_SUCH_LINK", links: ["May.xlsx"] },
  });
  expect(await links()).toEqual(["May.xlsx"]);
});

test("a link through which a formula reads only a name goes on leading to its own file", async () => {
  const { cwd, set, links } = await packs();
  await set({ "Per line!C2": "='[May.xlsx]Per line'!B2" });
  const file = path.join(cwd, "July.xlsx");
  const zip = await JSZip.loadAsync(readFileSync(file));
  const [sheet] = zip.file(/^xl\/worksheets\/sheet1\.xml$/);
  const xml = (await sheet?.async("string")) ?? "";
  // `[1]!VAT` has no sheet before its name, so a search for cells read through link 1 finds none.
  // The link must still count as in use, or June 2.xlsx would take its place and VAT would be
  // sought there.
  zip.file("xl/worksheets/sheet1.xml", xml.replace(/<f>[^<]*/, "<f>[1]!VAT"));
  writeFileSync(file, await zip.generateAsync({ type: "nodebuffer" }));
  await set({ "Per line!D2": "='[June 2.xlsx]Per line'!B2" });
  expect(await links()).toEqual(["May.xlsx", "June%202.xlsx"]);
});

test.skipIf(lacksPrograms("soffice"))(
  "formulas whose links a script has dropped are named, and read their workbooks again once these are",
  async () => {
    const { set, recalculate: work, results, loseLinks } = await packs();
    await set({ "Per line!C2": [["='[May.xlsx]Per line'!B2"], ["='[June 2.xlsx]Per line'!B3"]] });
    await loseLinks();
    const linksMissing = { "[1]": ["Per line!C2"], "[2]": ["Per line!C3"] };
    const refusal = {
      error: "LINKS_MISSING",
      linksMissing,
      message: expect.stringContaining('"[1]": {"linkTo"'),
    };
    expect(await work()).toMatchObject(refusal);
    expect(await set({ "Per line!A9": "x" })).toMatchObject(refusal);
    // A new link would take the number of a lost one.
    expect(await set({ "Per line!D2": "='[June 2.xlsx]Per line'!B2" })).toMatchObject(refusal);
    // One run has to name all the lost numbers, and this one leaves out [1].
    expect(await set({ "[2]": { linkTo: "June 2.xlsx" } })).toMatchObject(refusal);

    await set({ "[2]": { linkTo: "June 2.xlsx" }, "[1]": { linkTo: "May.xlsx" } });
    expect(await work()).toMatchObject({ ok: true, errors: [] });
    expect(await results()).toEqual([5, 60, undefined]);

    // The first one is read by nothing any more.
    await set({ "Per line!C2": null });
    await loseLinks();
    // C3 still reads number 2, so a link that nothing reads has to fill place 1 before it. C3 then
    // shows B3 of May.xlsx, which is 20.
    await set({ "[2]": { linkTo: "May.xlsx" } });
    await work();
    expect(await results()).toEqual([undefined, 20, undefined]);
  },
);

test("a column that is named by its year is no link", async () => {
  const { set } = await packs();
  // This workbook has no links, so 2026 or 1, if taken for the number of one, would count as lost
  // and the write would be refused.
  expect(await set({ "Per line!D2": '=SUM(Sales[2026])*Rates!B2&"[1]Rates!B2"' })).toMatchObject({
    ok: true,
  });
});
