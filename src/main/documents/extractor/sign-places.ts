/*
 * In a line with Chinese, the recogniser reads figures right and says wrongly where they stand: most of a sign beside their
 * place, or as far as the line's end. Then the next sign passes for a stain on the figure or for a digit that was passed
 * over, and another reading seems to have found other figures there. The ink itself tells the places, and where a digit was
 * passed over.
 */

import type { Bbox, Line, Symbol as Sign, Word } from "tesseract.js";
import { UNREAD_FIGURE } from "./reading.ts";
import type { GreyPicture } from "./ruling-lines.ts";

/** Of the contrast between signs and paper. */
const INK = 0.4;
/** Signs may touch, and then share a run of ink. */
const MOST_TOUCHING = 4;
/** In heights of the line's Chinese signs. */
const WIDEST_SIGN = 1.15;
// In heights of the line.
const WIDEST_PART = 2;
const LOWEST_DIGIT = 0.5;
/** From one digit to the next. */
const WIDEST_GAP = 0.18;
// A wrong width costs the square of its difference, in heights of the line.
const TOUCH_COST = 0.05;
const SPECK_COST = 0.01;
const UNREAD_COST = 0.12;
const MADE_UP_COST = 0.2;
/** Where one of several like signs was passed over, only the places that the recogniser tells say which. */
const PLACE_COST = 0.02;
/** For each sign. Above it, the text is not that of the ink. */
const MOST_COST = 0.06;

/** Columns of the picture, without its end. */
type Span = readonly [start: number, end: number];

export const isChinese = (text: string): boolean => /\p{sc=Han}/u.test(text);

/** `picture` is where the lines were read. */
export const withPlacesOfSigns = (lines: readonly Line[], picture: GreyPicture): Line[] =>
  lines.map((line) => {
    const text = line.words.map((word) => word.text).join("");
    return isChinese(text) && /\p{N}/u.test(text) ? withPlaces(line, picture) : line;
  });

export function withPlaces(line: Line, picture: GreyPicture): Line {
  const { x0: left, x1: right, y0, y1 } = line.bbox;
  const height = y1 - y0;
  // The recogniser gives some boxes that end before they begin.
  if (height <= 0 || right <= left) return line;
  const isInk = inkIn(line.bbox, picture);
  const runs = runsOf(line.bbox, isInk);
  const signs = line.words.flatMap(({ symbols }) => symbols);
  const spans = spansOf(signs, runs, height);
  if (!spans) return line;
  const boxOf = ([x0, x1]: Span): Bbox => {
    const rows = Array.from({ length: height }, (_, row) => y0 + row).filter((y) => {
      for (let x = x0; x < x1; x++) if (isInk(x, y)) return true;
      return false;
    });
    return { x0, x1, y0: rows[0] ?? y0, y1: (rows.at(-1) ?? y1 - 1) + 1 };
  };
  const places = new Map(
    signs.map((sign, index) => [sign, boxOf(spans[index] ?? [sign.bbox.x0, sign.bbox.x1])]),
  );
  const unread = runs.filter(([start, end]) => !spans.some((span) => span[0] < end && span[1] > start));
  const heights = signs
    .filter(({ text }) => isChinese(text))
    .map((sign) => places.get(sign) ?? sign.bbox)
    .map((bbox) => bbox.y1 - bbox.y0)
    .sort((one, other) => one - other);
  const usual = heights[Math.floor(heights.length / 2)] ?? height;
  // The foot of a 月 may reach below the digit before it, and then they share a run.
  const tooWide = spans.filter(([start, end]) => end - start > WIDEST_SIGN * usual);
  const passedOver = [...unread, ...tooWide]
    .map(boxOf)
    .filter((bbox) => bbox.y1 - bbox.y0 > LOWEST_DIGIT * height);
  const words = line.words.map((word): Word => {
    const symbols = word.symbols.map((sign): Sign => ({ ...sign, bbox: places.get(sign) ?? sign.bbox }));
    if (symbols.length === 0) return word;
    const bbox = symbols.map((sign) => sign.bbox).reduce(around);
    const isBeside = ({ x0, x1 }: Bbox) => Math.max(x0 - bbox.x1, bbox.x0 - x1) < WIDEST_GAP * height;
    // One digit too many comes to lie on a point.
    const isMadeUp = symbols.some(
      (sign) => /^\d$/.test(sign.text) && sign.bbox.y1 - sign.bbox.y0 < LOWEST_DIGIT * height,
    );
    if (/\p{N}/u.test(word.text) && (isMadeUp || passedOver.some(isBeside)))
      return { ...word, symbols: [], text: UNREAD_FIGURE, bbox };
    return { ...word, symbols, bbox };
  });
  return { ...line, words };
}

export const around = (one: Bbox, other: Bbox): Bbox => ({
  x0: Math.min(one.x0, other.x0),
  y0: Math.min(one.y0, other.y0),
  x1: Math.max(one.x1, other.x1),
  y1: Math.max(one.y1, other.y1),
});

export function inkIn(
  { x0, x1, y0, y1 }: Bbox,
  { data, width }: GreyPicture,
): (x: number, y: number) => boolean {
  const length = x1 - x0;
  const shades = new Uint8Array(length * (y1 - y0));
  for (let y = y0; y < y1; y++) shades.set(data.subarray(y * width + x0, y * width + x1), (y - y0) * length);
  shades.sort();
  const [ink = 0, paper = 255] = [0.02, 0.9].map((share) => shades[Math.floor(share * shades.length)]);
  const limit = paper - INK * (paper - ink);
  return (x, y) => (data[y * width + x] ?? 255) < limit;
}

/** Of columns with ink. */
function runsOf({ x0, x1, y0, y1 }: Bbox, isInk: (x: number, y: number) => boolean): Span[] {
  const runs: Span[] = [];
  let start: number | undefined;
  for (let x = x0; x <= x1; x++) {
    let hasInk = false;
    for (let y = y0; y < y1 && x < x1 && !hasInk; y++) hasInk = isInk(x, y);
    if (hasInk) start ??= x;
    else if (start !== undefined) {
      runs.push([start, x]);
      start = undefined;
    }
  }
  return runs;
}

/** In heights of the line. */
function widthOf(sign: string): number {
  if (isChinese(sign)) return 0.9;
  if (/[mwMW]/.test(sign)) return 0.8;
  return /[\p{L}\p{N}\p{Sc}]/u.test(sign) && !/[1Iil]/.test(sign) ? 0.5 : 0.25;
}

/** The runs that are dealt out last, and to how many signs before them the others went. */
interface Deal {
  readonly cost: number;
  readonly before?: Deal;
  readonly spans: readonly Span[];
}

const IMPOSSIBLE: Deal = { cost: Number.POSITIVE_INFINITY, spans: [] };

/** Deals the runs of ink out to the signs in their order, as the widths fit best. Undefined where they don't. */
function spansOf(signs: readonly Sign[], runs: readonly Span[], height: number): Span[] | undefined {
  const widths = signs.map(({ text }) => widthOf(text));
  const missOf = ([start, end]: Span, index: number) => {
    const { x0 = 0, x1 = 0 } = signs[index]?.bbox ?? {};
    return Math.min(1, ((start + end - x0 - x1) / 2 / height) ** 2);
  };
  const lengthOf = ([start, end]: Span) => (end - start) / height;
  /** The best ones by the number of signs, then of runs. */
  const deals: Deal[][] = [];
  for (let count = 0; count <= widths.length; count++) {
    const row: Deal[] = [count === 0 ? { cost: 0, spans: [] } : IMPOSSIBLE];
    deals.push(row);
    for (const [index, run] of runs.entries()) {
      let best = IMPOSSIBLE;
      const consider = (before: Deal | undefined, more: number, spans: readonly Span[]) => {
        const miss = spans.reduce((sum, span, index) => sum + missOf(span, count - spans.length + index), 0);
        const cost = (before ?? IMPOSSIBLE).cost + more + PLACE_COST * miss;
        if (cost < best.cost) best = { cost, before, spans };
      };
      consider(row[index], SPECK_COST + UNREAD_COST * lengthOf(run), []);
      for (let first = index; first >= 0 && count > 0; first--) {
        const span: Span = [runs[first]?.[0] ?? 0, run[1]];
        if (lengthOf(span) > WIDEST_PART) break;
        const excess = lengthOf(span) - (widths[count - 1] ?? 0);
        consider(deals[count - 1]?.[first], excess ** 2, [span]);
      }
      for (let joined = 2; joined <= Math.min(count, MOST_TOUCHING); joined++) {
        const touching = widths.slice(count - joined, count);
        const excess = lengthOf(run) - touching.reduce((sum, width) => sum + width);
        consider(deals[count - joined]?.[index], TOUCH_COST + excess ** 2, partsOf(run, touching));
      }
      // Two Chinese signs may have been read from one. A digit too many is told by where it comes to lie.
      const sign = signs[count - 1];
      if (sign && isChinese(sign.text))
        consider(deals[count - 1]?.[index + 1], (MADE_UP_COST * sign.confidence) / 100, [[run[1], run[1]]]);
      row.push(best);
    }
  }
  const whole = deals.at(-1)?.at(-1) ?? IMPOSSIBLE;
  if (whole.cost > MOST_COST * widths.length) return undefined;
  const spans: Span[] = [];
  for (let deal: Deal | undefined = whole; deal; deal = deal.before) spans.unshift(...deal.spans);
  return spans;
}

function partsOf([start, end]: Span, widths: readonly number[]): Span[] {
  const scale = (end - start) / widths.reduce((sum, width) => sum + width);
  let reached = start;
  return widths.map((width) => {
    const from = reached;
    reached += width * scale;
    return [Math.round(from), Math.round(reached)];
  });
}
