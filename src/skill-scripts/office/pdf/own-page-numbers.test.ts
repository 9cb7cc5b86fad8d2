/*
 * Checks with LibreOffice that `--unnumbered` takes page numbers out of a workbook and a Word file
 * before they become PDFs. It writes both sources to one directory, converts them in a single
 * call, and compares the words read back from the first page of each PDF.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Footer, Packer, PageNumber, Paragraph, SimpleField, Tab, TextRun } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { madeWorkbook } from "../testing/made-workbook.ts";
import { openPdf } from "./shown-pages.ts";

test.skipIf(lacksPrograms("soffice"))(
  "files that become parts of one PDF leave out their own page numbers, and keep what else stands there (needs LibreOffice)",
  async () => {
    const { cwd } = await madeWorkbook([{ name: "Costs", columns: [{ header: "Bus" }], rows: [["Kern"]] }]);
    // The first line is parted by a tab, so "Handover" stays, while the number goes together with
    // the " / " on its side. The second has no tab: "Page " is in one piece with its field, and
    // the whole line goes.
    const children = [
      new Paragraph({
        children: [new TextRun({ children: ["Handover", new Tab(), PageNumber.CURRENT, " / "] })],
      }),
      new Paragraph({ children: [new TextRun("Page "), new SimpleField("PAGE", "1")] }),
    ];
    const document = new Document({
      sections: [{ footers: { default: new Footer({ children }) }, children: [new Paragraph("Keys")] }],
    });
    writeFileSync(path.join(cwd, "b.docx"), await Packer.toBuffer(document));
    const args = "a.xlsx a.pdf b.docx b.pdf --unnumbered".split(" ");
    await runCommand(convertDocument, { cwd, args, env: process.env });
    const textOf = async (file: string) => {
      const pdf = await openPdf(readFileSync(path.join(cwd, file)));
      const { items } = await (await pdf.document.getPage(1)).getTextContent();
      // Blank strings and items without text become [], which flatMap drops.
      return items.flatMap((item) => ("str" in item && item.str.trim()) || []);
    };
    expect([await textOf("a.pdf"), await textOf("b.pdf")]).toEqual([
      ["a", "Costs", "Bus", "Kern"],
      ["Keys", "Handover"],
    ]);
  },
);
