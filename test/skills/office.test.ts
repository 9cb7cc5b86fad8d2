/*
 * Takes the examples out of the installed office guides, runs them in the application's shell
 * through a scripted model, and checks the files that come out. Example files and samples are
 * written to the workspace first, since the commands read them. All commands then go out in one
 * turn, and their results come back in the order in which they were listed. The last part looks at
 * the page, where the finished files must have cards and the working files none.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { PNG } from "../../src/skill-scripts/base/testing/index.ts";
import { sampleForm, sampleLetter, sampleTemplate } from "../../src/skill-scripts/office/testing/samples.ts";
import { lacksPrograms } from "../bench/programs.ts";
import { examplesOf, startScriptBench } from "./script-bench.ts";

/** LibreOffice takes seconds to start, so the lanes run side by side. Within one, a guide reads what the last made. */
const LANES = [["docx"], ["xlsx"], ["pptx"], ["template-fill"], ["pdf", "pdf-extraction-router", "pdf-form"]];
/**
 * Other steps rely on this order: the page counts below are matched to it by position.
 */
const MADE = ["report.docx", "quote.xlsx", "review.pptx", "offer.pdf"];

test.skipIf(lacksPrograms("soffice"))(
  "the examples of the office guides run in the engine's shell, and all four formats get a card (needs libreoffice)",
  { timeout: 400_000 },
  async () => {
    const { app, workspace, guideOf, skillFile, runInTurn } = await startScriptBench();
    expect(await app.client("applySkillPreset", "office-starter")).toMatchObject({ ok: true });
    const at = (name: string) => path.join(workspace, name);
    mkdirSync(at(".tovix-work"), { recursive: true });
    const lanes = LANES.map((names) => names.flatMap((name) => examplesOf(guideOf(`tovix-${name}`))));
    const shown = examplesOf(guideOf("tovix-excel-data-analysis"));
    for (const { file, text } of [...lanes.flat(), ...shown]) if (file) writeFileSync(at(file), text);
    writeFileSync(at("letterhead.docx"), await sampleLetter());
    writeFileSync(at("template.docx"), await sampleTemplate());
    writeFileSync(at("form.pdf"), await sampleForm());
    writeFileSync(at("dot.png"), PNG);
    writeFileSync(at("picture.md"), "![A dot](dot.png)");
    const broken = new ExcelJS.Workbook();
    // A1 is 0, so 1/A1 cannot give the stored 5. Only a real recalculation finds the #DIV/0! that
    // is expected of B1.
    broken.addWorksheet("Sums").addRow([0, { formula: "1/A1", result: 5 }]);
    await broken.xlsx.writeFile(at("broken.xlsx"));
    // LibreOffice knows no such function, and would take the second word for the result.
    const newer = { formula: 'IFERROR(_xlfn.XLOOKUP(1,B1:B2,B1:B2),"none")', result: "found" };
    const lookup = new ExcelJS.Workbook();
    lookup.addWorksheet("Sums").addRow([newer]);
    await lookup.xlsx.writeFile(at("lookup.xlsx"));

    // Each lane becomes one command whose lines are joined by &&, so the first failure ends it and
    // ALL RAN is printed only after full success. The five lanes and the two single scripts make
    // seven commands.
    const commands = [
      ...lanes.map((examples) => examples.flatMap(({ file, text }) => (file ? [] : text.split("\n")))),
      [`node "${skillFile("tovix-docx", "scripts", "make_docx.cjs")}" picture.md picture.docx`],
      [`node "${skillFile("tovix-xlsx", "scripts", "recalc.cjs")}" lookup.xlsx`],
    ].map((lines) => [...lines, "echo ALL RAN"].join(" && "));
    const failing = `node "${skillFile("tovix-xlsx", "scripts", "recalc.cjs")}" broken.xlsx`;
    // It is shown whatever else the command does, and wherever its output goes.
    const showing = shown.flatMap(({ file, text }) => (file ? [] : `${text.trim()} | head -1; date`));
    // The inner list makes this a single step whose commands run at once. The failing command
    // stands last so that it can be taken off the results first.
    const results = await runInTurn(
      [[...commands, ...showing, failing]],
      () => `They are ready:\n\n${MADE.map((name) => `- \`${at(name)}\``).join("\n")}`,
    );
    expect(results.pop()).toMatch(/FORMULA_ERRORS.*"Sums!B1",\s+"value": "#DIV\/0!"/s);
    // Takes off the data analysis result, which has no ALL RAN because its command is built
    // differently. This counts on that guide having one command block; a second would reach the
    // loop below and fail there.
    results.pop();
    // With the s flag the dot crosses lines: no "ok": false may stand anywhere, and an "ok": true
    // must come before ALL RAN.
    for (const result of results) expect(result).toMatch(/^(?!.*"ok": ?false).*"ok": ?true.*ALL RAN/s);

    // Picks the rendering reports out of the mixed shell output. The pattern stops at the first
    // closing brace, so it fits only reports without nested objects.
    const rendered = results
      .flatMap((result) => result.match(/\{\s+"ok": true,\s+"source"[^}]+\}/g) ?? [])
      .map((answer) => JSON.parse(answer));
    // By position: the report has 1 page, the quote 2, the review 5 and the offer 1.
    expect(MADE.map((name) => rendered.find(({ source }) => source === at(name))?.pages)).toEqual([
      1, 2, 5, 1,
    ]);
    for (const image of rendered.flatMap(({ images }) => images))
      expect(statSync(image).size).toBeGreaterThan(1000);
    expect(results.join()).toContain("我们建议分三个阶段");
    // A Buffer may be a view into a larger block of memory. Copying it into a new Uint8Array gives
    // a buffer that holds the file's bytes and nothing else.
    const quote = await new ExcelJS.Workbook().xlsx.load(
      new Uint8Array(readFileSync(at("quote.xlsx"))).buffer,
    );
    // The value is stored beside the formula, so a reader that does not calculate shows the total
    // too.
    expect(quote.worksheets[0]?.getCell("F5").value).toEqual({ formula: "SUM(F2:F4)", result: 102078 });
    await lookup.xlsx.readFile(at("lookup.xlsx"));
    // The formula and its stored "found" must both survive the recalculation unchanged.
    expect(lookup.worksheets.at(-1)?.getCell("A1").value).toEqual(newer);

    await expect.poll(() => app.page.locator(".assistant-renderer-chart:visible").count()).toBe(1);
    // The list is folded at first, and only visible cards are counted below.
    await app.page.getByRole("button", { name: /^Show all \d+ files$/ }).click();
    // A PDF stands open among the cards of the others.
    const cards = app.page.locator(".assistant-generated-file-path:visible, .renderer-title:visible");
    await expect
      .poll(async () => (await cards.allTextContents()).map((name) => path.basename(name)))
      .toEqual(expect.arrayContaining(MADE));
    expect((await cards.allTextContents()).filter((name) => name.includes(".tovix-work"))).toEqual([]);
  },
);
