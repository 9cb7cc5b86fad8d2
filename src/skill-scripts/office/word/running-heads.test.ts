/*
 * Checks that chapter names at the head and foot of pages survive the conversion from Word to PDF.
 * The first test converts a five-page document with LibreOffice and compares the text of its
 * fields page by page. The second puts a shell script in the place of soffice, so that the pages
 * of the text stay unknown, and checks that the conversion still succeeds and says what to look
 * at.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  Document,
  Footer,
  Header,
  HeadingLevel,
  LevelFormat,
  Packer,
  PageBreak,
  Paragraph,
  SimpleField,
  TextRun,
} from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { openPdf } from "../pdf/shown-pages.ts";

async function pagesOf(file: string): Promise<string[]> {
  const { document } = await openPdf(readFileSync(file));
  const pages = Array.from({ length: document.numPages }, async (_, index) => {
    const { items } = await (await document.getPage(index + 1)).getTextContent();
    return items.map((item) => ("str" in item ? item.str : "")).join("");
  });
  return Promise.all(pages);
}

test.skipIf(lacksPrograms("soffice"))(
  "each page of a PDF has the name that Word shows at its head and foot (needs LibreOffice)",
  async () => {
    // The brackets mark where a field's text begins and ends. The saved text "old" would show up
    // between them if a field weren't brought up to date.
    const line = (...fields: string[]) =>
      new Paragraph({
        children: fields.flatMap((field) => [
          new TextRun("<"),
          new SimpleField(field, "old"),
          new TextRun(">"),
        ]),
      });
    // Headings with instance 0 get a chapter number; E gets none, which a field asking for the
    // number must show as 0.
    const heading = (text: string, instance = 0) =>
      new Paragraph({
        text,
        heading: HeadingLevel.HEADING_1,
        ...(!instance && { numbering: { reference: "chapters", level: 0 } }),
      });
    const next = () => new Paragraph({ children: [new PageBreak()] });
    const document = new Document({
      evenAndOddHeaderAndFooters: true,
      numbering: {
        config: [
          { reference: "chapters", levels: [{ level: 0, format: LevelFormat.DECIMAL, text: "第%1章" }] },
        ],
      },
      sections: [
        {
          properties: { titlePage: true },
          headers: {
            first: new Header({ children: [line("STYLEREF 1")] }),
            default: new Header({
              children: [line('STYLEREF "标题 1" \\n', 'STYLEREF "标题 1" \\* MERGEFORMAT')],
            }),
            even: new Header({ children: [line('STYLEREF "heading 1" \\l')] }),
          },
          footers: {
            first: new Footer({ children: [] }),
            default: new Footer({ children: [line('STYLEREF "Heading 1"')] }),
            even: new Footer({ children: [line('STYLEREF "Heading 1"')] }),
          },
          children: [
            ...[new Paragraph("cover"), next()],
            ...[new Paragraph("text"), heading("A"), heading('B "b"'), next()],
            ...[new Paragraph("text"), heading("C"), heading("D"), next()],
            ...[new Paragraph("text"), next()],
            heading("E", 1),
          ],
        },
      ],
    });
    const cwd = scratchFolder();
    writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(document));
    const { stdout } = await runCommand(convertDocument, {
      cwd,
      args: ["a.docx", "a.pdf"],
      env: process.env,
    });
    expect(JSON.parse(stdout)).toMatchObject({ ok: true });
    const shown = (await pagesOf(path.join(cwd, "a.pdf"))).map((page) =>
      page.replace(/\s/g, "").match(/<.*?>/g)?.join(""),
    );
    // Page 1 has no heading and borrows the first, A. On page 2 the header's \l takes the last
    // heading, B, the footer the first, A. Page 3 begins with C, the third numbered chapter. Page
    // 4 has no heading, so D goes on from the page before. E on page 5 has no number.
    expect(shown).toEqual(["<A>", "<B“b”><A>", "<第3章><C><C>", "<D><D>", "<0><E><E>"]);
  },
  120_000,
);

test.skipIf(process.platform === "win32")(
  "what the head of a page may have wrong is told, and the PDF is there",
  async () => {
    const cwd = scratchFolder();
    const head = (field: string) =>
      new Header({ children: [new Paragraph({ children: [new SimpleField(field, "old")] })] });
    // The heading follows other text, so nothing in its format tells that it begins a page. That
    // makes writeRunningHeads ask for a draft.
    const children = [new Paragraph("text"), new Paragraph({ text: "A", heading: HeadingLevel.HEADING_1 })];
    for (const [name, field] of [
      ["late.docx", "STYLEREF 1"],
      ["unknown.docx", "STYLEREF Motto"],
    ] as const)
      writeFileSync(
        path.join(cwd, name),
        await Packer.toBuffer(new Document({ sections: [{ headers: { default: head(field) }, children }] })),
      );
    // It has no time for the pages.
    const program = 'case "$4" in *Bookmarks*) exit 0;; esac\nmkdir -p "$6" && cp "$7" "$6/document.pdf"';
    // A call with "Bookmarks" in its fourth argument ends without writing anything. Other calls
    // copy the input under the name of the PDF, which is enough for a result to exist.
    writeFileSync(path.join(cwd, "soffice"), `#!/bin/sh\n${program}`, { mode: 0o755 });
    const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: cwd };
    const toPdf = async (name: string) =>
      JSON.parse((await runCommand(convertDocument, { cwd, args: [name, `${name}.pdf`], env })).stdout);
    expect(await toPdf("late.docx")).toMatchObject({
      ok: true,
      pagesToCheck: expect.stringContaining("may still name the one before"),
    });
    // With no paragraph in that style there is no title whose page is in doubt, so no draft is
    // asked for and the style is reported instead.
    expect(await toPdf("unknown.docx")).toMatchObject({
      ok: true,
      pagesToCheck: expect.stringContaining('style "Motto", and no paragraph has that'),
    });
  },
);
