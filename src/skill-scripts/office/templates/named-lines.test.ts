/*
 * Builds a small Word document from Markdown in which some lines occur more than once, runs the
 * replace command on it with a file of changes, and reads the paragraphs back from the result. The
 * first table checks which of the equal lines was changed, both with and without tracked changes.
 * The second checks which line a page break lands on. Both tables count positions in the same
 * text, so a line added to or taken from it shifts the expected values of both.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { replaceText } from "./replace-text.ts";

const TEXT = `---
title: none
---
# Frey

He comes.

Bring a pen.

1. Pay.
2. Call.
3. Pay.

# Wu

She comes.

Bring a pen.

Bring a pen.

She leaves.`;
/**
 * The text as paragraphs, in two halves. The list numbers are absent because Word keeps them
 * outside the text runs. Positions run on from one half to the other: "Pay." is 3 and 5, "Bring a
 * pen." is 2, 8 and 9.
 */
const LINES = ["Frey", "He comes.", "Bring a pen.", "Pay.", "Call.", "Pay.", "Wu", "She comes."];
const END = ["Bring a pen.", "Bring a pen.", "She leaves."];

// Null stands for a refusal. "Call.\nPay." can only mean the "Pay." at 5, since the one at 3 has
// "He comes." and the pen above it, so `toSpliced(5, 1)` drops that one.
test.each<[how: string, changes: Record<string, string>, after: string[] | null]>([
  ["the line above it", { "Call.\nPay.": "Call." }, [...LINES.toSpliced(5, 1), ...END]],
  ["the line below it", { "Pay.\nCall.": "Call." }, [...LINES.toSpliced(3, 1), ...END]],
  ["its number", { "3. Pay.": "" }, [...LINES.toSpliced(5, 1), ...END]],
  ["its number, for another wording", { "3. Pay.": "3. Sleep." }, [...LINES.with(5, "Sleep."), ...END]],
  ["the heading further up", { "# Frey\nBring a pen.": "# Frey" }, [...LINES.toSpliced(2, 1), ...END]],
  ["the same line beside it", { "Bring a pen.\nBring a pen.": "Bring a pen." }, [...LINES, ...END.slice(1)]],
  [
    "a line that comes below it",
    { "Call.\nPay.": "Call.\nPay.\nRest." },
    [...LINES.toSpliced(6, 0, "Rest."), ...END],
  ],
  ["a heading with two such lines, which is not enough", { "Wu\nBring a pen.": "Wu" }, null],
  ["lines that the new wording lacks, which may be there to name it only", { "Call.\nPay.": "" }, null],
])("one of several equal lines is meant by %s", async (_, changes, after) => {
  const cwd = scratchFolder();
  const run = async (command: typeof replaceText, line: string) =>
    JSON.parse((await runCommand(command, { cwd, args: line.split(" ") })).stdout);
  writeFileSync(path.join(cwd, "a.md"), TEXT);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  await run(makeWordDocument, "a.md a.docx");
  // Both rounds start from the same a.docx, and a refusal has to come in both.
  for (const track of ["", " --track Ann"]) {
    const answer = await run(replaceText, `a.docx c.json b.docx${track}`);
    if (!after) {
      expect(answer).toMatchObject({ error: "TEXT_NOT_FOUND" });
      expect(answer.message).toContain("right beside it");
      continue;
    }
    const file = path.join(cwd, "b.docx");
    const text = await (await OfficePackage.open(readFileSync(file), file)).part("word/document.xml");
    // Struck-out words stand in `delText`, not `t`, so a line removed in tracked changes reads as
    // empty here and drops out below, as one that is really gone does.
    const lines = elementsIn(text, "p").map((one) =>
      elementsIn(one, "t")
        .map((piece) => piece.textContent)
        .join(""),
    );
    expect(lines.filter(Boolean)).toEqual(after);
  }
});

const PAGE = "<!-- pagebreak -->";

// `begun` is the position after the change. In the last case "Rest." comes in twice, and only the
// one below "He comes." may begin a page: it follows the pen at 2, hence 3.
test.each<[how: string, changes: Record<string, string>, begun: number]>([
  ["the line below it", { "Bring a pen.\nShe leaves.": `${PAGE}\nBring a pen.\nShe leaves.` }, 9],
  ["the heading further up", { "# Frey\nBring a pen.": `# Frey\n${PAGE}\nBring a pen.` }, 2],
  [
    "the lines above it, which is new",
    {
      "He comes.\nBring a pen.": `He comes.\nBring a pen.\n${PAGE}\nRest.`,
      "She comes.\nBring a pen.": "She comes.\nBring a pen.\nRest.",
    },
    3,
  ],
])("a page begins with one of several equal lines, meant by %s", async (_, changes, begun) => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.md"), TEXT);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  await runCommand(replaceText, { cwd, args: ["a.docx", "c.json", "b.docx"] });
  const file = path.join(cwd, "b.docx");
  const text = await (await OfficePackage.open(readFileSync(file), file)).part("word/document.xml");
  // Empty paragraphs would shift the positions, so they are left out before counting.
  const lines = elementsIn(text, "p").filter((one) => one.textContent);
  const pages = lines.flatMap((one, index) => (elementsIn(one, "pageBreakBefore").length ? [index] : []));
  expect(pages).toEqual([begun]);
});
