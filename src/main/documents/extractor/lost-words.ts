/*
 * Where a signature or a seal touches a Chinese line, the recogniser leaves out some of its words, and what is left reads like
 * a whole sentence. Chinese signs are all as wide as each other, so the length of the line's ink tells how many there are.
 */

import type { Bbox } from "tesseract.js";
import { UNREAD_FIGURE } from "./reading.ts";
import type { GreyPicture } from "./ruling-lines.ts";
import type { ReadWord, TextLine } from "./second-reading.ts";
import { inkIn, isChinese } from "./sign-places.ts";

/** Fewer do not tell how wide a sign is. */
const LEAST_SIGNS = 6;
/** Of a line's signs, so many stand beside another Chinese one. */
const CHINESE_SHARE = 1 / 3;
const MANY_LINES = 6;
// In widths of a sign.
const LEAST_LOST = 1.5;
const LONGEST_UNREAD = 2;
const WIDEST_LATIN = 0.62;
const BLANK = 0.9;
const NEAR = 0.4;
/** Of the usual width: then a line is set like most of the page. */
const SAME_SIZE = 0.12;

interface Sign {
  /** Where the recogniser sees it, which may be beside its place. */
  readonly middle: number;
  /** In widths of a Chinese sign, at most. */
  readonly width: number;
  readonly word: number;
}

/** `picture` is where the lines were read. */
export function withLostWords(lines: readonly TextLine[], picture: GreyPicture): TextLine[] {
  const measured = lines.map((line) => measure(line, picture));
  const whole = measured.flatMap((one) => (one ? [one.length / one.count] : []));
  // Among few lines, those that have lost words would tell the width.
  const usual = medianOf(whole.length < MANY_LINES ? measured.flatMap((one) => one?.steps ?? []) : whole);
  return lines.map((line, index) => {
    const one = measured[index];
    if (!one) return line;
    const isUsual = Math.abs(one.size / usual - 1) < SAME_SIZE;
    const size = isUsual ? usual : one.size;
    const lost = one.length / size - one.count;
    if (lost < LEAST_LOST) return line;
    const at = placeOfLoss(one.signs, one.start, size, lost);
    const before = line.words[at - 1]?.bbox ?? line.words[at]?.bbox ?? line.bbox;
    const bbox = { ...before, x0: before.x1, x1: line.words[at]?.bbox.x0 ?? before.x1 };
    const mark: ReadWord = { text: UNREAD_FIGURE, confidence: 0, bbox };
    return { ...line, words: line.words.toSpliced(at, 0, mark) };
  });
}

function measure({ words, bbox }: TextLine, picture: GreyPicture) {
  const steps: number[] = [];
  const signs = words.flatMap((word, index) => {
    const texts = word.text === UNREAD_FIGURE ? [word.text] : [...word.text];
    const width = (word.bbox.x1 - word.bbox.x0) / texts.length;
    return texts.map((text, at) => ({ text, index, middle: word.bbox.x0 + (at + 0.5) * width, width }));
  });
  for (const [index, sign] of signs.entries()) {
    const before = signs[index - 1];
    if (before && isChinese(before.text) && isChinese(sign.text)) steps.push(sign.middle - before.middle);
  }
  const size = medianOf(steps);
  if (steps.length < LEAST_SIGNS || steps.length < CHINESE_SHARE * signs.length || size <= 0)
    return undefined;
  const middle = medianOf(words.map((word) => (word.bbox.y0 + word.bbox.y1) / 2));
  const [top, foot] = [middle - NEAR * size, middle + NEAR * size].map(Math.round) as [number, number];
  const band: Bbox = { x0: 0, x1: picture.width, y0: Math.max(0, top), y1: Math.min(picture.height, foot) };
  if (band.y1 <= band.y0) return undefined;
  const isInk = inkIn(band, picture);
  const hasInk = (x: number) => {
    for (let y = band.y0; y < band.y1; y++) if (isInk(x, y)) return true;
    return false;
  };
  let [start, end, length] = [Math.max(0, bbox.x0), Math.min(picture.width, bbox.x1), 0];
  for (let x = start; x >= 0 && start - x < NEAR * size; x--) if (hasInk(x)) start = x;
  for (let x = end; x < picture.width && x - end < NEAR * size; x++) if (hasInk(x)) end = x + 1;
  let last = start;
  for (let x = start; x < end; x++) {
    if (!hasInk(x)) continue;
    length += x - last > BLANK * size ? 1 : x - last;
    last = x;
  }
  const wide = signs.map(
    ({ text, index, middle, width }): Sign => ({ middle, word: index, width: widthOf(text, width / size) }),
  );
  return { signs: wide, steps, size, start, length, count: wide.reduce((sum, sign) => sum + sign.width, 0) };
}

/** At most: marks may be as wide as Chinese signs. */
function widthOf(text: string, seen: number): number {
  if (text === UNREAD_FIGURE) return Math.min(seen, LONGEST_UNREAD);
  return /[\p{L}\p{N}]/u.test(text) && !isChinese(text) ? WIDEST_LATIN : 1;
}

/** Before which word: those behind the lost ones stand further to the right than the text before them tells. */
function placeOfLoss(signs: readonly Sign[], start: number, size: number, lost: number): number {
  let at = start;
  const late = signs.map(({ middle, width }) => {
    at += width * size;
    return (middle - at + (width * size) / 2) / size;
  });
  const starts = signs.flatMap(({ word }, index) => (word === signs[index - 1]?.word ? [] : [index]));
  const missOf = (from: number) =>
    late.reduce((sum, by, index) => sum + Math.abs(index < from ? by : by - lost), 0);
  const [best = 0] = [...starts, signs.length].toSorted((one, other) => missOf(one) - missOf(other));
  return signs[best]?.word ?? (signs.at(-1)?.word ?? -1) + 1;
}

const medianOf = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0;
