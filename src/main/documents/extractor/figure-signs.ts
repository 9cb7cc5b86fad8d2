/*
 * The recogniser passes over signs between digits or takes them for digits, with a high confidence and in any size: 44,88
 * comes out as 4488, 29,56 as 29756, and 72,10 S as 72,105. How far apart the digits stand tells, and what the page shows
 * between them.
 */

import type { Bbox, Line, Symbol as Sign, Word } from "tesseract.js";
import { likelyLetter } from "./look-alikes.ts";
import { UNREAD_FIGURE } from "./reading.ts";
import type { GreyPicture } from "./ruling-lines.ts";

/** In usual distances between digits. A comma or a blank adds half of one at least. */
const WIDE_STEP = 1.3;
/** Then the figure is in a wider typeface than the page's others. */
const WIDER_TYPE = 1.15;
/** In widths of a digit. A wider box has taken in what stands beside the digit. */
const WIDE_BOX = 1.25;
// In heights of a digit, up and down from its foot.
const HIGHEST_MARK = 0.45;
const COMMA_FOOT = 0.09;
/** In heights of a digit, between an amount and the letter behind it. */
const WIDEST_BLANK = 2;
/** Of the contrast between digits and paper. */
const INK = 0.4;

/** From one digit to the next in its word. */
interface Step {
  readonly from: Sign;
  readonly to: Sign;
  readonly length: number;
}

/** `picture` is where the lines were read. */
export function withSignsOfFigures(lines: readonly Line[], picture: GreyPicture): Line[] {
  const usual = medianOf(
    lines
      .flatMap((line) => line.words)
      .flatMap((word) => stepsOf(word, picture).map(({ length }) => length / digitHeight(word))),
  );
  const parted = lines.map((line) => ({
    ...line,
    words: line.words
      .map(withClearSigns)
      .flatMap((word) => partsOf(word, usual * digitHeight(word), picture)),
  }));
  const words = parted.flatMap((line) => line.words);
  return parted.map((line) => ({
    ...line,
    words: line.words.map((word, index) => {
      const [sign, ...others] = word.symbols;
      if (!isDigit(sign) || others.length > 0 || !isBehindFigure(word, line.words[index - 1])) return word;
      return { ...word, text: likelyLetter(sign, words, picture) ?? word.text };
    }),
  }));
}

/** A digit in a cell of its own is one: a clear 1 looks like the page's letters too. */
function isBehindFigure({ bbox }: Word, before: Word | undefined): boolean {
  const last = before?.symbols.at(-1);
  return isDigit(last) && bbox.x0 - last.bbox.x1 < WIDEST_BLANK * (last.bbox.y1 - last.bbox.y0);
}

const isDigit = (sign: Sign | undefined): sign is Sign => sign !== undefined && /^\d$/.test(sign.text);

export const digitsOf = ({ symbols }: Word): Sign[] => symbols.filter(isDigit);

const digitHeight = (word: Word): number => medianOf(digitsOf(word).map(({ bbox }) => bbox.y1 - bbox.y0));

const medianOf = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0;

const textOf = (signs: readonly Sign[]): string => signs.map(({ text }) => text).join("");

/** What is too low for a digit, between two others, is a comma or a point. A bracket as high as they are is a 1. */
function withClearSigns(word: Word): Word {
  const symbols = word.symbols.map((sign, index) => {
    const [before, next] = [word.symbols[index - 1], word.symbols[index + 1]];
    if (isBracket(sign))
      return isAsHighAs(sign, before) || isAsHighAs(sign, next) ? { ...sign, text: "1" } : sign;
    if (!isDigit(before) || !isDigit(sign) || !isDigit(next)) return sign;
    return { ...sign, text: markIn(sign.bbox, before.bbox) ?? sign.text };
  });
  return textOf(symbols) === textOf(word.symbols) ? word : { ...word, symbols, text: textOf(symbols) };
}

const isBracket = ({ text }: Sign): boolean => /^[[\]|]$/.test(text);

/** A bracket reaches below the digit beside it, and a 1 that was taken for one does not. */
function isAsHighAs({ bbox: { y0, y1 } }: Sign, digit: Sign | undefined): boolean {
  if (!isDigit(digit)) return false;
  const height = digit.bbox.y1 - digit.bbox.y0;
  return Math.max(Math.abs(y0 - digit.bbox.y0), Math.abs(y1 - digit.bbox.y1)) < COMMA_FOOT * height;
}

/** Undefined where the ink reaches too high for a comma or a point beside the digit. */
export function markIn(ink: Bbox, { y0, y1 }: Bbox): string | undefined {
  const height = y1 - y0;
  if (ink.y0 < y1 - HIGHEST_MARK * height) return undefined;
  return ink.y1 > y1 + COMMA_FOOT * height ? "," : ".";
}

function stepsOf({ symbols }: Word, picture: GreyPicture): Step[] {
  const digits = symbols.filter(isDigit);
  const width = medianOf(digits.map(({ bbox }) => bbox.x1 - bbox.x0));
  const boxes = new Map(
    digits.map((sign) => {
      const { x0, x1 } = sign.bbox;
      const next = symbols[symbols.indexOf(sign) + 1];
      if (next && hasCommaBehind(sign, next, picture))
        return [sign, { ...sign.bbox, x1: Math.min(x1, x0 + width), y1: next.bbox.y1 }];
      // That of the last sign may reach as far as the next word.
      const isWide = sign !== symbols.at(-1) && x1 - x0 > WIDE_BOX * width;
      return [sign, { ...sign.bbox, x0: isWide ? x1 - width : x0 }];
    }),
  );
  return symbols.flatMap((sign, index) => {
    const before = symbols[index - 1];
    const [from, to] = [before && boxes.get(before), boxes.get(sign)];
    if (!before || !from || !to) return [];
    const byEdges = to.x0 - from.x0;
    const byEnds = to.x1 - from.x1;
    const usual = sign === symbols.at(-1) ? byEdges : (byEdges + byEnds) / 2;
    // In Arabic, that of the first sign may have taken in the comma behind the figure.
    const length = before === symbols[0] ? Math.min(usual, byEnds) : usual;
    return [{ from: { ...before, bbox: from }, to: { ...sign, bbox: to }, length }];
  });
}

/** The box of a digit may have taken in the comma behind it. Nothing else reaches so low. */
function hasCommaBehind({ bbox }: Sign, next: Sign, { data, width }: GreyPicture): boolean {
  const { x0, x1, y0, y1 } = next.bbox;
  const isLow = bbox.y1 > y1 + COMMA_FOOT * (y1 - y0);
  if (!isLow || bbox.x1 - bbox.x0 <= WIDE_BOX * (x1 - x0)) return false;
  const middle = Math.round((bbox.x0 + bbox.x1) / 2);
  const darkestFrom = (left: number, right: number) => {
    let darkest = 255;
    for (let y = y1 + 1; y < bbox.y1; y++)
      for (let x = left; x < right; x++) darkest = Math.min(darkest, data[y * width + x] ?? 255);
    return darkest;
  };
  return darkestFrom(middle, bbox.x1) < darkestFrom(bbox.x0, middle);
}

/** With the mark that stands in a wide step, or as two words where nothing does. */
function partsOf(word: Word, usual: number, picture: GreyPicture): Word[] {
  const steps = stepsOf(word, picture);
  const wide = steps.filter(({ length }) => length > WIDE_STEP * usual);
  if (wide.length === 0 || Math.min(...steps.map(({ length }) => length)) > WIDER_TYPE * usual) return [word];
  const parts: Sign[][] = [[]];
  for (const [index, sign] of word.symbols.entries()) {
    const step = wide.find(({ to }) => to.bbox.x1 === sign.bbox.x1);
    const ink = step && inkBetween(step, picture);
    const mark = step && ink && markIn(ink, step.from.bbox);
    // Boxes that overlap stand in the wrong place, and the ink is that of a digit.
    const isMisplaced = (word.symbols[index + 1]?.bbox.x0 ?? sign.bbox.x1) < sign.bbox.x1;
    if (ink && !mark) return [isMisplaced ? word : { ...word, text: UNREAD_FIGURE }];
    if (ink && mark) parts.at(-1)?.push({ ...sign, text: mark, bbox: ink });
    else if (step) parts.push([]);
    parts.at(-1)?.push(sign);
  }
  return parts.map((symbols) => {
    const [x0, x1] = [symbols[0]?.bbox.x0 ?? 0, symbols.at(-1)?.bbox.x1 ?? 0];
    return { ...word, symbols, text: textOf(symbols), bbox: { ...word.bbox, x0, x1 } };
  });
}

function inkBetween({ from, to }: Step, { data, width, height }: GreyPicture): Bbox | undefined {
  const { x0, x1, y0, y1 } = from.bbox;
  const bottom = Math.min(height, Math.round(y1 + (y1 - y0) / 3));
  const shadeAt = (x: number, y: number) => data[y * width + x] ?? 0;
  let [darkest, lightest] = [255, 0];
  for (let y = y0; y < bottom; y++)
    for (let x = x0; x < to.bbox.x0; x++) {
      darkest = Math.min(darkest, shadeAt(x, y));
      lightest = Math.max(lightest, shadeAt(x, y));
    }
  const limit = lightest - INK * (lightest - darkest);
  let ink: Bbox | undefined;
  // The edges of the digits are grey.
  for (let y = y0; y < bottom; y++)
    for (let x = x1 + 1; x < to.bbox.x0 - 1; x++)
      if (shadeAt(x, y) < limit)
        ink = {
          x0: Math.min(x, ink?.x0 ?? x),
          y0: ink?.y0 ?? y,
          x1: Math.max(x + 1, ink?.x1 ?? 0),
          y1: y + 1,
        };
  return ink;
}
