/*
 * Both tests run the replacing command on a file made in a scratch folder, then open the result as
 * a package or workbook and compare the names and notes found there. The changes reach the command
 * through a JSON file, and its printed answer is checked too, above all the texts it reports as
 * not translated.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { makePresentation } from "../slides/make-presentation.ts";
import { replaceText } from "./replace-text.ts";

function desk() {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  return {
    at,
    // Each call writes g.json anew, so the input of one command is gone once the next one runs.
    async run(command: typeof replaceText, args: readonly string[], given: object) {
      writeFileSync(at("g.json"), JSON.stringify(given));
      return JSON.parse((await runCommand(command, { cwd, args })).stdout);
    },
  };
}

test("the names in a slide's chart are translated with their table, and those that are left are told", async () => {
  const { at, run } = desk();
  const series = [
    { name: "Unfälle", values: [1, 2] },
    { name: "Beinahe", values: [3, 4] },
  ];
  const chart = { type: "column", title: "Unfälle im Jahr", labels: ["Halle 1", "Halle 2"], series };
  await run(makePresentation, ["g.json", "a.pptx"], {
    language: "de-DE",
    slides: [{ title: "Lage", chart }],
  });
  // "Halle" is just a part of the labels, so "Halle 1" has to come out as "Hall 1". "Beinahe" is
  // left out on purpose, to be reported.
  const changes = { Lage: "State", "Unfälle im Jahr": "A year", Unfälle: "Accidents", Halle: "Hall" };
  const answer = await run(replaceText, ["a.pptx", "g.json", "b.pptx", "--language", "en-GB"], changes);
  expect(answer).toMatchObject({ ok: true, notTranslated: ["Beinahe"] });
  const deck = await JSZip.loadAsync(readFileSync(at("b.pptx")));
  // Takes the text of c:v and plain t elements if it has a small letter from a to z. So the
  // numbers of a series drop out, and so does the title, which stands in a:t.
  const names = (xml = "") => xml.match(/(?<=<(?:c:v|t)>)[^<]*[a-z][^<]*/g);
  const drawn = names(await deck.file(/charts\/chart\d+\.xml$/)[0]?.async("string"));
  // The set is needed because a chart may repeat its labels for each series.
  expect([...new Set(drawn)]).toEqual(["Accidents", "Hall 1", "Hall 2", "Beinahe"]);
  const [table] = deck.file(/embeddings/);
  const book = await JSZip.loadAsync((await table?.async("uint8array")) ?? "");
  expect(names(await book.file("xl/sharedStrings.xml")?.async("string"))).toEqual([
    "Accidents",
    "Beinahe",
    "Hall 1",
    "Hall 2",
  ]);
});

test("a note on a workbook's cell is translated, with its bold words, and one that is left is told", async () => {
  const { at, run } = desk();
  const book = new ExcelJS.Workbook();
  const sheet = book.addWorksheet("S");
  sheet.addRow(["Preis", 5]);
  // The phrase to be replaced stands in the second run, after a space that has to survive.
  sheet.getCell("A1").note = { texts: [{ font: { bold: true }, text: "Eva:" }, { text: " ohne Versand" }] };
  sheet.getCell("B1").note = "bitte prüfen";
  await book.xlsx.writeFile(at("a.xlsx"));
  const changes = { Preis: "Price", "ohne Versand": "without shipping" };
  const answer = await run(replaceText, ["a.xlsx", "g.json", "b.xlsx", "--language", "en-GB"], changes);
  expect(answer).toMatchObject({ ok: true, notTranslated: ["Eva: …", "bitte prüfen"] });
  const notes = (await new ExcelJS.Workbook().xlsx.readFile(at("b.xlsx")))
    .getWorksheet("S")
    ?.getCell("A1").note;
  expect(notes).toMatchObject({
    texts: [{ font: { bold: true }, text: "Eva:" }, { text: " without shipping" }],
  });
});
