/* A misread figure looks like any other. A second reading in another size tells it from a right one. */

import type { Bbox, Word } from "tesseract.js";

export type ReadWord = Pick<Word, "text" | "confidence" | "bbox">;

export interface TextLine {
  readonly words: readonly ReadWord[];
  readonly bbox: Bbox;
}

interface ReadLines {
  readonly lines: readonly TextLine[];
}

/** Of a scan with many pages: the shell tool ends after two minutes. */
const LAST_COMPARISON_SECONDS = 75;

/**
 * Answers for each page in turn whether to read it twice. That is spared where the pace so far would not bring the other
 * pages to their end in time.
 */
export function secondReadings(count: number): () => boolean {
  const start = process.uptime();
  let begun = 0;
  return () => {
    const now = process.uptime();
    const pace = (now - start) / Math.max(1, begun);
    begun += 1;
    return pace * (count - begun) <= Math.max(0, LAST_COMPARISON_SECONDS - now);
  };
}

/**
 * A misread figure comes out otherwise at another size, and a right one the same, also where one of the two readings
 * found it hard.
 */
export function compared<Page extends ReadLines>(page: Page, again: ReadLines, scale: number): Page {
  const others = again.lines.flatMap(({ words }) => words);
  const meets = (one: Bbox, other: Bbox) => other.x0 < one.x1 / scale && other.x1 > one.x0 / scale;
  const confidenceOf = (word: ReadWord, line: TextLine): number => {
    const middle = (word.bbox.y0 + word.bbox.y1) / 2 / scale;
    const there = others.filter(({ bbox }) => meets(word.bbox, bbox) && bbox.y0 < middle && bbox.y1 > middle);
    if (there.length === 0) return word.confidence;
    // One reading may join words that the other one parts. But "234.50" must not pass for a part of "1,234.50".
    const here = line.words.filter(({ bbox }) => there.some((other) => meets(bbox, other.bbox)));
    const found = figuresIn(there);
    const isSame = found.includes(figuresIn([word])) && figuresIn(here).includes(found);
    return isSame ? Math.max(word.confidence, Math.min(...there.map(({ confidence }) => confidence))) : 0;
  };
  const lines = page.lines.map((line) => ({
    ...line,
    words: line.words.map((word) =>
      /\p{N}/u.test(word.text) ? { ...word, confidence: confidenceOf(word, line) } : word,
    ),
  }));
  return { ...page, lines };
}

/** " - 1 234 56 ". A minus sign may stand apart in one reading, and comes out as any dash. */
function figuresIn(words: readonly ReadWord[]): string {
  const text = words.map((word) => word.text).join(" ");
  return ` ${text
    .replace(/[\p{Pd}−]/gu, " - ")
    .replace(/[^\p{N}-]+/gu, " ")
    .trim()} `;
}
