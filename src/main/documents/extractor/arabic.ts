import type { Bbox } from "tesseract.js";

interface PlacedWord {
  readonly text: string;
  readonly bbox: Bbox;
}

export const ARABIC_LETTER = /(?=\p{L})\p{sc=Arabic}/u;

/** The first column of a table that is mostly Arabic stands on the right. */
export function inReadingOrder(rows: readonly string[][]): string[][] {
  const isRightToLeft = isMostlyArabic(rows.flat().join(""));
  return rows.map((row) => (isRightToLeft ? row.toReversed() : row));
}

export const isMostlyArabic = (text: string): boolean => {
  const letters = text.match(/\p{L}/gu) ?? [];
  return letters.filter((letter) => ARABIC_LETTER.test(letter)).length > letters.length / 2;
};

/** What was read cell by cell stands from the left, also an Arabic name. */
export const asRead = <Word extends PlacedWord>(words: readonly Word[]): readonly Word[] =>
  isMostlyArabic(words.map(({ text }) => text).join(" "))
    ? inArabicOrder(words.toSorted((one, other) => other.bbox.x0 - one.bbox.x0))
    : words;

/** Of pieces from the right. Foreign words and figures between them run from the left. */
export function inArabicOrder<Piece extends { readonly text: string }>(pieces: readonly Piece[]): Piece[] {
  const runs: Piece[][] = [];
  for (const piece of pieces) {
    const run = runs.at(-1);
    if (run && ![...run, piece].some(({ text }) => ARABIC_LETTER.test(text))) run.unshift(piece);
    else runs.push([piece]);
  }
  return runs.flat();
}
