import type { Bbox, Line, Page, Word } from "tesseract.js";
import { ARABIC_LETTER, inArabicOrder } from "./arabic.ts";
import type { Cell } from "./ruled-tables.ts";
import type { GreyPicture } from "./ruling-lines.ts";
import { LEAST_CONFIDENCE, type TextLine } from "./second-reading.ts";

/** In percent. Below it many words in Latin letters are wrong, but names may be right, and of Chinese signs about half are. */
export const LEAST_WORD_CONFIDENCE = 50;
/** In percent. On an Arabic page, only digits as in 12 reach it. */
export const CLEAR_CONFIDENCE = 85;
const MAX_OUTER_SHARE = 1 / 20;
/** Specks pass for as many, and words that lie on their side. */
export const FEW_LETTERS = 20;
/** The recogniser sets blanks between Chinese words. */
const BLANK_IN_CHINESE = /(?<=[\p{sc=Han}，。、：；！？（）]) +(?=[\p{sc=Han}，。、：；！？（）])/gu;

export interface ReadPage {
  readonly lines: readonly TextLine[];
  /** In percent. */
  readonly confidence: number;
  readonly rotateRadians: number;
  /** Papers lie on it at different angles. */
  readonly isCrossed: boolean;
  /** Where its lines were read. */
  readonly upright: GreyPicture;
  /** Of its ruled tables. */
  readonly cells: readonly Cell[];
  /** Only tells the language. */
  readonly isFirstLook?: boolean;
}

export const hasFigures = ({ lines }: ReadPage): boolean =>
  lines.some(({ words }) => words.some(({ text }) => /\p{N}/u.test(text)));

/** Of the middle one, or at another share from the lowest. */
export function lineHeightOf({ lines }: ReadPage, share = 1 / 2): number {
  const heights = lines
    .filter((line) => lettersIn(lineText(line)) > 2)
    .map(({ bbox }) => bbox.y1 - bbox.y0)
    .sort((one, other) => one - other);
  return heights[Math.floor(share * heights.length)] ?? 0;
}

export function chineseShareOf({ lines }: Pick<ReadPage, "lines">): number {
  const text = lines.map(lineText).join();
  return (text.match(/\p{sc=Han}/gu)?.length ?? 0) / (text.match(/\p{L}/gu)?.length ?? 1);
}

export const cleaned = (text: string): string => text.replace(BLANK_IN_CHINESE, "").trim();

export const lineText = ({ words }: Pick<TextLine, "words">): string =>
  words.map(({ text }) => text).join(" ");

const isUpright = ({ bbox: { x0, x1, y0, y1 } }: { readonly bbox: Bbox }): boolean => y1 - y0 > x1 - x0;

/**
 * Many of its words are read all the same, with certainty, and its rows are lost. In a column of Chinese each sign is mostly a word
 * of its own, and only the whole line stands.
 */
export function liesOnItsSide({ lines }: Pick<ReadPage, "lines">): boolean {
  const pieces = lines
    .flatMap((line) => (isUpright(line) ? { text: lineText(line), bbox: line.bbox } : line.words))
    .filter(({ text }) => lettersIn(text) > 1);
  const [all = 0, some = 0] = [pieces, pieces.filter(isUpright)].map((each) =>
    lettersIn(each.map(({ text }) => text).join()),
  );
  return some >= FEW_LETTERS && some > all / 2;
}

export const lettersIn = (text: string): number => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

/** Of each letter and digit, since rules and specks are taken for short words. */
export function meanConfidence(lines: readonly Pick<TextLine, "words">[]): number {
  const counts = lines.flatMap(({ words }) =>
    words.map(({ text, confidence }) => ({ confidence, letters: lettersIn(text) })),
  );
  const all = counts.reduce((sum, { letters }) => sum + letters, 0);
  return all === 0 ? 100 : counts.reduce((sum, one) => sum + one.letters * one.confidence, 0) / all;
}

/** Of the longer lines that were read with certainty, from the least. Above 0 where a line rises. */
export const tiltsOf = (lines: readonly Line[], leastLength: number): number[] =>
  lines
    .filter(({ bbox }) => bbox.x1 - bbox.x0 > leastLength * (bbox.y1 - bbox.y0))
    .filter(({ words }) => words.every(({ confidence }) => confidence >= LEAST_CONFIDENCE))
    .map(({ baseline: { x0, y0, x1, y1 } }) => Math.atan2(y0 - y1, x1 - x0))
    .sort((one, other) => one - other);

/** Without the outermost of many: a stamp or a formula may lie askew on a straight page. */
export function rangeOf(sorted: readonly number[]): number {
  const outer = Math.floor(sorted.length * MAX_OUTER_SHARE);
  return (sorted.at(-1 - outer) ?? 0) - (sorted[outer] ?? 0);
}

export const linesOf = ({ blocks }: Page): Line[] =>
  (blocks ?? [])
    .flatMap(({ paragraphs }) => paragraphs.flatMap(({ lines }) => lines))
    .map((line) => ({
      ...line,
      words: withMinusSigns(line.words.map(withoutReversal).map(withPlusBefore).map(withoutDirectionMarks)),
    }));

/** Where it stands in the page, after it was read by itself. */
export const placed = (line: Line, placeOf: (bbox: Bbox) => Bbox): Line => ({
  ...line,
  bbox: placeOf(line.bbox),
  baseline: { ...line.baseline, ...placeOf(line.baseline) },
  words: line.words.map((word) => ({
    ...word,
    bbox: placeOf(word.bbox),
    symbols: word.symbols.map((sign) => ({ ...sign, bbox: placeOf(sign.bbox) })),
  })),
});

/** The recogniser sets them around Arabic, where no search for a word expects them. */
const withoutDirectionMarks = (word: Word): Word => ({
  ...word,
  text: word.text.replace(/[\u200e\u200f]/g, ""),
});

/** A number without a blank before an Arabic name makes the recogniser tell both from the left. */
function withoutReversal(word: Word): Word {
  const letters = word.symbols.filter(({ text }) => ARABIC_LETTER.test(text));
  const [first, last] = [letters[0], letters.at(-1)];
  if (!first || !last || first.bbox.x1 > last.bbox.x0) return word;
  const symbols = inArabicOrder(word.symbols.toReversed());
  return {
    ...word,
    symbols,
    text: symbols
      .map(({ text }) => text)
      .join("")
      .trim(),
  };
}

/** Among Arabic words, the recogniser tells it behind a telephone number that it begins. */
function withPlusBefore(word: Word): Word {
  const [first] = word.symbols;
  const plus = word.symbols.find(({ text }) => text === "+");
  if (!first || !plus || plus.bbox.x0 >= first.bbox.x0) return word;
  const symbols = [plus, ...word.symbols.filter((sign) => sign !== plus)];
  return { ...word, symbols, text: symbols.map(({ text }) => text).join("") };
}

/** A long one is taken for the Chinese 一, and a loss would read as a gain. */
const withMinusSigns = (words: readonly Word[]): Word[] =>
  words.map((word, index) => {
    const [before, next] = [words[index - 1], words[index + 1]];
    if (word.text !== "一" || !next || !/^\p{N}/u.test(next.text)) return word;
    // The number of a row stands further from the next cell.
    const isNear = next.bbox.x0 - word.bbox.x1 < (next.bbox.y1 - next.bbox.y0) / 2;
    return isNear && !/\p{sc=Han}$/u.test(before?.text ?? "") ? { ...word, text: "-" } : word;
  });
