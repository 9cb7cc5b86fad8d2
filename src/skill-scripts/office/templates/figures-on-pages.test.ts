/*
 * Checks that a page break written before a figure or table in the new wording ends up on the
 * right block. Markdown is made into a.docx, `replaceText` applies the changes, and the blocks of
 * the body that hold a `pageBreakBefore` are compared with those expected.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { childrenOf } from "./paragraphs.ts";
import { replaceText } from "./replace-text.ts";

/**
 * The second table has no caption, so it can be named only by the line above it or by its number
 * among the tables, "[Table 2]".
 */
const TEXT = `---
title: none
---
See Figure 1 and Table 1.

![Figure 1. Lake](p.png)

It froze.

Table 1. Codes

| A | B |
|---|---|
| 1 | 2 |

It thawed.

| C | D |
|---|---|
| 3 | 4 |

End.`;
const PAGE = "<!-- pagebreak -->\n";
const [FIGURE, TABLE] = ["[Picture]\nFigure 1. Lake", "Table 1. Codes\n[Table]"];

// `begun` lists the blocks in the order of the document. A table is known by the text of its cells
// run together, so "CD34" is the second one.
test.each<[what: string, changes: Record<string, string>, begun: string[]]>([
  ["a figure", { [FIGURE]: PAGE + FIGURE }, ["PICTURE"]],
  ["a figure that is named by its caption alone", { "Figure 1. Lake": `${PAGE}Figure 1. Lake` }, ["PICTURE"]],
  ["a table with its caption above it", { [TABLE]: PAGE + TABLE }, ["Table 1. Codes"]],
  ["a table named by the line above it", { "It thawed.\n[Table]": `It thawed.\n${PAGE}[Table]` }, ["CD34"]],
  ["a table named by its number", { "[Table 2]": `${PAGE}[Table 2]` }, ["CD34"]],
  [
    "a figure and a table that move, each",
    { [FIGURE]: "", [TABLE]: "", "End.": `End.\n${PAGE}${FIGURE}\n${PAGE}${TABLE}` },
    ["PICTURE", "Table 1. Codes"],
  ],
  [
    "a figure, and the text below it again",
    { [`${FIGURE}\nIt froze.`]: `${PAGE}${FIGURE}\n${PAGE}It froze.` },
    ["PICTURE", "It froze."],
  ],
])("%s begins a page", async (_, changes, begun) => {
  const cwd = scratchFolder();
  const run = async (command: typeof replaceText, line: string) =>
    JSON.parse((await runCommand(command, { cwd, args: line.split(" ") })).stdout);
  writeFileSync(path.join(cwd, "a.md"), TEXT);
  writeFileSync(path.join(cwd, "p.png"), PNG);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  await run(makeWordDocument, "a.md a.docx");
  for (const track of ["", " --track Ann"]) {
    expect(await run(replaceText, `a.docx c.json b.docx${track}`)).toMatchObject({ ok: true });
    const file = path.join(cwd, "b.docx");
    const text = await (await OfficePackage.open(readFileSync(file), file)).part("word/document.xml");
    const blocks = elementsIn(text, "body").flatMap(childrenOf);
    // The mark is searched for at any depth, so a table also counts when a paragraph in one of its
    // cells carries it. As the lists must be equal, a page begun at any other block fails too.
    const onNewPages = blocks.filter((one) => elementsIn(one, "pageBreakBefore").length);
    expect(
      onNewPages.map((one) => (elementsIn(one, "drawing").length ? "PICTURE" : one.textContent)),
    ).toEqual(begun);
  }
});
