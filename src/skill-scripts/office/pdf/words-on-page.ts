/*
 * Notes which words a PDF page holds and where they stand, so that its picture need not be read by
 * recognition. Glyphs are gathered as the page draws them, put in written order, and joined as
 * long as each stands close to the last. Each word then gets one box around its glyphs. A page
 * taken for a scan yields no words, and without words no note is written.
 */
import { createHash } from "node:crypto";
import type { PDFPageProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import {
  type DrawnGlyph,
  followGlyphs,
  hasTextFromTheRight,
  inWrittenOrder,
  isTurned,
  withPlainLetters,
} from "../../../shared/pdf-glyphs/index.ts";
import { noteOfWords, type PictureWord, wordsNoteOf } from "../../../shared/picture-words/index.ts";
import { writeWhole } from "../../base/index.ts";
import { isScanned } from "./scanned-words.ts";
import type { openPdf } from "./shown-pages.ts";

type Library = Awaited<ReturnType<typeof openPdf>>["library"];

/** In font sizes. What stands further apart is no word. */
const MOST_GAP = 0.25;
/** Below the base line. */
const DEPTH = 0.3;
const IS_WORD_ALONE = /\p{sc=Han}/u;

function isNext(glyph: DrawnGlyph, last: DrawnGlyph): boolean {
  const behind = Math.hypot(glyph.left - last.right, glyph.y - last.rightY);
  // Arabic runs from the right.
  const gap = Math.min(behind, Math.hypot(glyph.right - last.left, glyph.rightY - last.y));
  // At a font size of 12, a gap of 2.9 joins two glyphs and one of 3 parts them. A Han sign on
  // either side parts them at any distance.
  return gap < MOST_GAP * glyph.fontSize && !IS_WORD_ALONE.test(glyph.text + last.text);
}

function boxOf(glyphs: readonly DrawnGlyph[], width: number) {
  // Corners follow each glyph's own `up`, so the box also encloses slanted words.
  const corners = glyphs.flatMap(({ left, right, y, rightY, up: [across, down] }) =>
    [1, -DEPTH].flatMap((part) => [
      [left + part * across, y + part * down] as const,
      [right + part * across, rightY + part * down] as const,
    ]),
  );
  const [across, down] = [corners.map(([x]) => x), corners.map(([, y]) => y)];
  // Heights are shares of the width too, and may exceed 1: on a page 595 wide, 842 becomes 1.4151.
  const shareOf = (points: number) => Number((points / width).toFixed(4));
  return {
    ...{ left: shareOf(Math.min(...across)), right: shareOf(Math.max(...across)) },
    ...{ top: shareOf(Math.min(...down)), bottom: shareOf(Math.max(...down)) },
  };
}

/** As people write them. Null stands for a blank. */
function glyphsInOrder(glyphs: readonly DrawnGlyph[]): (DrawnGlyph | null)[] {
  if (!glyphs.some(({ text }) => hasTextFromTheRight(text)))
    return glyphs.map((glyph) => (glyph.text.trim() ? glyph : null));
  const signs = inWrittenOrder(glyphs).flatMap(({ text, glyphs }): readonly (DrawnGlyph | null)[] =>
    text.trim() ? glyphs : [null],
  );
  return [...signs, ...glyphs.filter(isTurned)];
}

async function wordsOn(page: PDFPageProxy, library: Library): Promise<PictureWord[]> {
  const { width } = page.getViewport({ scale: 1 });
  const glyphs: DrawnGlyph[] = [];
  const operators = await page.getOperatorList();
  followGlyphs(operators, page, library, (glyph) => glyphs.push(glyph));
  // This test needs the invisible glyphs as well, so they are dropped only after it.
  if (isScanned(glyphs, operators, library)) return [];
  const words: DrawnGlyph[][] = [];
  let last: DrawnGlyph | null = null;
  for (const glyph of glyphsInOrder(glyphs.filter(({ isInvisible }) => !isInvisible))) {
    if (glyph && last && isNext(glyph, last)) words.at(-1)?.push(glyph);
    else if (glyph) words.push([glyph]);
    // After a blank this is null, so the next glyph begins a new word however near it stands.
    last = glyph;
  }
  return words.map((word) => ({
    text: withPlainLetters(word.map(({ text }) => text).join("")),
    ...boxOf(word, width),
  }));
}

/** For whoever shows the picture to a model. Without it, the words have to be recognised, as on a scan. */
export async function noteWords(
  image: string,
  png: Uint8Array,
  page: PDFPageProxy,
  library: Library,
): Promise<void> {
  // A page that fails counts as one without words.
  const words = await wordsOn(page, library).catch(() => []);
  if (words.length === 0) return;
  // Ties the note to exactly these bytes.
  const digest = createHash("sha256").update(png).digest("hex");
  await writeWhole(wordsNoteOf(image), noteOfWords(digest, words));
}
