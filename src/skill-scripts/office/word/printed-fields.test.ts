/*
 * Builds Word files with hand-written field XML, has LibreOffice turn them into PDFs together, and
 * compares the words on each first page with the results saved in the fields. `docx` packs the
 * paragraphs with numbered markers, and `fileOf` then swaps these for raw XML in the main part.
 * Several saved results differ from what a fresh calculation would give, so the text shows which
 * of the two was printed.
 */
import { Bookmark, Document, Packer, Paragraph, type ParagraphChild, SimpleField, TextRun } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms } from "../../base/testing/index.ts";
import { convertTogether } from "../libre-office.ts";
import { OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";

const MAIN = "word/document.xml";
const mark = (type: string, setting = "") => `<w:r><w:fldChar w:fldCharType="${type}"${setting}/></w:r>`;
const code = (text: string) => `<w:r><w:instrText xml:space="preserve"> ${text} </w:instrText></w:r>`;
const words = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
/**
 * The instruction is XML, not text, so that a whole field can stand within another one's
 * instruction.
 */
const field = (instruction: string, shown: string, setting = "") =>
  mark("begin", setting) + instruction + mark("separate") + words(shown) + mark("end");

/** Each line with what stands for "@" in it. */
async function fileOf(lines: readonly (readonly [line: string, xml: string])[], ...first: ParagraphChild[]) {
  const children = lines.map(([line], index) => new Paragraph(line.replace("@", `@${index}@`)));
  const sections = [{ children: [new Paragraph({ children: first }), ...children] }];
  const file = await OfficePackage.open(await Packer.toBuffer(new Document({ sections })), "a.docx");
  // A field's runs can't stand within `w:t`, so the text and run around the marker are closed and
  // opened again. Without `preserve`, " page." would lose its leading space.
  const text = (await file.text(MAIN)).replace(
    /@(\d+)@/g,
    (_, index) => `</w:t></w:r>${lines[index]?.[1]}<w:r><w:t xml:space="preserve">`,
  );
  file.write(MAIN, text);
  return { content: await file.save(), from: ".docx" };
}

test.skipIf(lacksPrograms("soffice"))(
  "a PDF shows for each field what the Word file does, but its own pages and today's date (needs LibreOffice)",
  async () => {
    // The page number is a part of the condition here, so "first" is right for page 1 alone and
    // the print has to tell of it.
    const ofPage = field(code("IF") + field(code("PAGE"), "1") + code('= 1 "first" "later"'), "first");
    const report = await fileOf(
      [
        ["Table @. Stocks.", field(code("SEQ Table \\* ARABIC"), "2")],
        ["See @.", field(code("REF Sites \\h"), "Table 1")],
        ["Figure 3.@.", field(code("SEQ Figure \\* ARABIC \\s 1"), "1")],
        ["Hidden @.", mark("begin") + code("SEQ Figure \\h") + mark("end")],
        ["Case @.", field(code("TITLE"), "K 7")],
        ["File @.", field(code("FILENAME"), "stocks.docx")],
        ["Page @.", field(code("PAGE"), "8")],
        ["On the @ page.", ofPage],
        ["Signed @.", field(code('DATE \\@ "yyyy"'), "1999", ' w:fldLock="true"')],
        ["Printed @.", field(code('DATE \\@ "yyyy"'), "1998")],
      ],
      new Bookmark({ id: "Sites", children: [new TextRun("Table 1")] }),
      new TextRun(". Sites of "),
      new SimpleField("AUTHOR", "Ann"),
      new TextRun("."),
    );
    // Somebody has put in the first one without its number.
    const uncounted = await fileOf([
      ["Table @. New.", mark("begin") + code("SEQ Table \\* ARABIC") + mark("end")],
      ["Table @. Old.", field(code("SEQ Table \\* ARABIC"), "1")],
    ]);
    const { made, toCheck } = await convertTogether([report, uncounted], { to: ".pdf" }, process.env);
    const pages = made.map(async (pdf) => {
      const { document } = await openPdf(pdf ?? Buffer.alloc(0));
      const page = await document.getPage(1);
      const { items } = await page.getTextContent();
      const text = items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join("");
      const links = (await page.getAnnotations()).length;
      await document.destroy();
      return { text: text.replace(/ +/g, " ").replace(/\n+/g, "\n").trim().split("\n"), links };
    });
    // The one "SEQ Table" field of the report would be counted anew as 1, yet its saved 2 stays.
    // In the second file a caption has no saved number, so the whole sequence is counted anew: the
    // saved 1 becomes 2. The saved page 8 gives way to the real one, and the link is the `REF` to
    // the bookmark.
    expect(await Promise.all(pages)).toEqual([
      {
        text: [
          ...["Table 1. Sites of Ann.", "Table 2. Stocks.", "See Table 1.", "Figure 3.1.", "Hidden ."],
          ...["Case K 7.", "File stocks.docx.", "Page 1.", "On the first page.", "Signed 1999."],
          expect.stringMatching(/^Printed (?!1998)\d{4}\.$/),
        ],
        links: 1,
      },
      { text: ["Table 1. New.", "Table 2. Old."], links: 0 },
    ]);
    // The quotes close right around "1998": the locked 1999 stands before it in the file and would
    // be listed first if it counted as a date of today.
    expect(toCheck).toEqual([expect.stringMatching(/showed last: "first".*place of "1998"/), ""]);
  },
);
