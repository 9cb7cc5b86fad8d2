/*
 * Checks that a box can be ticked by naming it with its words, though the line ends with room for
 * an answer. A table is made into a document, a first run lists its places, a second fills them,
 * and the paragraphs of the result are read back.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { OfficePackage } from "../office-package.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { fillTemplate } from "./fill-template.ts";
import { paragraphsIn, textOfParagraph } from "./paragraphs.ts";

test.each([
  ["□ 上课 □ 竞赛 □ 其他：______", "□ 竞赛", "☑ 竞赛"],
  ["Class □ Contest □ Other □ ______", "Contest □", "Contest ☑"],
])("a box is ticked in a line that ends with room for an answer: %s", async (line, box, ticked) => {
  const cwd = scratchFolder();
  const run = async (...args: string[]) => JSON.parse((await runCommand(fillTemplate, { cwd, args })).stdout);
  writeFileSync(path.join(cwd, "a.md"), `| Name | |\n|---|---|\n| Use | ${line} |`);
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  const { places } = await run("a.docx");
  // All listed places are emptied, which could also touch the room for an answer. The box comes
  // last, so its tick wins if the same phrase was listed.
  const data = { ...Object.fromEntries(places.map((place: string) => [place, ""])), [box]: ticked };
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(data));
  expect(await run("a.docx", "c.json", "b.docx")).toMatchObject({ ok: true });
  const file = path.join(cwd, "b.docx");
  const text = await (await OfficePackage.open(readFileSync(file), file)).part("word/document.xml");
  expect(paragraphsIn(text).map(textOfParagraph)).toContain(line.replace(box, ticked));
});
