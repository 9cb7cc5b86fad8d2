/* A misread figure looks like any other. A second reading in another size tells it from a right one. */

import type { Bbox, Word } from "tesseract.js";
import { UNREAD_FIGURE } from "./reading.ts";
import { isChinese } from "./sign-places.ts";

export type ReadWord = Pick<Word, "text" | "confidence" | "bbox"> & {
  /** The figures that the other reading has found there, where it does not tell enough. */
  readonly otherwise?: string;
};

export interface TextLine {
  readonly words: readonly ReadWord[];
  readonly bbox: Bbox;
}

/** In percent. Crumpled print reaches it, and nonsense does not. */
export const LEAST_CONFIDENCE = 70;

interface ReadLines {
  readonly lines: readonly TextLine[];
}

/** Of a scan with many pages: the shell tool ends after two minutes. */
export const LAST_COMPARISON_SECONDS = 75;
/** In percent, of a word that is read alone. Wrong ones reach 88. */
const LEAST_CERTAIN = 90;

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
  const withConfidence = (word: ReadWord, line: TextLine): ReadWord => {
    const middle = (word.bbox.y0 + word.bbox.y1) / 2 / scale;
    const there = others.filter(({ bbox }) => meets(word.bbox, bbox) && bbox.y0 < middle && bbox.y1 > middle);
    if (there.length === 0) return word;
    // One reading may join words that the other one parts. But "234.50" must not pass for a part of "1,234.50".
    const here = line.words.filter(({ bbox }) => there.some((other) => meets(bbox, other.bbox)));
    const found = figuresIn(there);
    const isSame = found.includes(figuresIn([word])) && figuresIn(here).includes(found);
    const surest = Math.max(word.confidence, Math.min(...there.map((one) => one.confidence)));
    const confidence = isSame ? surest : 0;
    const isDamaged = there.some(({ text }) => text === UNREAD_FIGURE);
    return { ...word, confidence, ...(confidence < LEAST_CONFIDENCE && !isDamaged && { otherwise: found }) };
  };
  const lines = page.lines.map((line) => ({
    ...line,
    words: line.words.map((word) => {
      if (/\p{N}/u.test(word.text)) return withConfidence(word, line);
      return isChinese(word.text) ? withSignCompared(word, line, others, scale) : word;
    }),
  }));
  return { ...page, lines };
}

/**
 * The sure figures of the other reading where this one has found nothing: at another size, the layout analysis passes over
 * others. They are still to be settled. `scale` is as above.
 */
export function figuresMissing(page: ReadLines, again: ReadLines, scale: number): TextLine[] {
  const scaled = ({ x0, x1, y0, y1 }: Bbox): Bbox => ({
    x0: Math.round(x0 * scale),
    x1: Math.round(x1 * scale),
    y0: Math.round(y0 * scale),
    y1: Math.round(y1 * scale),
  });
  const known = page.lines.flatMap(({ words }) => words.map(({ bbox }) => bbox));
  const isFree = (bbox: Bbox) =>
    !known.some((one) => one.x0 < bbox.x1 && one.x1 > bbox.x0 && one.y0 < bbox.y1 && one.y1 > bbox.y0);
  return again.lines.flatMap(({ words }) =>
    words.flatMap((word) => {
      const bbox = scaled(word.bbox);
      if (!/\p{N}/u.test(word.text) || word.confidence < LEAST_CERTAIN || !isFree(bbox)) return [];
      return { words: [{ ...word, bbox, confidence: 0, otherwise: figuresIn([word]) }], bbox };
    }),
  );
}

/**
 * Rare signs, as in names, are hard to read even where they are read right: the other reading may have found the same one
 * with more certainty. The recogniser tells the places of signs not well enough to say which of two others' it is, unless it
 * stands alone.
 */
function withSignCompared(
  word: ReadWord,
  line: TextLine,
  others: readonly ReadWord[],
  scale: number,
): ReadWord {
  const { x0, x1, y0, y1 } = word.bbox;
  const height = y1 - y0;
  const isNear = ({ bbox }: ReadWord, scale: number) =>
    bbox.y0 * scale < (y0 + y1) / 2 &&
    bbox.y1 * scale > (y0 + y1) / 2 &&
    bbox.x0 * scale < x1 + height &&
    bbox.x1 * scale > x0 - height;
  const near = others.filter((other) => isNear(other, scale));
  const same = near.filter(({ text }) => text.includes(word.text) || word.text.includes(text));
  if (
    same
      .map(({ text }) => text)
      .join("")
      .includes(word.text)
  )
    return { ...word, confidence: Math.max(word.confidence, Math.min(...same.map((one) => one.confidence))) };
  const [other, ...more] = near;
  const standsAlone = line.words.every((one) => one === word || !isNear(one, 1));
  if (!other || more.length > 0 || !standsAlone || !isChinese(other.text)) return word;
  return { ...word, text: (other.confidence > word.confidence ? other : word).text, confidence: 0 };
}

/** Where two readings differ, or both were a guess, the word is read once more alone, and two of three tell. */
export async function settled<Page extends ReadLines>(
  page: Page,
  readAlone: (word: ReadWord) => Promise<Pick<ReadWord, "text" | "confidence">>,
): Promise<Page> {
  const settle = async (word: ReadWord): Promise<ReadWord> => {
    const { otherwise } = word;
    if (otherwise === undefined || process.uptime() > LAST_COMPARISON_SECONDS) return word;
    const both = [figuresIn([word]), otherwise];
    const alone = await readAlone(word);
    const figures = figuresIn([alone]);
    // A digit is sooner lost than made up, and may be lost twice.
    const isWhole = both.every((one) => digitsIn(one) <= digitsIn(figures));
    const least = both[0] === both[1] ? LEAST_CONFIDENCE : LEAST_CERTAIN;
    const isSure = isWhole && alone.confidence >= least && both.includes(figures);
    return isSure ? { ...word, ...alone } : word;
  };
  const lines: TextLine[] = [];
  for (const line of page.lines) {
    const words: ReadWord[] = [];
    for (const word of line.words) words.push(await settle(word));
    lines.push({ ...line, words });
  }
  return { ...page, lines };
}

const digitsIn = (figures: string): number => figures.match(/\p{N}/gu)?.length ?? 0;

/** " - 1 234 56 ". A minus sign may stand apart in one reading, and comes out as any dash. */
function figuresIn(words: readonly Pick<ReadWord, "text">[]): string {
  const text = words.map((word) => word.text).join(" ");
  return ` ${text
    .replace(/[\p{Pd}−]/gu, " - ")
    .replace(/[^\p{N}-]+/gu, " ")
    .trim()} `;
}
