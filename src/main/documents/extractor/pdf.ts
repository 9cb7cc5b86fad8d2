import { readFile } from "node:fs/promises";
import path from "node:path";
import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { lockedMessage, PASSWORD_TEXT_VARIABLE, triesOf } from "../../../shared/locked-files/index.ts";
import {
  type DrawnGlyph,
  drawSoftMasks,
  FONT_NAMES,
  followGlyphs,
  lendFonts,
  type PaintedBox,
  type ShownPicture,
  uncertainOrdersIn,
  withPlainLetters,
  withWrittenLines,
} from "../../../shared/pdf-glyphs/index.ts";
import { hasUncertainSeries, type UnclearNumbers } from "../../../shared/text-direction/index.ts";
import { distinct, fieldsOf, textOf } from "../../../shared/values/index.ts";
import { withBrokenWords } from "./broken-words.ts";
import { type Comment, commentList } from "./comments.ts";
import { withCutLines } from "./cut-lines.ts";
import { withGridCells } from "./drawn-grids.ts";
import { drawnOn, drawnTexts } from "./drawn-texts.ts";
import { hasStackedTexts, linesAmong, STACKED_NOTE, withFormulas } from "./fractions.ts";
import { convertWithLayoutEngine } from "./layout-engine.ts";
import { advice, joinParts, ourWords } from "./markdown.ts";
import { cellsInColumns, withHeadsJoined } from "./narrow-columns.ts";
import { pageText, textOfPieces } from "./page-text.ts";
import {
  FORM_NOTE,
  type Link,
  linkList,
  numbered,
  type Piece,
  readAdditions,
  withEntries,
} from "./pdf-annotations.ts";
import { canvasLibrary, getDocument, OPS, PDF_LIBRARY_FOLDER, Util, VerbosityLevel } from "./pdf-library.ts";
import { linesOf, type Table } from "./pdf-tables.ts";
import { notesInPdf } from "./photo-notes.ts";
import { isSameLine, overlap, type PlacedText, type Span } from "./placed-text.ts";
import { withRadicalsAsLetters } from "./radicals.ts";
import { type Reading, unlessItFails, wholly } from "./reading.ts";
import { cutAtRoots, rootsOf } from "./roots.ts";
import type { ScannedPage } from "./scanned-pages.ts";
import { unclearNumbersNote } from "./seen-numbers.ts";
import { withSpreadLinesClosed } from "./spread-lines.ts";
import { followWideSheets } from "./wide-sheets.ts";

/** Of a page's height. Archives, courts and scanner programs put stamps and headers on a scan as text. */
const MAX_STAMPED_SHARE = 0.25;
/** In font sizes. */
const LINE_HEIGHT = 1.5;
// In points.
const NARROWEST_CELL = 8;
const SLACK = 1;
/** In font sizes, below the base line. A line between rows stands lower. */
const UNDERLINE = 0.18;
/** An A4 page at 100 dots an inch has nearly a million. */
const MIN_SCAN_PIXELS = 800_000;
/** Of a page's area. Letters are scanned with a margin, or cut off below their last line. */
const MIN_SCAN_SHARE = 0.5;
/** In points. */
const STRIP_GAP = 1;
const BESIDE_TEXT =
  "[This page also shows pictures. If there are words in them, as on a receipt, they are not read here: look at the page itself for them.]";
const SIZES_NOTE =
  "[On this page, nothing tells whether sizes such as 160 × 85 × 74 were written from the right, as they are read here, or from the left. Where it matters which number is the length or the height, say that their order is not certain.]";
const SERIES_NOTE =
  "[On this page, doses such as 1-0-2 are read from the left, as they look. Other programs turn them behind Arabic words, so unless your own scripts made this file, 1-0-2 may have been meant as 2-0-1: say that it is not certain which number is for the morning.]";

async function openPdf(filePath: string, options?: { maxImageSize: number }): Promise<PDFDocumentProxy> {
  const passwordText = process.env[PASSWORD_TEXT_VARIABLE];
  const task = getDocument({
    ...FONT_NAMES,
    ...options,
    data: new Uint8Array(await readFile(filePath)),
    // Without the character maps, Chinese in a font that is not embedded reads as empty.
    cMapUrl: `${path.join(PDF_LIBRARY_FOLDER, "cmaps")}/`,
    standardFontDataUrl: `${path.join(PDF_LIBRARY_FOLDER, "standard_fonts")}/`,
    wasmUrl: `${path.join(PDF_LIBRARY_FOLDER, "wasm")}/`,
    isEvalSupported: false,
    verbosity: VerbosityLevel.ERRORS,
  });
  task.onPassword = triesOf(passwordText);
  const document = await task.promise.catch((error) => {
    throw error?.name === "PasswordException"
      ? new Error(`LOCKED_FILE: ${lockedMessage(passwordText)}`)
      : error;
  });
  lendFonts(document.canvasFactory, canvasLibrary);
  drawSoftMasks(document);
  return document;
}

/** Where what a document is called mostly stands. */
const TITLE_PAGES = 3;
/** Whoever sends a whole book doesn't wait until all of it is read. */
const MAX_READ_PAGES = 100;

export async function lookBesideText(filePath: string) {
  const document = await openPdf(filePath, { maxImageSize: 0 });
  const comments: Comment[] = [];
  let [beginning, words] = ["", ""];
  // The library gives some Arabic letters, and those that are spread over a line, in the order in which they are drawn.
  const asWritten = async (page: PDFPageProxy) =>
    textOfPieces((await piecesOf(page, async () => page)).pieces);
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number);
    comments.push(...(await readAdditions(page, [])).comments);
    const items = number <= MAX_READ_PAGES ? (await page.getTextContent()).items : [];
    for (const item of items) if ("str" in item) words += item.hasEOL ? `${item.str}\n` : item.str;
    if (number <= TITLE_PAGES) beginning += `${(await unlessItFails(asWritten(page))) ?? ""}\n`;
    page.cleanup();
  }
  const { info, metadata } = await document.getMetadata();
  const about = fieldsOf(info);
  const [title = "", author = "", program = "", ...typed] = [
    ...["Title", "Author", "Creator", "Subject", "Keywords"].map((name) => textOf(about[name])),
  ];
  const firm = ["Company", "Manager"].map((name) => textOf(fieldsOf(about.Custom)[name]));
  return {
    pages: document.numPages,
    comments,
    title,
    // Newer programs name them here once more, and others take them out of one place only.
    people: distinct([author, ...[metadata?.get("dc:creator")].flat().map(textOf), ...firm]),
    program,
    typed,
    beginning,
    words: [words],
    photos: await unlessItFails(notesInPdf(filePath, document)),
  };
}

export async function readPdf(filePath: string): Promise<Reading> {
  const converted = await convertWithLayoutEngine(filePath);
  if (converted) return wholly(withSpreadLinesClosed(withRadicalsAsLetters(converted)));
  const document = await openPdf(filePath);
  // Listing a page's glyphs would decode its pictures too.
  let withoutPictures: PDFDocumentProxy | undefined;
  const pageWithoutPictures = async (number: number) => {
    withoutPictures ??= await openPdf(filePath, { maxImageSize: 0 });
    return withoutPictures.getPage(number);
  };
  const texts: string[] = [];
  const scanned: ScannedPage[] = [];
  /** Scans with a text of their own, which a scanner program has recognised, and what people have typed over it. */
  const layered: (ScannedPage & { readonly typed: string })[] = [];
  const comments: Comment[] = [];
  const links: Link[] = [];
  /** The positions of pages whose text does not tell what belongs above or below. */
  const stacked = new Set<number>();
  /** Of those whose sizes may have been written the other way round. */
  const withSizes = new Set<number>();
  /** Of those with pictures beside their text. */
  const illustrated = new Set<number>();
  const unclear: UnclearNumbers = new Map();
  let isForm = false;
  let tableBefore: Table | undefined;
  const readOn = followWideSheets();
  const readPage = async (number: number) => {
    const page = await document.getPage(number);
    const { pieces, isInvisible, isWhole, uncertain } = await piecesOf(
      page,
      () => pageWithoutPictures(number),
      tableBefore?.columns,
    );
    const printed = textOfPieces(pieces);
    const additions = await readAdditions(page, pieces);
    const shown = printed && leavesRoom(pieces, page) ? await picturesOn(page) : "";
    if (uncertain?.hasSizes) withSizes.add(number - 1);
    for (const [text, other] of uncertain?.numbers ?? []) unclear.set(text, other);
    const isScan = !printed || shown === "scan";
    if (shown === "beside") illustrated.add(number - 1);
    const { text, lastTable } = pageText(withEntries(pieces, additions.entries), tableBefore);
    if (isScan) scanned.push({ position: number - 1, printed: pieces.map(({ placed }) => placed) });
    else if (isInvisible) {
      const typed = textOfPieces(withEntries([], additions.entries));
      layered.push({ position: number - 1, printed: [], typed });
    } else if (!isWhole || hasStackedTexts(pieces)) stacked.add(number - 1);
    const { width, height } = page.getViewport({ scale: 1 });
    const read = readOn({ number, pieces, width, height, text, table: lastTable });
    texts[number - 1] = read.text;
    tableBefore = read.table;
    comments.push(...additions.comments.map((comment) => ({ ...comment, page: number })));
    const place = document.numPages > 1 && { page: number };
    links.push(...additions.links.map((link) => ({ ...link, ...place })));
    isForm ||= additions.isForm;
    page.cleanup();
  };
  for (let number = 1; number <= document.numPages; number++) {
    texts.push("");
    // It may still be drawn, and its picture read.
    if ((await unlessItFails(readPage(number))) === null) scanned.push({ position: number - 1, printed: [] });
  }
  const lengthOf = ({ position }: ScannedPage) => texts[position]?.length ?? 0;
  const [longest] = layered.toSorted((one, other) => lengthOf(other) - lengthOf(one));
  const isWronglyLayered = async (page: ScannedPage) =>
    (await picturesOn(await document.getPage(page.position + 1))) === "scan" &&
    (await import("./scanned-pages.ts")).isWronglyLayered(document, texts, page);
  // One page speaks for all, which one program has read. To decode the pictures of a whole book would take minutes.
  if (longest && (await unlessItFails(isWronglyLayered(longest)))) {
    scanned.push(...layered);
    for (const { position, typed } of layered) texts[position] = typed;
  }
  const { pages, ...left } =
    scanned.length > 0
      ? await (await import("./scanned-pages.ts")).withScannedPages(document, texts, scanned)
      : { pages: texts, unread: "" };
  const labels = await unlessItFails(document.getPageLabels());
  const heading = (position: number) => {
    const [number, label] = [`${position + 1}`, labels?.[position] || ""];
    return ourWords(`## Page ${number}${label && label !== number ? ` (numbered ${label})` : ""}`);
  };
  const text = joinParts([
    isForm ? ourWords(FORM_NOTE) : "",
    unclearNumbersNote(unclear),
    ...pages.map((page, position) =>
      joinParts([
        page && pages.length > 1 ? heading(position) : "",
        page && stacked.has(position) ? advice(STACKED_NOTE) : "",
        page && withSizes.has(position) ? advice(SIZES_NOTE) : "",
        hasUncertainSeries(page) ? advice(SERIES_NOTE) : "",
        page,
        illustrated.has(position) ? advice(BESIDE_TEXT, "[with pictures]") : "",
      ]),
    ),
    commentList("## Comments", numbered(comments)),
    linkList(links),
  ]);
  return { text: withSpreadLinesClosed(withRadicalsAsLetters(text)), ...left };
}

function leavesRoom(pieces: readonly Piece[], page: PDFPageProxy): boolean {
  const lines = linesOf(pieces.map(({ placed }) => placed).filter(({ text }) => text.trim()));
  const height = lines.reduce((sum, [first]) => sum + LINE_HEIGHT * (first?.fontSize ?? 0), 0);
  return height <= MAX_STAMPED_SHARE * page.getViewport({ scale: 1 }).height;
}

/**
 * A scan fills its page. Photos beside typed text have as many pixels, and mostly no words: to look for some takes many seconds. Empty
 * without large pictures.
 */
async function picturesOn(page: PDFPageProxy): Promise<"scan" | "beside" | ""> {
  const pictures: ShownPicture[] = [];
  const show = (picture: ShownPicture) => {
    // So the library names a picture that several pages share: their background.
    if (picture.name.startsWith("g_")) return;
    // Some scanners cut a page into strips.
    const above = pictures.findIndex((other) => touches(other, picture));
    const [strip = picture] = above < 0 ? [] : pictures.splice(above, 1);
    pictures.push(strip === picture ? picture : joinedPicture(strip, picture));
  };
  followGlyphs(await page.getOperatorList(), page, { OPS, Util }, () => undefined, undefined, show);
  const { width, height } = page.getViewport({ scale: 1 });
  const large = pictures.filter(({ pixels }) => pixels >= MIN_SCAN_PIXELS);
  const fillsPage = ({ left, right, top, bottom }: ShownPicture) =>
    (right - left) * (bottom - top) >= MIN_SCAN_SHARE * width * height;
  if (large.some(fillsPage)) return "scan";
  return large.length > 0 ? "beside" : "";
}

const touches = (one: ShownPicture, other: ShownPicture): boolean =>
  Math.max(one.left, other.left) <= Math.min(one.right, other.right) + STRIP_GAP &&
  Math.max(one.top, other.top) <= Math.min(one.bottom, other.bottom) + STRIP_GAP;

const joinedPicture = (one: ShownPicture, other: ShownPicture): ShownPicture => ({
  name: one.name,
  left: Math.min(one.left, other.left),
  right: Math.max(one.right, other.right),
  top: Math.min(one.top, other.top),
  bottom: Math.max(one.bottom, other.bottom),
  pixels: one.pixels + other.pixels,
});

async function piecesOf(
  page: PDFPageProxy,
  pageOfGlyphs: () => Promise<PDFPageProxy>,
  columnsBefore: readonly Span[] = [],
): Promise<{
  pieces: Piece[];
  isInvisible: boolean;
  isWhole: boolean;
  uncertain?: ReturnType<typeof uncertainOrdersIn>;
}> {
  const items = (await page.getTextContent()).items.filter((item) => "str" in item);
  if (items.length === 0) return { pieces: [], isInvisible: false, isWhole: true };
  const { glyphs, boxes } = await drawnOn(await pageOfGlyphs());
  const viewport = page.getViewport({ scale: 1 });
  const pieces = items.map(({ str, transform, width, height, hasEOL }) => {
    const [left = 0, y = 0] = viewport.convertToViewportPoint(transform[4], transform[5]);
    const [across = 0, down = 0] = Util.transform(viewport.transform, transform);
    const scale = Math.hypot(across, down) || 1;
    const direction = [across / scale, down / scale] as const;
    const place = { left, right: left + width, y, lastY: y, lineCount: 1, fontSize: height || 1, direction };
    return { placed: { text: str, ...place }, endsLine: hasEOL };
  });
  const texts = drawnTexts(glyphs);
  const drawn = withHeadsJoined(texts);
  const cells = cellsInColumns(drawn, columnsBefore);
  const lines = linesAmong(boxes);
  const roots = rootsOf(glyphs, lines);
  const written = cutAtRoots(withLinesAsWritten(pieces, glyphs), roots, glyphs);
  const { pieces: whole, isWhole } = withFormulas(withLinesNamed(written, texts), lines, roots);
  const cut = cells.size > 0 ? whole.flatMap((piece) => cutIntoCells(piece, drawn, cells)) : whole;
  return {
    isWhole,
    uncertain: uncertainOrdersIn(glyphs),
    pieces: withBrokenWords(withGridCells(withFloors(withCutLines(cut, glyphs), boxes), boxes)),
    isInvisible: glyphs.every((glyph) => glyph.isInvisible || !glyph.text.trim()),
  };
}

function withFloors(pieces: readonly Piece[], boxes: readonly PaintedBox[]): Piece[] {
  const wide = boxes.filter(({ left, right }) => right - left >= NARROWEST_CELL);
  return pieces.map((piece) => {
    const { left, right, y, fontSize } = piece.placed;
    let floor = Number.POSITIVE_INFINITY;
    for (const box of wide) {
      // A line that is drawn under words ends with them.
      const isUnder = box.left < left + SLACK && box.right > right - SLACK;
      if (!isUnder || box.right - box.left <= right - left + SLACK) continue;
      for (const edge of [box.top, box.bottom])
        if (edge > y + UNDERLINE * fontSize) floor = Math.min(floor, edge);
    }
    return Number.isFinite(floor) ? { ...piece, placed: { ...piece.placed, floor } } : piece;
  });
}

function withLinesAsWritten(pieces: readonly Piece[], glyphs: readonly DrawnGlyph[]): Piece[] {
  const texts = pieces.map(({ placed, endsLine }) => ({ ...placed, endsLine }));
  return withWrittenLines(texts, glyphs, ({ written, ...line }, replaced) => ({
    ...line,
    text: written,
    lastY: line.y,
    lineCount: 1,
    endsLine: replaced.some(({ endsLine }) => endsLine),
  })).map(({ endsLine, ...placed }) => ({
    placed: { ...placed, text: withPlainLetters(placed.text) },
    endsLine,
  }));
}

/** The library parts the words of a justified line, which the page draws as one text. Several blanks stand between cells. */
function withLinesNamed(pieces: readonly Piece[], drawn: readonly PlacedText[]): Piece[] {
  const lines = drawn.filter(({ text }) => /\S \S/.test(text) && !text.includes("  "));
  return pieces.map((piece) => {
    const { left, right } = piece.placed;
    const middle = { left: (left + right) / 2, right: (left + right) / 2 };
    const line = lines.find((text) => isSameLine(text, piece.placed) && overlap(text, middle));
    return line ? { ...piece, placed: { ...piece.placed, line } } : piece;
  });
}

/** The library joins texts that stand near each other, and so the figures of two narrow columns into one. */
function cutIntoCells(
  { placed, endsLine }: Piece,
  drawn: readonly PlacedText[],
  cells: ReadonlySet<PlacedText>,
): Piece[] {
  const parts = drawn.filter((text) => isSameLine(text, placed) && overlap(text, placed));
  const letters = (texts: readonly PlacedText[]) => texts.map(({ text }) => text.replace(/\s/g, "")).join("");
  if (!parts.some((part) => cells.has(part))) return [{ placed, endsLine }];
  if (letters(parts) !== letters([placed])) {
    const cellText = parts.find(
      (part) => cells.has(part) && part.left <= placed.left + SLACK && part.right >= placed.right - SLACK,
    );
    return [{ placed: { ...placed, ...(cellText && { cellText }) }, endsLine }];
  }
  return parts.map((part, position) => ({
    placed: { ...part, text: part.text.trim(), ...(cells.has(part) && { isCell: true }) },
    endsLine: endsLine && position === parts.length - 1,
  }));
}
