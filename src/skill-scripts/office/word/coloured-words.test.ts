/*
 * Checks that colour and bold written as tags in Markdown, or in the wordings given to a
 * replacement, end up as run formatting in the Word file. The tests run the real commands in a
 * scratch folder, open what was saved, and compare a short notation of its runs. The JSON answers
 * tell which tags were left standing as text.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { replaceText } from "../templates/replace-text.ts";
import { childOf, textOf, valOf } from "./blocks.ts";
import { makeWordDocument } from "./make-document.ts";

/** Words in a colour in braces behind it, and bold ones in asterisks. */
async function shownIn(file: string): Promise<string> {
  const made = await OfficePackage.open(readFileSync(file), file);
  const lines = elementsIn(await made.part("word/document.xml"), "p").map((line) =>
    elementsIn(line, "r")
      .map((run) => {
        const look = childOf(run, "rPr");
        const words = childOf(look, "b") ? `*${textOf(run)}*` : textOf(run);
        const colour = valOf(childOf(look, "color"));
        // A run without words gets no braces even when it has a colour, so empty runs leave no
        // trace in the line.
        return colour && words ? `{${colour} ${words}}` : words;
      })
      .join(""),
  );
  // Paragraphs without words drop out, so the expected texts need not count them.
  return lines.filter(Boolean).join("|");
}

// The second value is what is expected behind "Text ". With undefined the longer expectation in
// the test body holds, and null means that the tag has to stay in the text and be reported.
test.each([
  ['1. ( <span style="color:red">C</span> ) m', "1. ( {FF0000 C} ) m"],
  ["x <font color='#C00000'>is **B**, <b>so</b> <sub>1</sub></font> y", undefined],
  ['x <span style="font-weight: bold; color: #07c">B</span><i>y</i>', "x {0077CC *B*}y"],
  // A part of what is asked for would be lost without a word.
  ['x <span style="color:red;font-size:20pt">B</span>', null],
])("words get their colour in a new text and in a new wording: %s", async (written, shown) => {
  const cwd = scratchFolder();
  const run = async (command: Command, ...args: string[]) =>
    JSON.parse((await runCommand(command, { cwd, args })).stdout);
  writeFileSync(path.join(cwd, "a.md"), `---\ntitle: none\n---\nText ${written}`);
  writeFileSync(path.join(cwd, "old.md"), "---\ntitle: none\n---\nText here");
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ here: written }));
  await run(makeWordDocument, "old.md", "old.docx");
  // Both lists keep the order of new text, then new wording, so the index below pairs each text
  // with its own answer.
  const answers = [
    await run(makeWordDocument, "a.md", "a.docx"),
    await run(replaceText, "old.docx", "c.json", "b.docx"),
  ];
  const texts = await Promise.all(["a.docx", "b.docx"].map((name) => shownIn(path.join(cwd, name))));
  for (const [index, text] of texts.entries())
    if (shown === null) {
      expect(text).toContain("<span");
      expect(answers[index]).toMatchObject({ tagsShownAsText: [expect.stringContaining("font-size")] });
    } else {
      // The blank between "so" and "1" is a run of its own, hence the braces with two blanks in
      // them.
      expect(text).toBe(
        `Text ${shown ?? "x {C00000 is }{C00000 *B*}{C00000 , }{C00000 *so*}{C00000  }{C00000 1} y"}`,
      );
      expect(answers[index]).not.toHaveProperty("tagsShownAsText");
    }
});

test("a title and whole lines get the colour of the tag around them", async () => {
  const cwd = scratchFolder();
  // The second tag spans a paragraph and a list item, so its colour has to reach over several
  // blocks. The third asks for no colour and has to stay as text.
  const lines = [
    '<p style="color:blue">A</p>',
    '<span style="color:red">\nB\n\n- C\n</span>',
    "<span class='x'>\nD\n</span>",
  ];
  writeFileSync(path.join(cwd, "a.md"), ['# <font color="#0a0">T</font>', ...lines].join("\n\n"));
  const { stdout } = await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  // Short and named colours are written out in six digits: #0a0 becomes 00AA00, and blue 0000FF.
  expect(await shownIn(path.join(cwd, "a.docx"))).toMatch(
    /^\{00AA00 T\}\|\{0000FF A\}\|\{FF0000 B\}\|\{FF0000 C\}\|<span/,
  );
  expect(JSON.parse(stdout)).toMatchObject({ tagsShownAsText: ["<span class='x'>"] });
});
