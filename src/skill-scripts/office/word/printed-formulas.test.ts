import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph, TextRun } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { makeWordDocument } from "./make-document.ts";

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
    const sizeOf = (words: string) => {
      const found = items.find((item) => "str" in item && item.str.trim().startsWith(words));
      return found && "transform" in found ? Math.round(found.transform[3] * 2) / 2 : words;
    };
    const [heading, line, note] = ["Solve", "Then", "Where"].map(sizeOf);
    expect(["b", "c", "d", "f"].map(sizeOf)).toEqual([heading, line, line, note]);
    expect(new Set([heading, line, note]).size).toBeGreaterThan(1);
  },
);
