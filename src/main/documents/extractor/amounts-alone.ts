/*
 * Among Chinese signs the recogniser knows no "¥", "€" or "£". It takes them for digits, or for Chinese signs together with the
 * 1 behind them, and is sure of it: ¥180000 comes out as 翌 80000, and €200 as 6200. The ink tells where that may be: a Chinese
 * sign is higher than a digit, and one 6 looks like another. There, the amount is read again by itself, as English.
 */

import type { Bbox, Line, Symbol as Sign, Word } from "tesseract.js";
import { digitsOf, markIn } from "./figure-signs.ts";
import { isLikeOthers, signsLike } from "./look-alikes.ts";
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
const LEAST_OF_AMOUNT = 4;
const AMOUNT = /^\p{Sc}?\d[\d.,]*%?$/u;
/** With whole thousands, and no 0 as what is left of them. */
const WELL_FORMED = /^(?:\p{Sc}|[A-Z]{3})?(?!0\d+\.)(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.\d+)?%?$/u;
/** In percent, where the line's own reading doesn't confirm it. */
const SURE_ALONE = 85;
// In heights of a digit: how far a comma or a point reaches up from the foot, and a comma below it.
const HIGHEST_MARK = 0.45;
const COMMA_FOOT = 0.25;
/** Chinese signs and brackets reach above the digits and below them. */
const HIGHER_SIGN = 1.12;

/** Answers the words that stand in a part of the picture, and where in the picture. */
type ReadAlone = (bbox: Bbox) => Promise<readonly Word[]>;

export async function withAmountsReadAlone(
  lines: readonly Line[],
  picture: GreyPicture,
  readAlone: ReadAlone,
): Promise<Line[]> {
  const inner = lines.flatMap(({ words }) => words.flatMap((word) => digitsOf(word).slice(1)));
  const height = heightOfFigures(lines);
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
    for (const word of words) {
      if (!words.includes(word) || !(isDoubtful(word) || mayBeFigure(word, height))) continue;
      const place = stretchAround(word.bbox, picture);
      if (place) words = withWholeAmount(words, place, await readAlone(place));
    }
    const isBroken = (word: Word) => isBrokenFigure(word.text);
    result.push({
      ...line,
      words: words.map((word) => (isBroken(word) ? { ...word, symbols: [], text: UNREAD_FIGURE } : word)),
    });
  }
  return withFiguresByShape(result, picture);
}

/**
 * In a column of figures, the recogniser takes a whole one for a Chinese sign or for letters, or loses a digit of it. Within a
 * typeface each digit looks the same, so the page's other figures tell what stands there.
 */
function withFiguresByShape(lines: readonly Line[], picture: GreyPicture): Line[] {
  const height = heightOfFigures(lines);
  const isOpen = (word: Word) => isDoubtful(word) || mayBeFigure(word, height);
  if (height === 0 || !lines.some(({ words }) => words.some(isOpen))) return [...lines];
  const clear = lines.flatMap(({ words }) => words.filter((word) => AMOUNT.test(word.text) && !isOpen(word)));
  const signLike = signsLike(
    clear.flatMap((word) => signsByInk(word, picture)),
    picture,
  );
  return lines.map((line) => {
    let words: readonly Word[] = line.words;
    for (const word of words) {
      if (!words.includes(word) || !isOpen(word)) continue;
      const place = stretchAround(word.bbox, picture);
      if (!place) continue;
      const runs = runsIn(place, picture);
      const digit = runs.find((run) => run.y1 - run.y0 > HIGHEST_MARK * height);
      const symbols = runs.map((bbox) => ({
        text: (digit && markIn(bbox, digit)) ?? signLike(bbox) ?? "",
        bbox,
      })) as Sign[];
      if (symbols.every(({ text }) => text))
        words = withWholeAmount(words, place, [wordOf({ ...word, confidence: SURE_ALONE }, symbols)]);
    }
    return { ...line, words: [...words] };
  });
}

const mayBeFigure = ({ text, confidence, bbox }: Word, height: number): boolean =>
  !/\d/.test(text) &&
  confidence < LEAST_CONFIDENCE &&
  Math.abs(bbox.y1 - bbox.y0 - height) <= Math.max(1, MOST_UNEVEN * height);

/** 0 without any. */
function heightOfFigures(lines: readonly Line[]): number {
  const figures = lines.flatMap(({ words }) => words.filter(({ text }) => /^\d[\d.,]+$/.test(text)));
  const heights = figures.map(({ bbox }) => bbox.y1 - bbox.y0).sort((one, other) => one - other);
  return heights[heights.length >> 1] ?? 0;
}

/** The recogniser tells their places roughly. None where some touch. */
function signsByInk({ text, bbox }: Word, picture: GreyPicture): Sign[] {
  const place = stretchAround(bbox, picture);
  const runs = place ? runsIn(place, picture) : [];
  if (runs.length !== text.length) return [];
  const signs = runs.map((run, index) => ({ text: text[index], bbox: run }) as Sign);
  return signs.filter((sign) => !/[.,]/.test(sign.text));
}

const isDoubtful = ({ text, confidence }: Word): boolean =>
  text === UNREAD_FIGURE || (/\d/.test(text) && confidence < LEAST_CONFIDENCE) || isBrokenFigure(text);

/** What is left of an amount, as ",500.50", or one with a comma for its point. A date has several points. */
const isBrokenFigure = (text: string): boolean =>
  /^\p{Sc}?[\d.,]+$/u.test(text) &&
  digitsIn(text).length >= LEAST_OF_AMOUNT &&
  !WELL_FORMED.test(text.replace(/[.,]$/, "")) &&
  !/^\d+(?:\.\d+){2,}$/.test(text);

/**
 * All that stands with a figure, by its ink: signs that are as high as its digits, and the marks between them. The recogniser may
 * have told only a part of it, or other signs.
 */
function stretchAround(word: Bbox, picture: GreyPicture): Bbox | undefined {
  const height = word.y1 - word.y0;
  if (height <= 0 || word.x1 <= word.x0) return undefined;
  const band: Bbox = {
    x0: 0,
    x1: picture.width,
    y0: Math.max(0, word.y0 - Math.round(height / 4)),
    y1: Math.min(picture.height, word.y1 + Math.round(height / 4)),
  };
  const runs = runsIn(band, picture, word.x0 - 8 * height, word.x1 + 8 * height);
  const inside = runs.filter(({ x0, x1 }) => x0 + x1 > 2 * word.x0 && x0 + x1 < 2 * word.x1);
  const high = inside.filter(({ y0, y1 }) => y1 - y0 > height / 2);
  const [top, foot] = (["y0", "y1"] as const).map(
    (edge) => high.map((run) => run[edge]).sort((one, other) => one - other)[high.length >> 1] ?? 0,
  ) as [number, number];
  const digit = foot - top;
  const isOfFigure = ({ y0, y1 }: Bbox) =>
    Math.abs(y0 - top) + Math.abs(y1 - foot) <= Math.max(2, MOST_UNEVEN * digit) ||
    (y0 > foot - HIGHEST_MARK * digit && y1 > foot - COMMA_FOOT * digit && y1 < foot + COMMA_FOOT * digit);
  const first = runs.findIndex((run) => inside.includes(run) && isOfFigure(run));
  if (digit <= 0 || first < 0) return undefined;
  const isOtherSign = ({ y0, y1 }: Bbox) => y0 < top && y1 - y0 > HIGHER_SIGN * digit;
  /** Undefined where something stands there that may be a digit with a stroke through it. */
  const edgeOf = (from: number, side: 1 | -1): Bbox | undefined => {
    const [here, next] = [runs[from], runs[from + side]];
    const gap = here && next ? Math.max(next.x0 - here.x1, here.x0 - next.x1) : digit;
    if (!next || gap >= WIDEST_GAP * digit) return here;
    if (isOfFigure(next)) return edgeOf(from + side, side);
    return isOtherSign(next) ? here : undefined;
  };
  const [from, to] = [edgeOf(first, -1), edgeOf(first, 1)];
  if (!from || !to) return undefined;
  // The comma behind it belongs to the sentence.
  const last =
    runs.findLast((run) => run.x0 >= from.x0 && run.x1 <= to.x1 && run.y1 - run.y0 > digit / 2) ?? to;
  const rim = Math.round(COMMA_FOOT * digit);
  return { x0: from.x0, x1: last.x1, y0: Math.max(0, top - 1), y1: Math.min(picture.height, foot + rim) };
}

/** Of columns with ink, each as high as that. */
export function runsIn(band: Bbox, picture: GreyPicture, start = band.x0, end = band.x1): Bbox[] {
  const isInk = inkIn(band, picture);
  const runs: Bbox[] = [];
  for (let x = Math.max(band.x0, start); x < Math.min(band.x1, end); x++) {
    let rows: [top: number, foot: number] | undefined;
    for (let y = band.y0; y < band.y1; y++) if (isInk(x, y)) rows = [rows?.[0] ?? y, y + 1];
    if (!rows) continue;
    const [y0, y1] = rows;
    const last = runs.at(-1);
    if (last?.x1 === x) runs[runs.length - 1] = around(last, { x0: x, x1: x + 1, y0, y1 });
    else runs.push({ x0: x, x1: x + 1, y0, y1 });
  }
  return runs;
}

/** As it was read alone, in place of all that was read there. */
function withWholeAmount(words: readonly Word[], place: Bbox, alone: readonly Word[]): readonly Word[] {
  const signs = alone.flatMap(({ symbols }) => symbols);
  const confidence = Math.min(...alone.map((word) => word.confidence));
  // A real Chinese sign may be told beside its place.
  const isThere = ({ text, confidence, bbox }: Word) =>
    bbox.x0 + bbox.x1 > 2 * place.x0 &&
    bbox.x0 + bbox.x1 < 2 * place.x1 &&
    !(isChinese(text) && confidence >= CERTAIN);
  const there = words.filter(isThere);
  const [first] = there;
  const [left, right] = [signs[0]?.bbox.x0 ?? place.x1, signs.at(-1)?.bbox.x1 ?? place.x0];
  const isWhole = Math.max(left - place.x0, place.x1 - right) < WIDEST_GAP * (place.y1 - place.y0);
  if (!first || !isWhole || confidence < SURE_ALONE || !WELL_FORMED.test(textOf(signs))) return words;
  // Brackets around it, which would pass for digits that were left out.
  const others = there.flatMap(({ symbols }) => symbols).filter(({ text }) => !isChinese(text));
  const before = others.filter((sign) => middleOf(sign) < place.x0);
  const after = others.filter((sign) => middleOf(sign) > place.x1);
  const whole = wordOf({ ...first, confidence }, [...before, ...signs, ...after]);
  return words.flatMap((word) => (word === first ? [whole] : isThere(word) ? [] : [word]));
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
  // Of a word's signs, some may be told beside their places.
  const isOneWord = (one: Sign, next: Sign) =>
    words.some(({ symbols }) => symbols.includes(one) && symbols.includes(next));
  for (const [index, sign] of signs.entries()) {
    if (!/^[\d.,]$/.test(sign.text)) continue;
    const [before, last] = [signs[index - 1], amounts.at(-1)];
    if (last && before && last.at(-1) === before && (isOneWord(before, sign) || isNear(before, sign)))
      last.push(sign);
    else amounts.push([sign]);
  }
  const allDigits = signs.filter(isDigit);
  const doubtful = new Set(words.flatMap(({ symbols, confidence }) => (confidence < CERTAIN ? symbols : [])));
  // A 7 by itself is taken for 了.
  const alone = signs.filter(
    (sign) => isChinese(sign.text) && doubtful.has(sign) && allDigits.length > 0 && isLevel(sign, allDigits),
  );
  const found = amounts.flatMap((amount) => {
    const digits = amount.filter(isDigit);
    const [first] = amount;
    if (!first || digits.length === 0) return [];
    const before = signs[signs.indexOf(first) - 1];
    if (before && doubtful.has(before) && isNear(before, first) && isLevel(before, digits))
      return [[before, ...amount]];
    // The stop of "No.12" is no part of the number.
    return digits.length < LEAST_DIGITS ? [] : [amount.slice(amount.findIndex(isDigit))];
  });
  return [...found, ...alone.filter((sign) => !found.flat().includes(sign)).map((sign) => [sign])];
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
  // A digit is sooner lost than made up, and the place of the amount may begin behind its first one.
  const isCut = signsOfAmount(text) < signsOfAmount(read);
  const isSure = isWhole && !isCut && AMOUNT.test(text) && confidence >= LEAST_CONFIDENCE;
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

const signsOfAmount = (text: string): number => text.match(/[\d\p{Sc}]/gu)?.length ?? 0;

const digitsIn = (text: string): string => text.replace(/\D/g, "");

const textOf = (signs: readonly Sign[]): string => signs.map(({ text }) => text).join("");

const wordOf = (word: Word, symbols: Sign[]): Word => ({
  ...word,
  symbols,
  text: textOf(symbols),
  bbox: symbols.map(({ bbox }) => bbox).reduce(around, symbols[0]?.bbox ?? word.bbox),
});
