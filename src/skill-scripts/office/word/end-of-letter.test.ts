/*
 * Makes a Word file from Markdown with an author in its head and checks where that name ends up.
 * Without a title, author and date go to the end of the letter, above a slip to cut off, unless
 * the text already says them. The same text is also made into a PDF, which has to agree. With a
 * title and an old letter as template, the place of the old signature decides instead.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph, TextRun } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { OfficePackage } from "../office-package.ts";
import { makePdf } from "../pdf/make-pdf.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { bodyOf, childrenOf, MAIN, textOf } from "./blocks.ts";
import { makeWordDocument } from "./make-document.ts";

async function made(text: string, template?: Document) {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.md"), text);
  if (template) writeFileSync(path.join(cwd, "old.docx"), await Packer.toBuffer(template));
  const args = ["a.md", "a.docx", ...(template ? ["--template", "old.docx"] : [])];
  const answer = JSON.parse((await runCommand(makeWordDocument, { cwd, args })).stdout);
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
  // Empty blocks drop out here, so neighbours in the list may have blank paragraphs between them
  // in the file.
  const lines = childrenOf(bodyOf(await file.part(MAIN))).flatMap((block) => textOf(block).trim() || []);
  return { cwd, answer, lines };
}

const HEAD = "---\nauthor: Ann Lee\ndate: 8 May 2027\n---\n";
/**
 * The name inside the sentence "Please ask Ann Lee." is no signature, so she still has to be added
 * below.
 */
const LETTER = "Dear parents,\n\nPlease ask Ann Lee.\n\nYours sincerely,";
const SLIP = "- - - - - - Cut here - - - - - -\n\nMy child comes: ____";
const TOLD = { signature: expect.stringContaining("no title") };

// A date on its own line, or behind "Date:", counts as said, and so does a name followed by ",
// Head". In the last case nothing is left to sign, so no warning is expected either.
test.each([
  ["at its end", LETTER, ["Yours sincerely,", "Ann Lee", "8 May 2027"], TOLD],
  [
    "above a slip",
    `${LETTER}\n\n${SLIP}`,
    ["Yours sincerely,", "Ann Lee", "8 May 2027", "- - - - - - Cut here - - - - - -"],
    TOLD,
  ],
  ["without the date above it", `8 May 2027\n\n${LETTER}`, ["Yours sincerely,", "Ann Lee"], TOLD],
  [
    "not twice",
    `Date: 8 May 2027\n\n${LETTER}\n\n**Ann Lee**, Head`,
    ["Yours sincerely,", "Ann Lee, Head"],
    {},
  ],
])("a letter without a title is signed %s", async (_, text, end, told) => {
  const { cwd, answer, lines } = await made(HEAD + text);
  const place = lines.indexOf("Yours sincerely,");
  expect(lines.slice(place, place + end.length)).toEqual(end);
  // The sentence that mentions her begins with "Please", so it doesn't count here.
  expect(lines.filter((line) => line.startsWith("Ann Lee"))).toHaveLength(1);
  expect(answer).toMatchObject(told);
  // An empty expectation matches any answer, so the absence of a warning needs this check of its
  // own.
  expect("signature" in answer).toBe("signature" in told);
  const { stdout } = await runCommand(makePdf, { cwd, args: ["a.md", "a.pdf"] });
  expect(JSON.parse(stdout)).toMatchObject({ ok: true, ...told });
  const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
  const { items } = await (await document.getPage(1)).getTextContent();
  const words = items.map((item) => ("str" in item ? item.str : "")).join("");
  // A PDF hands out its text in pieces whose spaces may differ, so both sides are compared without
  // them.
  expect(words.replaceAll(" ", "")).toContain(end.join("").replaceAll(" ", ""));
});

test("a letter in the form of an Arabic one is signed where that is", async () => {
  const line = (text: string, alignment?: "end") =>
    new Paragraph({
      bidirectional: true,
      alignment,
      children: [new TextRun({ text, rightToLeft: true })],
    });
  const letter = ["زيارة المتحف", "السادة أولياء الأمور", "نزور المتحف يوم 17 نوفمبر."];
  const text =
    "---\ntitle: زيارة المزرعة\nauthor: أ. منيرة السالم\n---\nالسادة أولياء الأمور\n\nنزور المزرعة.";
  // With false, only the name is aligned to the end and so stands apart from the three lines above
  // it. With true, all four are aligned alike.
  const signed = (isAllThere: boolean) =>
    new Document({
      sections: [
        {
          children: [
            ...letter.map((one) => line(one, isAllThere ? "end" : undefined)),
            line("أ. هدى", "end"),
          ],
        },
      ],
    });
  expect((await made(text, signed(false))).lines.at(-1)).toBe("أ. منيرة السالم");
  // There, the last line stands where all do.
  expect((await made(text, signed(true))).lines[1]).toBe("أ. منيرة السالم");
});
