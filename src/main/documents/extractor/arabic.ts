import { normalizeUnicode, OPS } from "pdfjs-dist/legacy/build/pdf.mjs";
import type { Glyph, Operators } from "../../../shared/pdf-glyphs/index.ts";
import type { Piece } from "./pdf-annotations.ts";
import {
  CELL_GAP,
  gapBetween,
  isSameLine,
  joined,
  type PlacedText,
  ROW_GAP,
  WORD_GAP,
} from "./placed-text.ts";

const ARABIC_LETTER = /(?=\p{L})\p{sc=Arabic}/u;
/** Alef never joins the lam after it: such a glyph is a lam-alef that its writer has already turned round. */
const TURNED_LAM_ALEF = /^[اأإآ]ل$/;
/** Letters by the shape they take in a word. Nobody types these, so no search finds them. */
const SHAPED_LETTERS = /[\uFB50-\uFDCF\uFDF2\uFE70-\uFEFC]+/g;
/** In font sizes. */
const MIN_WIDTH = 0.02;
/** Each beside its opposite. */
const BRACKETS = "()[]{}<>«»";

export const hasArabic = (text: string): boolean => ARABIC_LETTER.test(text);

/** The first column of a table that is mostly Arabic stands on the right. */
export function inReadingOrder(rows: readonly string[][]): string[][] {
  const isRightToLeft = isMostlyArabic(rows.flat().join(""));
  return rows.map((row) => (isRightToLeft ? row.toReversed() : row));
}

/**
 * The library turns a drawn line round letter by letter, and so also the letters of one glyph, such as lam-alef. Only
 * the page's glyphs tell these from the article, which has the same letters. A text that they do not spell stays as it is.
 */
export function withLigaturesMended(texts: readonly string[], operators: Operators): string[] {
  const glyphs = arabicGlyphsOf(operators);
  const drawn = glyphs.flat();
  const mended = glyphs.flatMap((letters) =>
    TURNED_LAM_ALEF.test(letters.join("")) ? letters : letters.toReversed(),
  );
  let end = 0;
  return texts.map((text) => {
    const letters = [...text].filter(hasArabic).reverse();
    const start = end;
    end += letters.length;
    if (drawn.slice(start, end).join("") !== letters.join("")) return text;
    const due = mended.slice(start, end);
    return [...text].map((character) => (hasArabic(character) ? due.pop() : character)).join("");
  });
}

/** The Arabic letters of each glyph, in the order in which the page draws them. */
function arabicGlyphsOf({ fnArray, argsArray }: Operators): string[][] {
  const shown = fnArray.flatMap((operation, position): Glyph[] =>
    operation === OPS.showText ? argsArray[position][0] : [],
  );
  return shown.map((glyph) =>
    typeof glyph === "number" ? [] : [...normalizeUnicode(glyph.unicode)].filter(hasArabic),
  );
}

/**
 * Browsers draw a line of Arabic from left to right, in many texts, and the library turns round each text by itself.
 * Elsewhere one Arabic text never follows another to the right.
 */
export function withLinesFromTheRight(pieces: readonly Piece[]): Piece[] {
  const runs: Piece[][] = [];
  for (const piece of pieces) {
    const run = runs.at(-1);
    if (run && !run.at(-1)?.endsLine && followsToTheRight(piece.placed, run)) run.push(piece);
    else runs.push([piece]);
  }
  const isDrawnFromTheLeft = runs.some((run) => /R[DSN]*R/.test(kindsOf(run.map(({ placed }) => placed))));
  if (!isDrawnFromTheLeft) return [...pieces];
  const isRightToLeft = isMostlyArabic(pieces.map(({ placed }) => placed.text).join(""));
  return runs.flatMap((run) => {
    const all = run.map(({ placed }) => placed);
    const texts = all.filter((text, position) => !isBlankInLigature(text, all[position - 1]));
    if (!kindsOf(texts).includes("R")) return run;
    return [{ placed: inWrittenOrder(texts, isRightToLeft), endsLine: run.some(({ endsLine }) => endsLine) }];
  });
}

/** Vowel signs and parts of a ligature have next to none, and may stand beside their letter. */
const hasWidth = ({ left, right, fontSize }: PlacedText): boolean => right - left > MIN_WIDTH * fontSize;

/** The library sees a gap between the parts of a ligature. */
const isBlankInLigature = (text: PlacedText, before: PlacedText | undefined): boolean =>
  !text.text.trim() && (!hasWidth(text) || text.left < (before?.left ?? text.left));

function followsToTheRight(text: PlacedText, run: readonly Piece[]): boolean {
  const last = run.at(-1)?.placed;
  const before = run.findLast(({ placed }) => placed.text.trim() && hasWidth(placed))?.placed ?? last;
  // A blank has no size of its own.
  if (!before || !isSameLine(before, text)) return false;
  const isNear = gapBetween(before, text) <= (last?.text.trim() ? CELL_GAP : ROW_GAP);
  return isNear && (!hasWidth(text) || text.left > before.left);
}

/** `texts` stand from left to right. */
function inWrittenOrder(texts: readonly PlacedText[], isRightToLeft: boolean): PlacedText {
  // Latin words keep their order, with the numbers after them, and so do the parts of a date.
  const keptStretch = isRightToLeft ? /L(?:[LDSN]*[LD])?|D(?:S?D)*|./g : /R(?:[RDSN]*R)?|./g;
  const parts = [...kindsOf(texts).matchAll(keptStretch)].map(({ 0: kinds, index }) => {
    const part = texts.slice(index, index + kinds.length);
    if (!isRightToLeft && kinds.startsWith("R")) return inWrittenOrder(part, true);
    const whole = part.reduce(joinedInOrder);
    return isRightToLeft && kinds !== "R" ? { ...whole, text: seenFromTheRight(whole.text) } : whole;
  });
  return (isRightToLeft ? parts.reverse() : parts).reduce(joinedInOrder);
}

function joinedInOrder(first: PlacedText, second: PlacedText): PlacedText {
  const isApart = hasWidth(second) && gapBetween(first, second) > WORD_GAP;
  const between = isApart && /\S$/.test(first.text) && /^\S/.test(second.text) ? " " : "";
  return { ...joined(first, second, between), fontSize: Math.max(first.fontSize, second.fontSize) };
}

/** A bracket is drawn as it looks, the stop after a number or a Latin word stands left of it, and so does a further number. */
function seenFromTheRight(text: string): string {
  const withStopBehind = (word: string) => word.replace(/^([.,:;]+)(.+)$/, "$2$1");
  // A telephone number that begins with its plus sign was kept in order.
  if (/\p{L}|^\+/u.test(text)) return withStopBehind(text);
  if (/\p{N}/u.test(text)) return text.split(/(\s+)/).map(withStopBehind).reverse().join("");
  const opposite = (sign: string) => BRACKETS[BRACKETS.indexOf(sign) ^ 1] ?? sign;
  return [...text].reverse().map(opposite).join("");
}

export const isMostlyArabic = (text: string): boolean => {
  const letters = text.match(/\p{L}/gu) ?? [];
  return letters.filter(hasArabic).length > letters.length / 2;
};

/** One letter a text: R for Arabic, L for other letters, D for digits, S for what stands within a number, or N. */
const kindsOf = (texts: readonly PlacedText[]): string =>
  texts
    .map(({ text }) => {
      if (hasArabic(text)) return "R";
      if (/\p{L}/u.test(text)) return "L";
      if (/\p{N}/u.test(text)) return "D";
      return /^[.,:/٫٬]$/.test(text) ? "S" : "N";
    })
    .join("");

/**
 * A vowel sign's own shape stands for a blank that bears it. The strokes that lengthen a word in justified text come as
 * control characters.
 */
export const withPlainLetters = (text: string): string =>
  text
    .replace(/\p{Cc}/gu, "")
    .replace(SHAPED_LETTERS, (shaped) => shaped.normalize("NFKC").replace(/ (?=\p{M})/gu, ""));
