/*
 * Prints small PDFs with PDFKit and checks what is told of their page ends: headings cut off from
 * their text, and a few words left over on the last page. Font, height and place decide there, so
 * the tests set them exactly.
 */
import { buffer } from "node:stream/consumers";
import PDFKit from "pdfkit";
import { expect, test } from "vitest";
import { pageEndsToCheck, pagesOf } from "./page-ends.ts";

const FOOT = 700;

/** Each page has lines from its top, and its last one at `lastAt`. "*" begins a bold one. */
async function printed(pages: readonly (readonly string[])[], lastAt: number): Promise<Buffer> {
  // Without a margin, since PDFKit would otherwise begin a new page for the "Page 1" at 760.
  const pdf = new PDFKit({ autoFirstPage: false, margin: 0 });
  for (const [page, lines] of pages.entries()) {
    // This and the "Page 1" below stand in the same place on each page. With digits read alike,
    // they count as header and footer, so that "Page 1" isn't taken for the last line.
    pdf.addPage().font("Helvetica").fontSize(11).text("Sale of a flat", 50, 30);
    for (const [index, line] of lines.entries()) {
      const isLast = index > 0 && index === lines.length - 1;
      pdf.font(line.startsWith("*") ? "Helvetica-Bold" : "Helvetica");
      pdf.text(line.replace("*", ""), 50, isLast ? lastAt : 60 + 20 * index);
    }
    pdf.font("Helvetica-Bold").text(`Page ${page + 1}`, 50, 760);
  }
  pdf.end();
  return buffer(pdf);
}

const TEXT = "Changes are to be made in writing, and both parties get a copy of them.";

test.each([
  { what: "a heading", first: ["*XI. Law", TEXT, "*XII. Changes"], headings: ["XII. Changes"] },
  { what: "a title page", first: ["*Contract", TEXT, "*Leeds"], lastAt: 300 },
  { what: "the end of a text", first: ["*XI. Law", TEXT, "It may be sent by mail."] },
  { what: "a heading before the next", first: ["*XI. Law", TEXT, "*Ann Lee"], next: ["*Annex", TEXT] },
])("of pages that end with $what, only a heading without its text is named", async (page) => {
  const { first, next = [TEXT, TEXT], lastAt = FOOT, headings } = page;
  const { headingsAtFoot } = pageEndsToCheck(await pagesOf(await printed([first, next], lastAt))) as {
    headingsAtFoot?: object;
  };
  expect(headingsAtFoot).toEqual(headings && { headings, note: expect.stringContaining("pageBreakBefore") });
});

test("what stands alone on the last page is told with its cells apart, but no letter with a page of its own", async () => {
  const pdf = new PDFKit();
  pdf.text(TEXT).addPage().text("Saline 0.9%", 50, 60).text("54.68", 300, 60).text("Total", 50, 90).end();
  // 23 characters, fewer than half of the 71 on the page before. The letters below are about
  // equally long, so neither is left over.
  expect(pageEndsToCheck(await pagesOf(await buffer(pdf)))).toEqual({
    aloneOnLastPage: "Saline 0.9% 54.68\nTotal",
  });
  const letters = ["Dear Ann,", "Dear Li,"].map((name) => [name, TEXT]);
  expect(pageEndsToCheck(await pagesOf(await printed(letters, 100)))).toEqual({});
});
