/*
 * Makes a Word document from Markdown whose table has one row of places, fills it with three
 * items, and compares the column widths before and after. Both commands share one scratch folder,
 * since the second reads the document that the first wrote there. The widths are read from the
 * saved XML, from the table's grid as well as from its cells.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { fillTemplate } from "./fill-template.ts";

const SENTENCE = "The lamp came with a broken foot and was sent back, so the shop has promised another one.";

test.each<[what: string, remark: string, widths: string, isFitted: boolean]>([
  ["follow sentences", SENTENCE, "", true],
  ["stay as they are for short words", "Sent back", "", false],
  ["stay as somebody has set them for such texts", SENTENCE, "<!-- widths: 1 2 7 -->\n", false],
])("the columns of a list that fills a table %s", async (_, remark, widths, isFitted) => {
  const cwd = scratchFolder();
  // Arguments are split at spaces, so no file name here may contain one.
  const run = async (command: typeof fillTemplate, line: string) =>
    JSON.parse((await runCommand(command, { cwd, args: line.split(" ") })).stdout);
  const row = "| {{items.no}} | {{items.goods}} | {{items.remark}} |";
  writeFileSync(path.join(cwd, "a.md"), `Due:\n\n${widths}| No. | Goods | Remark |\n|---|---|---|\n${row}`);
  const items = ["1", "2", "3"].map((no) => ({ no, goods: "Lamp", remark }));
  writeFileSync(path.join(cwd, "d.json"), JSON.stringify({ items }));
  await run(makeWordDocument, "a.md a.docx");
  await run(fillTemplate, "a.docx d.json b.docx");
  const widthsIn = async (name: string, element: string) => {
    const file = path.join(cwd, name);
    const text = await (await OfficePackage.open(readFileSync(file), file)).part("word/document.xml");
    return elementsIn(text, element).map((one) => Number(one.getAttribute("w:w")));
  };
  const [before, after] = [await widthsIn("a.docx", "gridCol"), await widthsIn("b.docx", "gridCol")];
  const cells = await widthsIn("b.docx", "tcW");
  // The heading and three items make four rows, and without merged cells each row must repeat the
  // grid's widths in order.
  expect(cells).toEqual([0, 1, 2, 3].flatMap(() => after));
  if (!isFitted) return expect(after).toEqual(before);
  const [number = 0, goods = 0, words = 0] = after;
  expect(words).toBeGreaterThan(3 * goods);
  expect(goods).toBeGreaterThan(number);
  // A precision of -1 allows a difference below 5, which leaves room for widths that are rounded
  // down to whole twips.
  expect(number + goods + words).toBeCloseTo(
    before.reduce((sum, width) => sum + width, 0),
    -1,
  );
});
