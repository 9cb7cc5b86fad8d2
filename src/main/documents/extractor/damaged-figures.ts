/*
 * The recogniser takes a digit below a stain for another one, and passes over faded ones, with a high confidence and in any
 * size: 72,22 comes out as 78,22, and 61,60 as 1,60. What the paper shows around the digits tells.
 */

import type { Bbox, Line, Word } from "tesseract.js";
import { digitsOf } from "./figure-signs.ts";
import { UNREAD_FIGURE } from "./reading.ts";
import type { GreyPicture } from "./ruling-lines.ts";

/** Of the paper's shade. A fold takes less. */
const STAIN = 1 / 6;
// Of the contrast between digits and paper.
const FAINTEST_INK = 0.04;
const CLEAR_INK = 0.45;
/** Of the contrast of the figure's clearest digit. */
const FADED = 0.3;
/** In pixels. Smaller digits are blurred, and stand elsewhere than the recogniser says. */
const LEAST_HEIGHT = 10;
// In heights of a digit.
const RIM = 0.3;
const DIGIT_WIDTH = 0.6;
/** From one digit to the next. */
const STEP = 0.85;
/** No digit is as narrow. */
const EDGE = 0.1;
const WIDEST_SEAM = 0.4;
const WINDOW = 0.4;
const HIGHEST_WORD = 2.5;
/** In halves of a window. */
const NEXT_DIGIT = 4;
// In widths of a digit.
const STRIP = 0.5;
/** Further behind an amount stands the letter of a tax rate, which is often passed over. */
const REACH = 0.7;
/** A stain may hide a comma too. */
const FAR_REACH = 2;
/** The next digit of the figure would stand within it, also before a comma. */
const NEXT_REACH = 1.6;
/** Of the contrast. A fold in the paper or a cell in a light colour is lighter. */
const DARK_STAIN = 0.3;
/** Of the shades, from the darkest. The line of a table takes less of a strip. */
const MORE_THAN_LINE = 0.4;

const HAS_CENTS = /[.,]\d\d$/;
/** In a word of their own they part the figure from digits that were passed over. */
const LOW_MARKS = /^[.,]+$/;

/** Of a part of the page, from the darkest. */
type Shades = Uint8Array;

/** `picture` is where the lines were read. */
export function withoutDamagedFigures(lines: readonly Line[], picture: GreyPicture): Line[] {
  const all = lines.flatMap(({ words }) => words);
  return lines.map((line) => {
    const damaged = line.words.filter((word) => isDamaged(word, all, picture));
    // "162,58" may come out as the words "162," and "8".
    const isPartOfOne = ({ bbox }: Word) =>
      damaged.some(({ bbox: { x0, x1, y0, y1 } }) => {
        const gap = Math.max(x0 - bbox.x1, bbox.x0 - x1);
        return gap < WIDEST_SEAM * (y1 - y0);
      });
    const words = line.words.map((word) =>
      digitsOf(word).length > 0 && isPartOfOne(word) ? { ...word, text: UNREAD_FIGURE } : word,
    );
    return { ...line, words };
  });
}

function isDamaged(word: Word, all: readonly Word[], picture: GreyPicture): boolean {
  // The recogniser gives some boxes that end before they begin.
  const boxes = digitsOf(word).flatMap(({ bbox }) => (bbox.x0 < bbox.x1 ? [bbox] : []));
  const digits = boxes.map((bbox, index) => (index === 0 ? withInkBefore(bbox) : bbox));
  // The box of a digit that has a stain is as high as the stain.
  const figure = {
    ...word.bbox,
    x0: Math.min(word.bbox.x0, digits[0]?.x0 ?? word.bbox.x0),
    y0: -quartileOf(digits.map(({ y0 }) => -y0)),
    y1: quartileOf(digits.map(({ y1 }) => y1)),
  };
  const height = figure.y1 - figure.y0;
  if (height < LEAST_HEIGHT || figure.x0 >= figure.x1) return false;
  const shades = shadesIn(picture, figure, RIM * height);
  const [ink, paper] = [at(shades, 0.03), at(shades, 0.97)];
  const contrast = paper - ink;
  // Light digits are on no receipt.
  if (at(shades, 0.5) < ink + contrast / 2) return false;
  const depths = digits.map((bbox) => {
    const own = shadesIn(picture, { ...figure, x0: bbox.x0, x1: bbox.x1 });
    return at(own, 0.95) - at(own, 0.05);
  });
  return (
    hasStain(figure, picture) ||
    Math.min(...depths) < FADED * Math.max(...depths) ||
    hasInkBeside(
      figure,
      HAS_CENTS.test(word.text),
      contrast,
      all.filter((other) => other !== word && !LOW_MARKS.test(other.text)).map(({ bbox }) => bbox),
      picture,
    )
  );
}

/** Of a first "1" among Arabic words the recogniser often gives no more than the edge, right behind its ink. */
const withInkBefore = (bbox: Bbox): Bbox => {
  const height = bbox.y1 - bbox.y0;
  const isEdge = bbox.x1 - bbox.x0 < EDGE * height && bbox.x0 > 0;
  return isEdge ? { ...bbox, x0: Math.max(0, bbox.x0 - STEP * height), x1: bbox.x0 } : bbox;
};

/** Paper that is darker behind one digit than behind the next. In a shadow, or below a marker, it is not. */
function hasStain(figure: Bbox, picture: GreyPicture): boolean {
  const height = figure.y1 - figure.y0;
  const rim = Math.ceil((RIM / 2) * height);
  const width = WINDOW * height;
  const papers: number[] = [];
  for (let x0 = figure.x0; x0 + width <= figure.x1 + 1; x0 += width / 2)
    papers.push(at(shadesIn(picture, { ...figure, x0, x1: x0 + width }, rim), 0.9));
  return papers.some((paper, index) => {
    const next = papers[index + NEXT_DIGIT] ?? paper;
    return Math.abs(paper - next) > STAIN * Math.max(paper, next);
  });
}

/** Of a digit that was passed over: it is faint, or no other word is near. */
function hasInkBeside(
  figure: Bbox,
  isWhole: boolean,
  contrast: number,
  words: readonly Bbox[],
  picture: GreyPicture,
): boolean {
  const { y0, y1 } = figure;
  const height = y1 - y0;
  const width = DIGIT_WIDTH * height;
  // A ring of coffee is taken for a letter as large as itself.
  const others = words.filter(
    (other) => other.y0 < y1 && other.y1 > y0 && other.y1 - other.y0 < HIGHEST_WORD * height,
  );
  const paper = at(shadesIn(picture, figure), 0.9);
  const hasInk = (x0: number, distance: number): boolean => {
    const strip = { x0, x1: x0 + STRIP * width, y0, y1 };
    const isNearOther = (distance: number) =>
      others.some((other) => strip.x0 < other.x1 + distance && strip.x1 > other.x0 - distance);
    if (isNearOther(width / 3) || x0 < 0 || strip.x1 > picture.width) return false;
    // A line or a field in a colour goes on above or below.
    const around = Math.min(
      meanOf(shadesIn(picture, { ...strip, y0: y0 - RIM * height, y1: y0 - 1 })),
      meanOf(shadesIn(picture, { ...strip, y0: y1 + 2, y1: y1 + RIM * height })),
    );
    // A dash or a dot has ink in one half at most.
    const halves = [
      { ...strip, y1: y0 + 0.4 * height },
      { ...strip, y0: y1 - 0.4 * height },
    ];
    // So does a stain, and a digit below it stands out as little.
    const isStained = halves.every(
      (half) => paper - at(shadesIn(picture, half), MORE_THAN_LINE) > DARK_STAIN * contrast,
    );
    if (isStained && distance <= NEXT_REACH) return true;
    const isInked = halves.every(
      (half) => around - meanOf(shadesIn(picture, half)) > FAINTEST_INK * contrast,
    );
    const isClear = around - at(shadesIn(picture, strip), 0.05) > CLEAR_INK * contrast;
    return isInked && !(isClear && isNearOther(2 * width));
  };
  const [first, last] = edgesOf(figure, contrast, picture);
  const reachAfter = isWhole ? REACH : FAR_REACH;
  for (let distance = 0.1; distance <= FAR_REACH; distance += 0.1)
    if (
      (distance <= reachAfter && hasInk(last + distance * width, distance)) ||
      hasInk(first - (distance + STRIP) * width, distance)
    )
      return true;
  return false;
}

/** The box of a word may end within its last digit. */
function edgesOf(figure: Bbox, contrast: number, picture: GreyPicture): [first: number, last: number] {
  const furthest = (DIGIT_WIDTH / 4) * (figure.y1 - figure.y0);
  const paper = at(shadesIn(picture, figure), 0.97);
  const isInk = (x0: number) =>
    paper - at(shadesIn(picture, { ...figure, x0, x1: x0 + 1 }), 0) > CLEAR_INK * contrast;
  let [first, last] = [figure.x0, figure.x1];
  while (first > figure.x0 - furthest && isInk(first - 1)) first -= 1;
  while (last < figure.x1 + furthest && isInk(last)) last += 1;
  return [first, last];
}

/** With a rim above and below. */
function shadesIn({ data, width, height }: GreyPicture, { x0, x1, y0, y1 }: Bbox, rim = 0): Shades {
  const within = (place: number, end: number) => Math.min(end, Math.max(0, Math.round(place)));
  const [left, right] = [within(x0, width), within(x1, width)];
  const [top, foot] = [within(y0 - rim, height), within(y1 + rim, height)];
  const shades = new Uint8Array((right - left) * (foot - top));
  for (let y = top; y < foot; y++)
    shades.set(data.subarray(y * width + left, y * width + right), (y - top) * (right - left));
  return shades.sort();
}

const at = (shades: Shades, share: number): number => shades[Math.round(share * (shades.length - 1))] ?? 0;

const meanOf = (shades: Shades): number => shades.reduce((sum, shade) => sum + shade, 0) / shades.length;

const quartileOf = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length / 4)] ?? 0;
