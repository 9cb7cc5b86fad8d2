/*
 * Of a figure at the right end of an Arabic line, the recogniser often tells the last digit alone, with a high confidence and in any
 * size: 186.400,00 comes out as 0, and 15 days as 5. The ink shows that more digits stand there. The % on the left of a figure comes
 * out as two digits, whose places overlap: 30% as 9630. Then the figure is read again by itself, as English.
 */

import type { Bbox, Line, Word } from "tesseract.js";
import { runsIn } from "./amounts-alone.ts";
import { ARABIC_LETTER } from "./arabic.ts";
import { UNREAD_FIGURE } from "./reading.ts";
import { medianOf } from "./ruled-tables.ts";
import type { GreyPicture } from "./ruling-lines.ts";
import { around } from "./sign-places.ts";

// In heights of a digit.
const WIDEST_GAP = 0.35;
/** The next word stands further from a 1 too. */
const WIDEST_BEHIND_ONE = 0.55;
const WIDTH_OF_ONE = 0.5;
const MOST_UNEVEN = 0.09;
const OVERLAP = 0.1;
const LONGEST_FIGURE = 12;
/** In percent. Digits as in ١٢ reach 62 when they are read as English. */
const SURE_ALONE = 85;
/** A single one may be a 1. */
const LETTERS = /^\D*\p{L}{2}\D*$/u;
const FIGURE = /^\d[\d.,:/-]*%?$/;

interface Figure {
  readonly bbox: Bbox;
  /** At least. */
  readonly digits: number;
}

/** Answers the words that stand in a part of the picture. */
type ReadAlone = (bbox: Bbox) => Promise<readonly Word[]>;

/** `picture` is where the lines were read. */
export async function withLostDigits(
  lines: readonly Line[],
  picture: GreyPicture,
  readAlone: ReadAlone,
): Promise<Line[]> {
  const result: Line[] = [];
  for (const line of lines) {
    let { words } = line;
    for (const read of line.words) {
      const isPercentage = /^\d\d[\d.,]*\d$/.test(read.text) && hasOverlap(read);
      const word = isPercentage ? percentage(read, await readAlone(read.bbox)) : read;
      words = words.map((other) => (other === read ? word : other));
      if (word !== read) continue;
      const figure = /\d/.test(word.text) && words.includes(word) && figureAround(word.bbox, picture);
      if (!figure) continue;
      const { bbox, digits } = figure;
      // An alef looks like a 1, so that a word beside the figure may seem to be a part of it.
      const there = words.filter(
        (other) => other === word || (isMiddleWithin(other.bbox, bbox) && !ARABIC_LETTER.test(other.text)),
      );
      // Two numbers with a blank between them may come out as one, the last digits first.
      const isJoined = FIGURE.test(word.text) && widthOf(word.bbox) > widthOf(bbox) + (bbox.y1 - bbox.y0);
      if (!isJoined && digits <= highSignsIn(there.map(({ text }) => text).join(""))) continue;
      const whole = isJoined ? unread(word) : wholeFigure(word, figure, await readAlone(bbox));
      words = words.flatMap((other) => (other === word ? [whole] : there.includes(other) ? [] : [other]));
    }
    result.push({ ...line, words, bbox: words.map(({ bbox }) => bbox).reduce(around, line.bbox) });
  }
  return result;
}

const widthOf = ({ x0, x1 }: Bbox): number => x1 - x0;

const isMiddleWithin = (one: Bbox, other: Bbox): boolean =>
  one.x0 + one.x1 > 2 * other.x0 && one.x0 + one.x1 < 2 * other.x1;

const hasOverlap = ({ symbols, bbox }: Word): boolean =>
  symbols.some((sign, at) => {
    const next = symbols[at + 1];
    return next && sign.bbox.x1 - next.bbox.x0 > OVERLAP * (bbox.y1 - bbox.y0);
  });

function percentage(word: Word, alone: readonly Word[]): Word {
  const text = alone.map((one) => one.text).join("");
  const [, figure] = /^%(\d[\d.,]*)$/.exec(text) ?? [];
  if (figure && word.text.endsWith(figure)) return { ...word, symbols: [], text: `${figure}%` };
  return text === word.text ? word : unread(word);
}

const unread = (word: Word, bbox = word.bbox): Word => ({ ...word, symbols: [], text: UNREAD_FIGURE, bbox });

function wholeFigure(word: Word, { bbox, digits }: Figure, alone: readonly Word[]): Word {
  // The ink beside it was that of a word.
  const same = alone.find((one) => one.text === word.text && one.confidence >= SURE_ALONE);
  if (same && alone.every((one) => one === same || LETTERS.test(one.text))) return word;
  const text = alone.map((one) => one.text).join("");
  const confidence = Math.min(...alone.map((one) => one.confidence));
  const isWhole = FIGURE.test(text) && highSignsIn(text) >= digits && confidence >= SURE_ALONE;
  if (!isWhole) return unread(word, bbox);
  return { ...word, symbols: alone.flatMap(({ symbols }) => symbols), text, confidence, bbox };
}

/** The stroke of a date may be as high as its digits. */
const highSignsIn = (text: string): number => text.match(/[^\s.,:-]/gu)?.length ?? 0;

/** All of a figure of which the recogniser has told a part. */
function figureAround(part: Bbox, picture: GreyPicture): Figure | undefined {
  const height = part.y1 - part.y0;
  if (height <= 0 || part.x1 <= part.x0) return undefined;
  const rim = Math.round(height / 4);
  const band: Bbox = {
    ...{ x0: 0, x1: picture.width },
    ...{ y0: Math.max(0, part.y0 - rim), y1: Math.min(picture.height, part.y1 + rim) },
  };
  const reach = LONGEST_FIGURE * height;
  const runs = runsIn(band, picture, part.x0 - reach, part.x1 + reach);
  const isInside = (run: Bbox) => isMiddleWithin(run, part);
  const high = runs.filter((run) => isInside(run) && run.y1 - run.y0 > height / 2);
  const [top, foot] = [medianOf(high.map(({ y0 }) => y0)), medianOf(high.map(({ y1 }) => y1))];
  const digit = foot - top;
  const isLevel = ({ y0, y1 }: Bbox) =>
    Math.abs(y0 - top) + Math.abs(y1 - foot) <= Math.max(2, MOST_UNEVEN * digit);
  const isOne = (run: Bbox) => isLevel(run) && run.x1 - run.x0 < WIDTH_OF_ONE * digit;
  const first = runs.findIndex((run) => isInside(run) && isLevel(run));
  if (digit <= 0 || first < 0) return undefined;
  /** The furthest digit that no blank parts from the first one. */
  const edgeOf = (side: 1 | -1): number => {
    let edge = first;
    for (let at = first; ; at += side) {
      const [here, next] = [runs[at], runs[at + side]];
      if (here && isLevel(here)) edge = at;
      if (!here || !next) return edge;
      const [left, right] = side === 1 ? [here, next] : [next, here];
      if (right.x0 - left.x1 >= (isOne(left) ? WIDEST_BEHIND_ONE : WIDEST_GAP) * digit) return edge;
    }
  };
  const signs = runs.slice(edgeOf(-1), edgeOf(1) + 1);
  // Digits may touch, and none is wider than high.
  const digits = signs.filter(isLevel).reduce((sum, { x0, x1 }) => sum + Math.ceil((x1 - x0) / digit), 0);
  return { bbox: signs.reduce(around), digits };
}
