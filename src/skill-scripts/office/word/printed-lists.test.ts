/*
 * Converts the same kind of numbered list in Arabic and in English to PDF and compares how far the
 * first number stands from the edge where its lines begin. `edgesOf` writes to the same file names
 * each time, so its calls have to wait for each other.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { makeWordDocument } from "./make-document.ts";

test.skipIf(lacksPrograms("soffice"))(
  "the numbers of a list stand within the margin in a PDF, from either side (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const edgesOf = async (markdown: string) => {
      writeFileSync(path.join(cwd, "a.md"), `---\nsize: 24\nfooter: none\n---\n\n${markdown}`);
      await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
      await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env: process.env });
      const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
      const page = await document.getPage(1);
      const { items } = await page.getTextContent();
      const shown = items.flatMap((item) => ("str" in item && item.str.trim() ? [item] : []));
      const number = shown.find(({ str }) => str.includes("1"));
      // Without a number on the page this is NaN, which fails the comparison at the end.
      const start = Number(number?.transform[4]);
      return { start, end: start + Number(number?.width), page: page.getViewport({ scale: 1 }).width };
    };
    const arabic = await edgesOf("1. بلّلي يديك بالماء.\n2. ضعي الصابون.");
    const english = await edgesOf("1. Wet your hands.\n2. Take soap.");
    // The distance from the right edge mirrors the one from the left: on a page 600 wide, an end
    // at 528 leaves 72. A precision of -1 allows a difference of less than 5 points.
    expect(arabic.page - arabic.end).toBeCloseTo(english.start, -1);
  },
);
