/*
 * Makes a Word document from numbered Markdown, replaces lines that are named with their numbers,
 * and reads the paragraphs back. Both tables of cases go through `changed`, which hands over the
 * command's answer and a way to read the new lines. The numbers are no part of a paragraph's text,
 * so the expected lines stand without them.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { replaceText } from "./replace-text.ts";

const [DEW, SKY, LENS] = ["What is dew made of?", "Why is the sky blue?", "How does a lens work?"];
/**
 * "Yes" stands in two paragraphs, so "1. Yes" could mean either. The number then stays in the
 * phrase, which no paragraph holds as text.
 */
const TEXT = `1. ${DEW}\n2. ${SKY}\n3. ${LENS}\n\nAnswers\n\n1. Yes\n2. No\n\nMore\n\n1. Yes`;

async function changed(text: string, changes: Record<string, string>) {
  const cwd = scratchFolder();
  const run = async (command: typeof replaceText, ...args: string[]) =>
    JSON.parse((await runCommand(command, { cwd, args })).stdout);
  writeFileSync(path.join(cwd, "a.md"), text);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  await run(makeWordDocument, "a.md", "a.docx");
  const answer = await run(replaceText, "a.docx", "c.json", "b.docx");
  // Read only on demand, so that the refused case ends without opening b.docx.
  const linesNow = async () => {
    const file = path.join(cwd, "b.docx");
    const text = await (await OfficePackage.open(readFileSync(file), file)).part("word/document.xml");
    return elementsIn(text, "p").map(({ textContent }) => textContent);
  };
  return { answer, linesNow };
}

// When a line moves up, "1. " and "2. " are both cut from the new wording: the label "1." of the
// replaced line stands for any number of its kind. An empty `after` marks the case that must be
// refused.
test.each<[what: string, changes: Record<string, string>, after: string[]]>([
  ["goes", { [`2. ${SKY}`]: "" }, [DEW, LENS]],
  ["is reworded", { [`2. ${SKY}`]: "2. Why is the sea blue?" }, [DEW, "Why is the sea blue?", LENS]],
  ["moves up", { [`3. ${LENS}`]: "", [`1. ${DEW}`]: `1. ${LENS}\n2. ${DEW}` }, [LENS, DEW, SKY]],
  [
    "gets one below it",
    { [`3. ${LENS}`]: `3. ${LENS}\n4. Who was Newton?` },
    [DEW, SKY, LENS, "Who was Newton?"],
  ],
  // Both have a first line that says so.
  ["stays where others say the same", { "1. Yes": "1. No" }, []],
])("a line named with the number that Word counts %s", async (_, changes, after) => {
  const { answer, linesNow } = await changed(TEXT, changes);
  if (!after.length) {
    expect(answer).toMatchObject({ error: "TEXT_NOT_FOUND", missing: Object.keys(changes) });
    expect(answer.message).toContain("name the line above");
    return;
  }
  const lines = await linesNow();
  expect(lines.slice(0, lines.indexOf("Answers"))).toEqual(after);
});

/**
 * As text, the fraction's 1 and 2 run together into "12 m", and the root leaves just "3".
 */
const [ROOT, HALF] = ["$\\sqrt{3}$", "$\\frac{1}{2}$ m"];

// With a formula first there are no plain words to search for, so the line is found by its
// beginning. The third and fourth answers are the same root, and only the number tells which one
// changes.
test.each([
  ["goes", { [`2. ${HALF}`]: "" }, ["Five", "3", "3"]],
  ["is reworded", { [`2. ${HALF}`]: "2. Half a metre" }, ["Five", "Half a metre", "3", "3"]],
  ["moves up", { [`2. ${HALF}`]: "", "1. Five": `1. ${HALF}\n2. Five` }, ["12 m", "Five", "3", "3"]],
  ["is told from one that says the same", { [`4. ${ROOT}`]: "4. None" }, ["Five", "12 m", "3", "None"]],
])("an answer that begins with a formula is named with its number, and %s", async (_, changes, after) => {
  const { linesNow } = await changed(`1. Five\n2. ${HALF}\n3. ${ROOT}\n4. ${ROOT}`, changes);
  expect((await linesNow()).filter(Boolean)).toEqual(after);
});
