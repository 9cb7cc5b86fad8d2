/* Documents and archives for tests and benchmarks, written by the libraries that the agent's scripts use. */

import { createRequire } from "node:module";
import { buffer } from "node:stream/consumers";
import { gzipSync } from "node:zlib";
import { Document, type IPropertiesOptions, Packer } from "docx";
import ExcelJS from "exceljs";
import PdfDocument from "pdfkit";
import { pack } from "tar-stream";
import { ZipFile } from "yazl";

/* Without the names that the libraries put in an author's place. */

export const wordFile = (content: IPropertiesOptions): Promise<Buffer> =>
  Packer.toBuffer(new Document({ creator: " ", lastModifiedBy: " ", ...content }));

export async function workbookFile(fill: (workbook: ExcelJS.Workbook) => void): Promise<Buffer> {
  const workbook = new ExcelJS.Workbook();
  workbook.creator = " ";
  workbook.lastModifiedBy = " ";
  fill(workbook);
  return Buffer.from(await workbook.xlsx.writeBuffer());
}

/** Each slide has a text, the rows of a table, or a chart with notes. */
export async function slidesFile(
  slides: readonly (string | string[][] | { series: object; notes: string })[],
  author = "",
): Promise<Buffer> {
  const Presentation = createRequire(import.meta.url)("pptxgenjs");
  const presentation = new Presentation();
  Object.assign(presentation, { author, company: "" });
  for (const content of slides) {
    const slide = presentation.addSlide();
    if (Array.isArray(content)) slide.addTable(content);
    else if (typeof content !== "string") slide.addChart("bar", [content.series]).addNotes(content.notes);
    else if (content) slide.addText(content, { x: 1, y: 1 });
  }
  return await presentation.write({ outputType: "nodebuffer" });
}

export function pdfFile(draw: (pdf: PDFKit.PDFDocument) => void, options?: PDFKit.PDFDocumentOptions) {
  const pdf = new PdfDocument(options);
  draw(pdf);
  pdf.end();
  return buffer(pdf);
}

export function zipFile(
  entries: Readonly<Record<string, string | Buffer>>,
  mode = 0o100755,
): Promise<Buffer> {
  const zip = new ZipFile();
  for (const [name, content] of Object.entries(entries)) zip.addBuffer(Buffer.from(content), name, { mode });
  zip.end();
  return buffer(zip.outputStream);
}

/** A text is the content of a program. */
export async function tarFile(
  entries: Readonly<Record<string, string | { linkTo: string }>>,
): Promise<Buffer> {
  const tar = pack();
  for (const [name, entry] of Object.entries(entries)) {
    if (typeof entry === "string") tar.entry({ name, mode: 0o755 }, entry);
    else tar.entry({ name, type: "symlink", linkname: entry.linkTo });
  }
  tar.finalize();
  return gzipSync(await buffer(tar));
}
