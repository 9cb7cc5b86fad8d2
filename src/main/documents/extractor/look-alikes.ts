/* Behind an amount the recogniser expects a digit, and takes the S of "72,10 S" for a 5. The page's other letters tell. */

import type { Bbox, Symbol as Sign, Word } from "tesseract.js";
import { distinct } from "../../../shared/values/index.ts";
import type { GreyPicture } from "./ruling-lines.ts";

/** Each letter is compared in so many points. */
const COLUMNS = 12;
const ROWS = 16;
/** Of the contrast between letter and paper. One letter differs from itself by less, and a 5 from an S by more. */
const SAME_SHAPE = 0.09;
/** Of its height, and of its width. An O is wider than a 0. */
const HEIGHT_RANGE = 0.1;
const WIDTH_RANGE = 0.2;

/** For a digit that stands alone. Undefined where it looks like the page's other digits. */
export function likelyLetter(digit: Sign, words: readonly Word[], picture: GreyPicture): string | undefined {
  const isLetters = ({ text }: Word) => /^\p{L}{3,}$/u.test(text);
  const letter = likeliest(
    digit,
    words.filter(isLetters).flatMap(({ symbols }) => symbols),
    picture,
  );
  // The last digit of a figure may be such a letter too.
  const digits = words.flatMap(({ symbols }) => symbols.slice(0, -1));
  return letter && !isLikeOthers(digit, digits, picture) ? letter.text : undefined;
}

/** Whether another of them that was read as the same digit looks like it. */
export const isLikeOthers = (digit: Sign, signs: readonly Sign[], picture: GreyPicture): boolean =>
  likeliest(
    digit,
    signs.filter(({ text }) => text === digit.text),
    picture,
  ) !== undefined;

/** Answers what the ink at a place shows: undefined where it looks like none of the signs, or like several. */
export function signsLike(signs: readonly Sign[], picture: GreyPicture): (bbox: Bbox) => string | undefined {
  const known = signs.map(({ text, bbox }) => ({ text, bbox, shape: shapeOf(bbox, picture) }));
  return (bbox) => {
    const shape = shapeOf(bbox, picture);
    const alike = known.filter(
      (other) => isAsLarge(other.bbox, bbox) && differenceOf(shape, other.shape) < SAME_SHAPE,
    );
    const [text, ...others] = distinct(alike.map((other) => other.text));
    return others.length === 0 ? text : undefined;
  };
}

function likeliest(sign: Sign, signs: readonly Sign[], picture: GreyPicture): Sign | undefined {
  const shape = shapeOf(sign.bbox, picture);
  const [best] = signs
    .filter(({ bbox }) => isAsLarge(bbox, sign.bbox))
    .map((other) => ({ other, difference: differenceOf(shape, shapeOf(other.bbox, picture)) }))
    .toSorted((one, other) => one.difference - other.difference);
  return best && best.difference < SAME_SHAPE ? best.other : undefined;
}

function isAsLarge(one: Bbox, other: Bbox): boolean {
  const isNear = (length: number, otherLength: number, range: number) =>
    Math.abs(length - otherLength) <= Math.max(1, range * otherLength);
  const isAsHigh = isNear(one.y1 - one.y0, other.y1 - other.y0, HEIGHT_RANGE);
  return isAsHigh && isNear(one.x1 - one.x0, other.x1 - other.x0, WIDTH_RANGE);
}

/** From black to white, whatever the light. */
function shapeOf({ x0, y0, x1, y1 }: Bbox, { data, width }: GreyPicture): number[] {
  const shades = Array.from({ length: ROWS * COLUMNS }, (_, at) => {
    const x = x0 + ((at % COLUMNS) + 0.5) * ((x1 - x0) / COLUMNS) - 0.5;
    const y = y0 + (Math.floor(at / COLUMNS) + 0.5) * ((y1 - y0) / ROWS) - 0.5;
    const [left, top] = [Math.max(0, Math.floor(x)), Math.max(0, Math.floor(y))];
    const rowAt = (row: number) => {
      const [one = 0, next = one] = data.subarray(row * width + left, row * width + left + 2);
      return one + (next - one) * (x - left);
    };
    return rowAt(top) + (rowAt(top + 1) - rowAt(top)) * (y - top);
  });
  const [darkest, lightest] = [Math.min(...shades), Math.max(...shades)];
  return shades.map((shade) => (shade - darkest) / (lightest - darkest || 1));
}

const differenceOf = (one: readonly number[], other: readonly number[]): number =>
  one.reduce((sum, shade, at) => sum + Math.abs(shade - (other[at] ?? 0)), 0) / one.length;
