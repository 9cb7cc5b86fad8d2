/*
 * Among Chinese signs the recogniser knows no "¥", "€" or "£". It takes them for digits, or for Chinese signs together with the
 * 1 behind them, and is sure of it: ¥180000 comes out as 翌 80000, and €200 as 6200. The ink tells where that may be: a Chinese
 * sign is higher than a digit, and one 6 looks like another. There, the amount is read again by itself, as English.
 */

import type { Bbox, Line, Symbol as Sign, Word } from "tesseract.js";
import { digitsOf } from "./figure-signs.ts";
import { isLikeOthers } from "./look-alikes.ts";
import { UNREAD_FIGURE } from "./reading.ts";
import type { GreyPicture } from "./ruling-lines.ts";
import { LEAST_CONFIDENCE } from "./second-reading.ts";
import { around, inkIn, isChinese } from "./sign-places.ts";

// In heights of a digit.
const WIDEST_GAP = 0.35;
const MOST_UNEVEN = 0.09;
/** In percent. The recogniser is surer of a real Chinese sign. */
const CERTAIN = 88;
/** One digit alone is the number of a row or a page. */
const LEAST_DIGITS = 2;
const AMOUNT = /^\p{Sc}?\d[\d.,]*%?$/u;

/** Answers the words that stand in a part of the picture, and where in the picture. */
type ReadAlone = (bbox: Bbox) => Promise<readonly Word[]>;

export async function withAmountsReadAlone(
  lines: readonly Line[],
  picture: GreyPicture,
  readAlone: ReadAlone,
): Promise<Line[]> {
  const inner = lines.flatMap(({ words }) => words.flatMap((word) => digitsOf(word).slice(1)));
  const result: Line[] = [];
  for (const line of lines) {
    let words: readonly Word[] = line.words;
    for (const amount of amountsIn(line)) {
      const [first] = amount;
      if (!first || (isDigit(first) && isLikeOthers(first, inner, picture))) continue;
      const box = amount.map(({ bbox }) => bbox).reduce(around);
      // The recogniser gives some boxes that end before they begin.
      if (box.x0 >= box.x1 || box.y0 >= box.y1) continue;
      const alone = await readAlone(withWholeSigns(box, picture));
      words = withAmount(words, amount, alone);
    }
    result.push({ ...line, words: [...words] });
  }
  return result;
}

/** A box may begin or end within a sign. */
function withWholeSigns(box: Bbox, picture: GreyPicture): Bbox {
  const height = box.y1 - box.y0;
  const isInk = inkIn(box, picture);
  const hasInk = (x: number) => {
    for (let y = box.y0; y < box.y1; y++) if (isInk(x, y)) return true;
    return false;
  };
  let { x0, x1 } = box;
  while (x0 > Math.max(0, box.x0 - height / 2) && hasInk(x0 - 1)) x0 -= 1;
  while (x1 < Math.min(picture.width, box.x1 + height / 2) && hasInk(x1)) x1 += 1;
  return { ...box, x0, x1 };
}

const isDigit = (sign: Sign | undefined): sign is Sign => /^\d$/.test(sign?.text ?? "");

/** The signs of each, with the one before the first digit where its ink is as high as theirs. */
function amountsIn({ words }: Line): Sign[][] {
  const signs = words.flatMap(({ symbols }) => symbols);
  const amounts: Sign[][] = [];
  for (const [index, sign] of signs.entries()) {
    if (!/^[\d.,]$/.test(sign.text)) continue;
    const [before, last] = [signs[index - 1], amounts.at(-1)];
    if (last && before && last.at(-1) === before && isNear(before, sign)) last.push(sign);
    else amounts.push([sign]);
  }
  const doubtful = new Set(words.flatMap(({ symbols, confidence }) => (confidence < CERTAIN ? symbols : [])));
  return amounts.flatMap((amount) => {
    const digits = amount.filter(isDigit);
    const [first] = amount;
    if (!first || digits.length === 0) return [];
    const before = signs[signs.indexOf(first) - 1];
    if (before && doubtful.has(before) && isNear(before, first) && isLevel(before, digits))
      return [[before, ...amount]];
    // The stop of "No.12" is no part of the number.
    return digits.length < LEAST_DIGITS ? [] : [amount.slice(amount.findIndex(isDigit))];
  });
}

function isLevel({ bbox }: Sign, digits: readonly Sign[]): boolean {
  const usual = (edge: "y0" | "y1") =>
    digits.map((digit) => digit.bbox[edge]).sort((one, other) => one - other)[digits.length >> 1] ?? 0;
  const [top, foot] = [usual("y0"), usual("y1")];
  const difference = Math.abs(bbox.y0 - top) + Math.abs(bbox.y1 - foot);
  return difference <= Math.max(1, MOST_UNEVEN * (foot - top));
}

const middleOf = ({ bbox }: Sign): number => (bbox.x0 + bbox.x1) / 2;

const heightOf = ({ bbox }: Sign): number => bbox.y1 - bbox.y0;

const isNear = (one: Sign, next: Sign): boolean =>
  next.bbox.x0 - one.bbox.x1 < WIDEST_GAP * Math.max(heightOf(one), heightOf(next));

/** Where it is not read with certainty, both readings must tell the same digits. */
function withAmount(
  words: readonly Word[],
  amount: readonly Sign[],
  alone: readonly Word[],
): readonly Word[] {
  const [from, to] = [
    words.findIndex(({ symbols }) => symbols.includes(amount[0] as Sign)),
    words.findIndex(({ symbols }) => symbols.includes(amount.at(-1) as Sign)),
  ];
  const [first, last] = [words[from], words[to]];
  if (!first || !last) return words;
  const bbox = amount.map((sign) => sign.bbox).reduce(around);
  // The edge of the next sign may have been read with it.
  const signs = alone.flatMap(({ symbols }) => symbols).filter((sign) => middleOf(sign) < bbox.x1);
  const [text, read] = [signs, amount].map(textOf) as [string, string];
  const confidence = Math.min(...alone.map((word) => word.confidence));
  // What stood before the digits may hold one of them.
  const isWhole = isDigit(amount[0]) || !isDigit(signs[0]);
  const isSure = isWhole && AMOUNT.test(text) && confidence >= LEAST_CONFIDENCE;
  if (isWhole && !isSure && digitsIn(text) === digitsIn(read)) return words;
  const before = first.symbols.slice(0, first.symbols.indexOf(amount[0] as Sign));
  const after = last.symbols.slice(last.symbols.indexOf(amount.at(-1) as Sign) + 1);
  const parts = isChinese(textOf(before))
    ? [before, [...signs, ...after]]
    : [[...before, ...signs, ...after]];
  const found = isSure
    ? parts.map((symbols) => wordOf({ ...first, confidence }, symbols))
    : [wordOf(first, before), { ...first, symbols: [], text: UNREAD_FIGURE, bbox }, wordOf(last, after)];
  return words.toSpliced(from, to - from + 1, ...found.filter((word) => word.text));
}

const digitsIn = (text: string): string => text.replace(/\D/g, "");

const textOf = (signs: readonly Sign[]): string => signs.map(({ text }) => text).join("");

const wordOf = (word: Word, symbols: Sign[]): Word => ({
  ...word,
  symbols,
  text: textOf(symbols),
  bbox: symbols.map(({ bbox }) => bbox).reduce(around, symbols[0]?.bbox ?? word.bbox),
});
