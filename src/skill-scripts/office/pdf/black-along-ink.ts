import { type Box, type Ink, inkAt } from "./signs-in-ink.ts";

/** In radians, and in steps of it. A photo is seldom held more askew, and its paper may be seen from the side. */
const [MOST_SLOPE, SLOPE_STEP] = [0.08, 0.002];
/** A word that runs as sharply when it is level is level. */
const CLEARLY_SHARPER = 1.02;
/** In columns: enough of a long number to tell how it runs. */
const COLUMNS_TO_SEE = 300;
// In heights of the word: how wide each piece of its black is, and how far a stroke may stand out of it.
const [PIECE, FARTHEST] = [0.5, 0.5];

/**
 * What covers a word that stands in this box. In a photo its line slants or bends, and the ends of a long number would stand out of a level
 * black. So it runs as the word does, and a stroke that leads out of it is covered to its end.
 */
export function blackAlongInk({ x, y, width, height }: Box, ink: Ink): Box[] {
  const { scale } = ink;
  const [left, right, top, bottom] = [x, x + width, y, y + height].map((at) => at * scale) as [
    number,
    number,
    number,
    number,
  ];
  const high = bottom - top;
  const slope = slopeOf(ink, { left, right, top: top - high / 2, bottom: bottom + high / 2 });
  const count = Math.max(1, Math.ceil((right - left) / (PIECE * high)));
  const wide = (right - left) / count;
  return Array.from({ length: count }, (_, index) => {
    const from = left + index * wide;
    const by = slope * (from + wide / 2 - (left + right) / 2);
    const above = strokesBeyond(ink, [from, from + wide], Math.floor(top + by), -1, FARTHEST * high);
    const below = strokesBeyond(ink, [from, from + wide], Math.ceil(bottom + by) - 1, 1, FARTHEST * high);
    return {
      x: from / scale,
      y: (top + by - above) / scale,
      width: wide / scale,
      height: (high + above + below) / scale,
    };
  });
}

/** Of what a line has with its slope, by how much more a level black may cover. */
const HARDLY_SLANTING = 1.15;
/** By the height of its highest piece: a black that is higher would lie on a line that bends. */
const MOST_STRAIGHT = 1.6;

/**
 * One black over the pieces of a line, since their own edges would show where letters rise or hang. It is at least as high as `least`,
 * as far as no other ink stands below it.
 */
export function straightened(pieces: readonly Box[], least: number, ink: Ink): readonly Box[] {
  const [first] = pieces;
  if (!first) return [];
  const middleOf = ({ x, width }: Box) => x + width / 2 - first.x;
  const bandAt = (slope: number) => {
    const top = Math.min(...pieces.map((one) => one.y - slope * middleOf(one)));
    const bottom = Math.max(...pieces.map((one) => one.y + one.height - slope * middleOf(one)));
    return { slope, top, height: bottom - top };
  };
  const count = Math.round(MOST_SLOPE / SLOPE_STEP);
  const slopes = Array.from({ length: 2 * count + 1 }, (_, index) => (index - count) * SLOPE_STEP);
  const lowest = slopes.map(bandAt).reduce((best, one) => (one.height < best.height ? one : best));
  const level = bandAt(0);
  const band = level.height <= HARDLY_SLANTING * lowest.height ? level : lowest;
  if (band.height > MOST_STRAIGHT * Math.max(...pieces.map(({ height }) => height))) return pieces;
  const blacks = pieces.map((one) => ({
    ...one,
    y: band.top + band.slope * middleOf(one),
    height: band.height,
  }));
  const room = Math.min(...blacks.map((one) => roomBelow(one, least - band.height, ink)));
  return blacks.map((one) => ({ ...one, height: one.height + room }));
}

/** Up to `most`, down to the next ink. */
function roomBelow({ x, y, width, height }: Box, most: number, ink: Ink): number {
  const [left, right] = [Math.max(0, Math.floor(x * ink.scale)), Math.ceil((x + width) * ink.scale)];
  const from = Math.ceil((y + height) * ink.scale);
  for (let row = from; row < Math.min(ink.height, from + most * ink.scale); row += 1)
    for (let column = left; column < Math.min(ink.width, right); column += 1)
      if (inkAt(ink, column, row)) return Math.max(0, row - 1 - from) / ink.scale;
  return Math.max(0, most);
}

type Edges = Readonly<Record<"left" | "right" | "top" | "bottom", number>>;

/** How many rows the ink goes down from one column to the next: with that slope its rows are sharpest. */
function slopeOf(ink: Ink, { left, right, top, bottom }: Edges): number {
  const [first, last] = [Math.max(0, Math.floor(top)), Math.min(ink.height, Math.ceil(bottom))];
  const step = Math.max(1, Math.floor((right - left) / COLUMNS_TO_SEE));
  const dark: [x: number, y: number][] = [];
  for (let x = Math.max(0, Math.floor(left)); x < Math.min(ink.width, right); x += step)
    for (let y = first; y < last; y += 1)
      if (inkAt(ink, x, y)) dark.push([x - (left + right) / 2, y - first]);
  const reach = Math.ceil((MOST_SLOPE * (right - left)) / 2) + 1;
  const sharpnessOf = (slope: number) => {
    const rows = new Float64Array(last - first + 2 * reach);
    for (const [x, y] of dark) {
      const row = Math.round(y - slope * x) + reach;
      rows[row] = (rows[row] ?? 0) + 1;
    }
    return rows.reduce((sum, row) => sum + row * row, 0);
  };
  let best = { slope: 0, sharpness: CLEARLY_SHARPER * sharpnessOf(0) };
  for (let slope = -MOST_SLOPE; slope <= MOST_SLOPE; slope += SLOPE_STEP) {
    const sharpness = sharpnessOf(slope);
    if (sharpness > best.sharpness) best = { slope, sharpness };
  }
  return best.slope;
}

/**
 * By how many rows the strokes that cross this one go on, up or down. What goes on for longer is a ruling line, a seal or another line's.
 */
function strokesBeyond(
  ink: Ink,
  [left, right]: readonly [number, number],
  edge: number,
  side: -1 | 1,
  most: number,
): number {
  const [first, last] = [Math.max(0, Math.floor(left)), Math.min(ink.width, Math.ceil(right))];
  const isDark = (x: number, row: number) =>
    x >= first && x < last && row >= 0 && row < ink.height && inkAt(ink, x, row) === 1;
  /** What is dark in a row and hangs together with these columns of the row before. */
  const onwards = (columns: ReadonlySet<number>, row: number) => {
    const next = new Set<number>();
    for (const column of columns)
      for (const start of [column - 1, column, column + 1]) {
        if (next.has(start)) continue;
        for (let x = start; isDark(x, row); x += 1) next.add(x);
        for (let x = start - 1; next.has(start) && isDark(x, row); x -= 1) next.add(x);
      }
    return next;
  };
  let farthest = 0;
  for (let x = first; x < last; x += 1) {
    if (!isDark(x, edge)) continue;
    let stroke = onwards(new Set([x]), edge);
    x = Math.max(...stroke);
    let rows = 0;
    while (stroke.size && rows <= most) {
      rows += 1;
      stroke = onwards(stroke, edge + side * rows);
    }
    if (!stroke.size) farthest = Math.max(farthest, rows - 1);
  }
  return farthest;
}
