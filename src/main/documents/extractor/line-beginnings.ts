/*
 * Short line beginnings that stand below each other, such as 问： and 答： or the numbers of a list, are taken for one standing
 * line of nonsense, and each line comes out without its own. The ink beside a line tells.
 */

import type { Bbox, Line, Word } from "tesseract.js";
import { isMostlyArabic } from "./arabic.ts";
import { isClauseNumber } from "./clause-numbers.ts";
import { UNREAD_FIGURE } from "./reading.ts";
import { lineText } from "./recognised-lines.ts";
import type { GreyPicture } from "./ruling-lines.ts";
import { LEAST_CONFIDENCE, type TextLine } from "./second-reading.ts";
import { around, inkIn, isChinese } from "./sign-places.ts";

// In heights of a line.
const LEAST_STANDING = 1.8;
/** Behind a colon, half of its place is blank. */
const WIDEST_GAP = 1.2;
/** The marks behind numbers may pass for a column of their own. */
const WIDEST_DISTANCE = 3;
const LEAST_INK = 0.3;
const RIM = 0.15;
/** A comma reaches below the line. */
const HIGHEST_REST = 0.4;
const LONGEST_BEGINNING = 6;
/** From the number of a clause to its text. */
const WIDEST_INDENT = 7;
/** Specks are lower than a digit. */
const LEAST_DIGIT = 0.5;
/** In percent. Those that were read right reach far more. */
const LEAST_OF_BEGINNING = 50;

const hasSign = ({ text }: Pick<Word, "text">): boolean => /[\p{L}\p{N}]/u.test(text);

export interface LostBeginning {
  readonly line: Line;
  readonly ink: Bbox;
}

/** By their middles: a figure that only touches the next row must not join it. */
export const isBeside = (one: Bbox, other: Bbox): boolean =>
  Math.abs(one.y0 + one.y1 - other.y0 - other.y1) < Math.min(one.y1 - one.y0, other.y1 - other.y0);

/** Really standing text has no lying lines beside it. A 一 by itself may pass for a mark. */
export function isColumnOfBeginnings({ words, bbox, confidence }: Line, lines: readonly Line[]): boolean {
  if (!words.some(hasSign))
    return lines.some(
      (line) =>
        line.words.some(({ text }) => isChinese(text)) &&
        line.bbox.y0 < bbox.y0 &&
        line.bbox.y1 > bbox.y1 &&
        line.bbox.x0 >= bbox.x1 &&
        line.bbox.x0 - bbox.x1 < WIDEST_GAP * (line.bbox.y1 - line.bbox.y0),
    );
  if (confidence >= LEAST_CONFIDENCE || bbox.y1 - bbox.y0 < bbox.x1 - bbox.x0) return false;
  const beside = lines.filter(({ bbox: { x0, x1, y0, y1 } }) => {
    const height = y1 - y0;
    const isLower = LEAST_STANDING * height < bbox.y1 - bbox.y0 && x1 - x0 > height;
    const isRight = x0 > (bbox.x0 + bbox.x1) / 2 && x0 - bbox.x1 < WIDEST_DISTANCE * height;
    return isLower && isRight && (y0 + y1) / 2 > bbox.y0 && (y0 + y1) / 2 < bbox.y1;
  });
  return beside.length > 1;
}

/** The text beside a number that was read alone, at the left of all else in its row. */
function textOfClause<Any extends TextLine>(number: Any, lines: readonly Any[]): Any | undefined {
  if (!isClauseNumber(lineText(number))) return undefined;
  const { x1, y0, y1 } = number.bbox;
  const [text] = lines
    .filter((line) => line !== number && isBeside(line.bbox, number.bbox))
    .toSorted((one, other) => one.bbox.x0 - other.bbox.x0);
  if (!text || text.bbox.x0 < x1 || text.bbox.x0 - x1 > WIDEST_INDENT * (y1 - y0)) return undefined;
  const said = lineText(text);
  return /\p{L}{2}/u.test(said) && !isMostlyArabic(said) ? text : undefined;
}

/** Where the numbers of clauses stand that were read apart from their texts. */
const marginOf = (lines: readonly Line[]): Bbox | undefined =>
  lines
    .filter((line) => textOfClause(line, lines))
    .map(({ bbox }) => bbox)
    .reduce<Bbox | undefined>((all, bbox) => (all ? around(all, bbox) : bbox), undefined);

/** `columns` are known to hold beginnings. Elsewhere, ink that goes on above or below belongs to no line. */
export function lostBeginnings(
  lines: readonly Line[],
  columns: readonly Line[],
  picture: GreyPicture,
): LostBeginning[] {
  return lines.flatMap((line) => {
    const { x0, x1, y0, y1 } = line.bbox;
    const height = y1 - y0;
    const middle = (y0 + y1) / 2;
    const isKnown = columns.some(({ bbox }) => bbox.x0 < x0 && bbox.y0 < middle && bbox.y1 > middle);
    if (height <= 0 || x1 <= x0 || !(isKnown || line.words.some(({ text }) => isChinese(text)))) return [];
    const ends = lines
      .filter(({ bbox }) => bbox.x0 < x0 && isBeside(bbox, line.bbox))
      .map(({ bbox }) => bbox.x1);
    const isInk = inkIn(line.bbox, picture);
    const hasInk = (x: number, from: number, to: number) => {
      for (let y = Math.max(0, Math.round(from)); y < Math.min(picture.height, to); y++)
        if (isInk(x, y)) return true;
      return false;
    };
    const first = Math.max(0, ...ends, x0 - LONGEST_BEGINNING * height);
    let start = x0;
    for (let x = x0 - 1; x >= first && start - x <= WIDEST_GAP * height; x--)
      if (hasInk(x, y0, y1)) start = x;
    if (x0 - start < LEAST_INK * height) return [];
    const ink = { x0: start, y0, x1: x0, y1 };
    const hasBlank = (from: number) => {
      for (let y = Math.round(from); y < from + HIGHEST_REST * height; y++) {
        let x = start;
        while (x < x0 && !hasInk(x, y, y + 1)) x++;
        if (x === x0) return true;
      }
      return false;
    };
    return isKnown || (hasBlank(y0 - HIGHEST_REST * height) && hasBlank(y1)) ? [{ line, ink }] : [];
  });
}

/**
 * A single digit is too small for the layout analysis, so some clauses come without their numbers. Those that were found tell where the
 * others stand.
 */
export function lostNumbers(lines: readonly Line[], picture: GreyPicture): LostBeginning[] {
  const margin = marginOf(lines);
  if (!margin) return [];
  return lines.flatMap((line) => {
    const { x0, y0, y1 } = line.bbox;
    const height = y1 - y0;
    const isBegun = lines.some(({ bbox }) => bbox.x0 < x0 && isBeside(bbox, line.bbox));
    if (isBegun || x0 < margin.x1 || x0 - margin.x1 > WIDEST_INDENT * height) return [];
    const isInk = inkIn(line.bbox, picture);
    const inkedRows = (from: number, to: number) => {
      let count = 0;
      for (let y = Math.max(0, Math.round(from)); y < Math.min(picture.height, to); y++) {
        let x = margin.x0;
        while (x < margin.x1 && !isInk(x, y)) x++;
        if (x < margin.x1) count += 1;
      }
      return count;
    };
    // What goes on above or below is no number.
    const rest = HIGHEST_REST * height;
    const isDigit =
      inkedRows(y0, y1) >= LEAST_DIGIT * height && inkedRows(y0 - rest, y0) + inkedRows(y1, y1 + rest) < rest;
    return isDigit ? [{ line, ink: { x0: margin.x0, x1: x0, y0, y1 } }] : [];
  });
}

/** Nothing else, so that no column is seen in it again. */
export function pictureOfLines(
  lost: readonly LostBeginning[],
  { data, width, height }: GreyPicture,
): GreyPicture {
  const alone = new Uint8Array(data.length).fill(255);
  for (const { line, ink } of lost) {
    const rim = Math.round(RIM * (ink.y1 - ink.y0));
    const [left, right] = [Math.max(0, ink.x0 - rim), Math.min(width, line.bbox.x1 + rim)];
    for (let y = Math.max(0, ink.y0 - rim); y < Math.min(height, ink.y1 + rim); y++)
      alone.set(data.subarray(y * width + left, y * width + right), y * width + left);
  }
  return { data: alone, width, height };
}

/** Each line as it was `readAgain`, or with a mark where its beginning stands. */
export function withBeginnings(
  lines: readonly Line[],
  lost: readonly LostBeginning[],
  readAgain: readonly Line[],
): Line[] {
  const found = new Map(lost.map((one) => [one.line, one]));
  return lines.map((line) => {
    const ink = found.get(line)?.ink;
    if (!ink) return line;
    const middle = (ink.y0 + ink.y1) / 2;
    const whole = readAgain.find(
      ({ bbox, confidence }) =>
        bbox.y0 < middle && bbox.y1 > middle && bbox.x0 < ink.x1 && confidence >= LEAST_CONFIDENCE,
    );
    if (whole)
      return {
        ...whole,
        words: whole.words.map((word) => {
          const isDoubtful = word.bbox.x0 < ink.x1 && word.confidence < LEAST_OF_BEGINNING;
          return isDoubtful && hasSign(word) ? { ...word, text: UNREAD_FIGURE } : word;
        }),
      };
    const mark = { ...line.words[0], text: UNREAD_FIGURE, confidence: 0, symbols: [], bbox: ink };
    return { ...line, words: [mark, ...line.words] } as Line;
  });
}

/** Speakers and the numbers of clauses that were read as a column of their own come before their texts. */
export function withSpeakers(lines: readonly TextLine[]): TextLine[] {
  const speakers = new Map<TextLine, TextLine>();
  for (const speaker of lines) {
    const clause = textOfClause(speaker, lines);
    if (clause) speakers.set(clause, speaker);
    const { x1, y0, y1 } = speaker.bbox;
    if (!/[:：]$/.test(speaker.words.at(-1)?.text ?? "")) continue;
    const said = lines.find(
      ({ words, bbox }) =>
        bbox.x0 >= x1 &&
        bbox.x0 - x1 < WIDEST_GAP * (y1 - y0) &&
        isBeside(bbox, speaker.bbox) &&
        [...speaker.words, ...words].some(({ text }) => isChinese(text)),
    );
    if (said) speakers.set(said, speaker);
  }
  const whole = (line: TextLine): TextLine => {
    const speaker = speakers.get(line);
    if (!speaker) return line;
    const { words, bbox } = whole(speaker);
    return { words: [...words, ...line.words], bbox: { ...line.bbox, x0: bbox.x0 } };
  };
  const joined = new Set(speakers.values());
  return lines.filter((line) => !joined.has(line)).map(whole);
}
