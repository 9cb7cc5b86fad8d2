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
import { type Comment, commentList } from "./comments.ts";
import { convertWithLayoutEngine } from "./layout-engine.ts";
import { joinParts, markdownTable } from "./markdown.ts";
import { FORM_NOTE, type Piece, readAdditions, withEntries } from "./pdf-annotations.ts";
import { findTables } from "./pdf-tables.ts";
import { gapBetween, WORD_GAP } from "./placed-text.ts";
import { type Reading, wholly } from "./reading.ts";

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

export async function readPdf(filePath: string): Promise<Reading> {
  const converted = await convertWithLayoutEngine(filePath);
  if (converted) return wholly(converted);
  const document = await openPdf(filePath);
  // Listing a page's glyphs would decode its pictures too.
  let withoutPictures: PDFDocumentProxy | undefined;
  const pageWithoutPictures = async (number: number) => {
    withoutPictures ??= await openPdf(filePath, { maxImageSize: 0 });
    return withoutPictures.getPage(number);
  };
  const texts: string[] = [];
  const scanned: number[] = [];
  const comments: Comment[] = [];
  let isForm = false;
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number);
    const pieces = await piecesOf(page, () => pageWithoutPictures(number));
    const printed = textOfPieces(pieces);
    const additions = await readAdditions(page, pieces);
    if (!printed || (printed.length <= MAX_STAMP_CHARS && (await showsScan(page)))) scanned.push(number - 1);
    texts.push(textOfPieces(withEntries(pieces, additions.entries)));
    comments.push(...additions.comments.map((comment) => ({ ...comment, page: number })));
    isForm ||= additions.isForm;
    page.cleanup();
  }
  const { pages, unread } =
    scanned.length > 0
      ? await (await import("./scanned-pages.ts")).withScannedPages(document, texts, scanned)
      : { pages: texts, unread: "" };
  const labels = await document.getPageLabels();
  const heading = (position: number) => {
    const [number, label] = [`${position + 1}`, labels?.[position] || ""];
    return `## Page ${number}${label && label !== number ? ` (numbered ${label})` : ""}`;
  };
  const text = joinParts([
    isForm ? FORM_NOTE : "",
    ...pages.map((page, position) => (page && pages.length > 1 ? `${heading(position)}\n\n${page}` : page)),
    commentList("## Comments", comments),
  ]);
  return { text, unread };
}

async function showsScan(page: PDFPageProxy): Promise<boolean> {
  const { fnArray, argsArray } = await page.getOperatorList();
  return fnArray.some((operation, position) => {
    const [mask, width, height] = argsArray[position] ?? [];
    if (operation === OPS.paintImageMaskXObject) return mask.width * mask.height >= MIN_SCAN_PIXELS;
    return operation === OPS.paintImageXObject && width * height >= MIN_SCAN_PIXELS;
  });
}

async function piecesOf(page: PDFPageProxy, pageOfGlyphs: () => Promise<PDFPageProxy>): Promise<Piece[]> {
  const items = (await page.getTextContent()).items.filter((item) => "str" in item);
  const given = items.map(({ str }) => str);
  const texts = given.some(hasArabic) ? await withLigaturesMended(given, await pageOfGlyphs()) : given;
  const viewport = page.getViewport({ scale: 1 });
  return items.map(({ str, transform, width, height, hasEOL }, position) => {
    const [left = 0, y = 0] = viewport.convertToViewportPoint(transform[4], transform[5]);
    const place = { left, right: left + width, y, lastY: y, lineCount: 1, fontSize: height || 1 };
    return { placed: { text: texts[position] ?? str, ...place }, endsLine: hasEOL };
  });
}

function textOfPieces(pieces: readonly Piece[]): string {
  const text = pieces
    .map(
      (piece, position) =>
        piece.placed.text + (piece.endsLine ? "\n" : blankBetween(piece, pieces[position + 1])),
    )
    .join("");
  const tables = findTables(pieces.map(({ placed }) => placed));
  return joinParts([text.trim(), ...tables.map(inReadingOrder).map(markdownTable)]);
}

/**
 * The library sets no blank where the text goes on to the left, as in Arabic: two numbers would read as one. Nor does
 * it know of the entries in a form.
 */
function blankBetween(piece: Piece, next: Piece | undefined): string {
  if (!next || !/\S$/.test(piece.placed.text) || !/^\S/.test(next.placed.text)) return "";
  const isLeftward = next.placed.left < piece.placed.left && gapBetween(piece.placed, next.placed) > WORD_GAP;
  return isLeftward || piece.isEntry || next.isEntry ? " " : "";
}
