/*
 * A cell of a ruled table that the recogniser passes over, or hardly reads, would be missing without a trace, and its row
 * with it. The ink in it tells that something stands there.
 */

import type { Bbox } from "tesseract.js";
import { UNREAD_FIGURE } from "./reading.ts";
import type { GreyPicture, Rule, Rules } from "./ruling-lines.ts";
import type { TextLine } from "./second-reading.ts";

// In line heights. Less is a speck or a dash, and more is a drawing.
const LEAST_INK = 0.3;
const MOST_INK = 2.5;
const SIDE = 0.3;
/** In shades, to the paper or the colour of the cell. */
const INK_CONTRAST = 48;
/** In pixels. A line's own edges are no ink of the cell. */
const RIM = 5;

/** The unread cells of a page that was turned by so much, as lines of their own. */
export function unreadCells(
  page: GreyPicture,
  rules: Rules,
  radians: number,
  lines: readonly TextLine[],
): TextLine[] {
  const heights = lines.map(({ bbox }) => bbox.y1 - bbox.y0).sort((one, other) => one - other);
  const lineHeight = heights[heights.length >> 1] ?? 0;
  if (lineHeight === 0) return [];
  const words = lines.flatMap((line) => line.words);
  return cellsBetween(
    rules.map((some) => some.map((rule) => turned(rule, page, radians))) as [Rule[], Rule[]],
  ).flatMap(({ cell, row }) => {
    const ink = words.some(({ bbox }) => isWithin(bbox, cell)) ? undefined : inkIn(page, cell, lineHeight);
    if (!ink || words.some(({ bbox }) => meet(bbox, ink))) return [];
    // As wide as its row, so that it comes before all that stands below the table.
    return { bbox: { ...ink, ...row }, words: [{ text: UNREAD_FIGURE, confidence: 0, bbox: ink }] };
  });
}

const meet = (one: Bbox, other: Bbox): boolean =>
  one.x0 < other.x1 && other.x0 < one.x1 && one.y0 < other.y1 && other.y0 < one.y1;

/** By its middle. */
export const isWithin = ({ x0, x1, y0, y1 }: Bbox, around: Bbox): boolean =>
  x0 + x1 > 2 * around.x0 && x0 + x1 < 2 * around.x1 && y0 + y1 > 2 * around.y0 && y0 + y1 < 2 * around.y1;

/** About the middle of the page. */
function turned(rule: Rule, { width, height }: GreyPicture, radians: number): Rule {
  const [sine, cosine] = [Math.sin(radians), Math.cos(radians)];
  const place = (x: number, y: number) => {
    const [right, down] = [x - width / 2, y - height / 2];
    return [right * cosine - down * sine + width / 2, right * sine + down * cosine + height / 2] as const;
  };
  const [[x0, y0], [x1, y1]] = [place(rule.x0, rule.y0), place(rule.x1, rule.y1)];
  return { x0, y0, x1, y1 };
}

/** Each has a corner where two lines meet: what surrounds the place right below it is the cell. */
function cellsBetween([lying, standing]: readonly [readonly Rule[], readonly Rule[]]) {
  const cells = new Map<string, { cell: Bbox; row: Pick<Bbox, "x0" | "x1"> }>();
  for (const upper of lying)
    for (const left of standing) {
      const [x, y] = [xAt(left, upper.y0) + 2 * RIM, yAt(upper, left.x0) + 2 * RIM];
      const ys = lying.filter(({ x0, x1 }) => x0 <= x && x <= x1).map((rule) => yAt(rule, x));
      const xs = standing.filter(({ y0, y1 }) => y0 <= y && y <= y1).map((rule) => xAt(rule, y));
      const cell = {
        x0: Math.round(Math.max(...xs.filter((one) => one <= x))),
        y0: Math.round(Math.max(...ys.filter((one) => one <= y))),
        x1: Math.round(Math.min(...xs.filter((one) => one > x))),
        y1: Math.round(Math.min(...ys.filter((one) => one > y))),
      };
      if (Object.values(cell).every(Number.isFinite))
        cells.set(JSON.stringify(cell), { cell, row: { x0: upper.x0, x1: upper.x1 } });
    }
  return [...cells.values()];
}

const yAt = ({ x0, y0, x1, y1 }: Rule, x: number) => y0 + ((y1 - y0) * (x - x0)) / Math.max(1, x1 - x0);
const xAt = ({ x0, y0, x1, y1 }: Rule, y: number) => x0 + ((x1 - x0) * (y - y0)) / Math.max(1, y1 - y0);

function inkIn({ data, width, height }: GreyPicture, cell: Bbox, lineHeight: number): Bbox | undefined {
  // The rest of a line that is bent on a photo would join all rows of ink.
  const side = Math.round(SIDE * lineHeight);
  const [x0, y0] = [Math.max(0, cell.x0 + side), Math.max(0, cell.y0 + RIM)];
  const [x1, y1] = [Math.min(width, cell.x1 - side), Math.min(height, cell.y1 - RIM)];
  if (x1 <= x0 || y1 - y0 < LEAST_INK * lineHeight) return undefined;
  const shades: number[] = [];
  for (let y = y0; y < y1; y += 3) for (let x = x0; x < x1; x += 3) shades.push(data[y * width + x] ?? 0);
  const paper = shades.sort((one, other) => one - other)[shades.length >> 1] ?? 0;
  const ink = { x0: x1, y0: y1, x1: x0, y1: y0 };
  let isText = false;
  let start = y0;
  for (let y = y0; y <= y1; y++) {
    let isInked = false;
    for (let x = x0; y < y1 && x < x1; x++) {
      if (Math.abs((data[y * width + x] ?? 0) - paper) < INK_CONTRAST) continue;
      isInked = true;
      ink.x0 = Math.min(ink.x0, x);
      ink.x1 = Math.max(ink.x1, x + 1);
    }
    if (isInked) {
      ink.y0 = Math.min(ink.y0, y);
      ink.y1 = y + 1;
      continue;
    }
    isText ||= y - start >= LEAST_INK * lineHeight && y - start <= MOST_INK * lineHeight;
    start = y + 1;
  }
  return isText ? ink : undefined;
}
