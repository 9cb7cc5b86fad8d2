/*
 * Makes Word files from Markdown with formulas, converts them to PDF and reads there how the signs
 * are drawn. Sizes come from the text items of the page, colours from its drawing operators, as
 * the items don't tell them. For the colours, the Word file is changed between the two commands,
 * to get looks that the Markdown doesn't give.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Element } from "@xmldom/xmldom";
import { Document, Packer, Paragraph, TextRun } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { makeWordDocument } from "./make-document.ts";

// A size of 36 is in half points, so the template's words have 18 points. Without one, the
// Markdown itself asks for 10.5 and no template is passed.
test.skipIf(lacksPrograms("soffice")).each([
  ["its styles", undefined],
  ["the words of its template", 36],
])(
  "a formula in a PDF is as large as the text around it, which has its size from %s (needs LibreOffice)",
  async (_, size) => {
    const cwd = scratchFolder();
    const letter = Array.from({ length: 4 }, () => new TextRun({ text: "A line of the old letter.", size }));
    const template = new Document({
      sections: [{ children: letter.map((one) => new Paragraph({ children: [one] })) }],
    });
    writeFileSync(path.join(cwd, "t.docx"), await Packer.toBuffer(template));
    // A heading, a line and a note give three places for a formula. The straight quote in 30"
    // would begin a text for LibreOffice, so "d" behind it shows whether the rest is still drawn
    // as a formula.
    const text = '# Solve $b$\n\nThen $c=30"+d$ holds.[^1]\n\n[^1]: Where $f>0$.';
    writeFileSync(
      path.join(cwd, "a.md"),
      `---\n${size ? "" : "size: 10.5\n"}title: none\nfooter: none\n---\n${text}`,
    );
    const form = size ? ["--template", "t.docx"] : [];
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx", ...form] });
    await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env: process.env });
    const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    const { items } = await (await document.getPage(1)).getTextContent();
    // The fourth number of the transform is the height of upright text. It is rounded to half
    // points: 10.48 becomes 10.5. Words that aren't found come back themselves, so a failure names
    // them.
    const sizeOf = (words: string) => {
      const found = items.find((item) => "str" in item && item.str.trim().startsWith(words));
      return found && "transform" in found ? Math.round(found.transform[3] * 2) / 2 : words;
    };
    const [heading, line, note] = ["Solve", "Then", "Where"].map(sizeOf);
    expect(["b", "c", "d", "f"].map(sizeOf)).toEqual([heading, line, line, note]);
    // If heading, line and note had one size, formulas with a fixed size could pass the comparison
    // above.
    expect(new Set([heading, line, note]).size).toBeGreaterThan(1);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "formulas have the colours of their text in a PDF, also where parts of one differ, and nothing is missing beside a sign at their end (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const red = (text: string) => `<span style="color:red">${text}</span>`;
    const text = `Plain $a$ and ${red("red $b$")}, then ${red("$\\frac{c}{d}+f=g$")}, $h$.`;
    writeFileSync(path.join(cwd, "a.md"), `---\ntitle: none\nfooter: none\n---\n${text}`);
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
    const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
    // "h" gets signs at both ends that lack an operand, where LibreOffice would draw a mark for
    // what is missing. "d" and "f" turn blue within the red formula, one in a fraction and one in
    // the row itself, so that colours have to be split at both depths.
    for (const sign of elementsIn(await file.part("word/document.xml"), "t")) {
      const words = sign.textContent ?? "";
      if (words === "h") sign.textContent = "=h×";
      const [color] = elementsIn(sign.parentNode as Element, "color");
      if (/^[df]$/.test(words)) color?.setAttribute("w:val", "0000FF");
    }
    writeFileSync(path.join(cwd, "b.docx"), await file.save());
    await runCommand(convertDocument, { cwd, args: ["b.docx", "b.pdf"], env: process.env });
    const { document, library } = await openPdf(readFileSync(path.join(cwd, "b.pdf")));
    const { fnArray, argsArray } = await (await document.getPage(1)).getOperatorList();
    const shown: Record<string, string> = {};
    let color = "";
    // A fill colour holds for the text drawn after it, until the next one is set. The arguments of
    // `showText` also hold numbers for spacing, which have no `unicode` and add nothing. NFKC
    // turns mathematical letters into plain ones.
    for (const [index, operator] of fnArray.entries()) {
      if (operator === library.OPS.setFillRGBColor) color = String(argsArray[index]);
      if (operator !== library.OPS.showText) continue;
      const signs = argsArray[index][0].map((one: { unicode?: string }) => one.unicode ?? "");
      shown[color] = (shown[color] ?? "") + signs.join("").normalize("NFKC").replace(/\s/g, "");
    }
    // The comparison is exact, so a sign left black would add a key of its own, and a mark for a
    // missing operand would add to the signs around "h".
    expect(shown).toEqual({ "#1f2937": "Plainaand,then,=h×.", "#ff0000": "redbc+=g", "#0000ff": "df" });
  },
);
