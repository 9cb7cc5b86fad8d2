import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import path from "node:path";
import {
  getDocument,
  OPS,
  type PDFDocumentProxy,
  type PDFPageProxy,
  VerbosityLevel,
} from "pdfjs-dist/legacy/build/pdf.mjs";
import { hasArabic, inReadingOrder, withLigaturesMended } from "./arabic.ts";
import { convertWithLayoutEngine } from "./layout-engine.ts";
import { joinParts, markdownTable } from "./markdown.ts";
import { findTables } from "./pdf-tables.ts";
import { gapBetween, type PlacedText, WORD_GAP } from "./placed-text.ts";

/** Scanner programs and archives put their name, a date or a page number on a scan as text. */
const MAX_STAMP_CHARS = 80;
/** An A4 page at 100 dots an inch has nearly a million. */
const MIN_SCAN_PIXELS = 800_000;

async function openPdf(filePath: string, options?: { maxImageSize: number }): Promise<PDFDocumentProxy> {
  const library = path.dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));
  return getDocument({
    ...options,
    data: new Uint8Array(await readFile(filePath)),
    // Without the character maps, Chinese in a font that is not embedded reads as empty.
    cMapUrl: `${path.join(library, "cmaps")}/`,
    standardFontDataUrl: `${path.join(library, "standard_fonts")}/`,
    wasmUrl: `${path.join(library, "wasm")}/`,
    isEvalSupported: false,
    verbosity: VerbosityLevel.ERRORS,
  }).promise;
}

export async function readPdf(filePath: string): Promise<string> {
  const converted = await convertWithLayoutEngine(filePath);
  if (converted) return converted;
  const document = await openPdf(filePath);
  // Listing a page's glyphs would decode its pictures too.
  let withoutPictures: PDFDocumentProxy | undefined;
  const pageWithoutPictures = async (number: number) => {
    withoutPictures ??= await openPdf(filePath, { maxImageSize: 0 });
    return withoutPictures.getPage(number);
  };
  const pages: string[] = [];
  const scanned: number[] = [];
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number);
    const text = await pageText(page, () => pageWithoutPictures(number));
    if (!text || (text.length <= MAX_STAMP_CHARS && (await showsScan(page)))) scanned.push(pages.length);
    pages.push(text);
    page.cleanup();
  }
  if (scanned.length === 0) return joinParts(pages);
  const { withScannedPages } = await import("./scanned-pages.ts");
  return joinParts(await withScannedPages(document, pages, scanned));
}

async function showsScan(page: PDFPageProxy): Promise<boolean> {
  const { fnArray, argsArray } = await page.getOperatorList();
  return fnArray.some((operation, position) => {
    const [mask, width, height] = argsArray[position] ?? [];
    if (operation === OPS.paintImageMaskXObject) return mask.width * mask.height >= MIN_SCAN_PIXELS;
    return operation === OPS.paintImageXObject && width * height >= MIN_SCAN_PIXELS;
  });
}

async function pageText(page: PDFPageProxy, pageOfGlyphs: () => Promise<PDFPageProxy>): Promise<string> {
  const items = (await page.getTextContent()).items.filter((item) => "str" in item);
  const given = items.map(({ str }) => str);
  const texts = given.some(hasArabic) ? await withLigaturesMended(given, await pageOfGlyphs()) : given;
  const viewport = page.getViewport({ scale: 1 });
  const placed = items.map(({ str, transform, width, height }, position) => {
    const [left = 0, y = 0] = viewport.convertToViewportPoint(transform[4], transform[5]);
    return {
      text: texts[position] ?? str,
      left,
      right: left + width,
      y,
      lastY: y,
      lineCount: 1,
      fontSize: height || 1,
    };
  });
  const text = placed
    .map(
      (piece, position) =>
        piece.text + (items[position]?.hasEOL ? "\n" : blankBetween(piece, placed[position + 1])),
    )
    .join("");
  return joinParts([text.trim(), ...findTables(placed).map(inReadingOrder).map(markdownTable)]);
}

/** The library sets no blank where the text goes on to the left, as in Arabic: two numbers would read as one. */
function blankBetween(piece: PlacedText, next: PlacedText | undefined): string {
  const isLeftward = next && next.left < piece.left && gapBetween(piece, next) > WORD_GAP;
  return isLeftward && /\S$/.test(piece.text) && /^\S/.test(next.text) ? " " : "";
}
