import type { ScannedWord } from "./scanned-words.ts";

export interface Box {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** From 0 for paper to 1. Each number is a pixel's; the scale is in pixels a point. */
export interface Ink {
  readonly data: Float32Array;
  readonly width: number;
  readonly height: number;
  readonly scale: number;
}

/** In characters on each side: enough to tell where each begins. */
const NEIGHBOURS = 6;
const LEAST_NEIGHBOURS = 2;
// In heights of the recognised line: how far apart characters stand.
const [NARROWEST, WIDEST] = [0.85, 1.4];
// In characters: how far to the right of a name the recogniser places it.
const [LEAST_LATE, MOST_LATE] = [-0.2, 0.8];
/** In characters. An edge that would cut one moves out as far. */
const MOST_MOVED = 0.5;
// In characters. The second one where no neighbour would be cut.
const [RIM, WIDE_RIM] = [0.05, 0.3];

export const isChinese = (text: string) => /^\p{sc=Han}+$/u.test(text);

export function inkOf(rgba: Uint8ClampedArray, width: number, height: number, scale: number): Ink {
  const data = new Float32Array(width * height);
  for (let at = 0; at < data.length; at += 1) {
    const [red = 0, green = 0, blue = 0] = [rgba[4 * at], rgba[4 * at + 1], rgba[4 * at + 2]];
    data[at] = Math.min(red, green, blue) < 160 ? 1 : 0;
  }
  return { data, width, height, scale };
}

const isBeside = (one: Box, other: Box) =>
  Math.abs(one.y + one.height / 2 - other.y - other.height / 2) < Math.max(one.height, other.height) / 2;

const gapBetween = (one: Box, other: Box) =>
  Math.max(one.x - other.x - other.width, other.x - one.x - one.width);

const lengthOf = (words: readonly ScannedWord[]) =>
  words.reduce((sum, { text }) => sum + [...text].length, 0);

const middle = (numbers: readonly number[]) =>
  numbers.toSorted((one, other) => one - other)[Math.floor(numbers.length / 2)] ?? 0;

/**
 * Where Chinese characters of one line stand. The recogniser gives a place within each of them or beside it, but they are evenly
 * wide, so the ink between them and their neighbours tells where they begin.
 */
export function cellsOf(place: readonly ScannedWord[], words: readonly ScannedWord[], ink: Ink): Box {
  const [first, last] = [place[0], place.at(-1)];
  if (!first || !last) throw new Error("A place has words.");
  const [start, end] = [words.indexOf(first), words.indexOf(last)];
  const runTo = (step: number, from: number) => {
    const run: ScannedWord[] = [];
    for (let at = from + step; run.length < NEIGHBOURS; at += step) {
      const [word, former] = [words[at], words[at - step]];
      if (!word || !former || !isChinese(word.text) || !isBeside(word, former)) break;
      // That is another cell of a table.
      if (gapBetween(word, former) > 2 * Math.max(word.height, former.height)) break;
      run.push(word);
    }
    return run;
  };
  const [wordsBefore, wordsBehind] = [runTo(-1, start), runTo(1, end)];
  const [before, count, behind] = [wordsBefore, place, wordsBehind].map(lengthOf) as [number, number, number];
  const run = [...wordsBefore, ...place, ...wordsBehind];
  // Some are half as high again as their line, and 一 is flat.
  const near = words.slice(Math.max(0, start - NEIGHBOURS), end + NEIGHBOURS + 1);
  const heights = [...run, ...near.filter((word) => isChinese(word.text) && isBeside(word, first))].map(
    (word) => word.height,
  );
  const lineHeight = Math.min(...heights.filter((one) => one > 0.6 * middle(heights)));
  const exact = run.filter((word) => Math.abs(word.height / lineHeight - 1) < 0.2);
  const middles = (exact.length ? exact : run).map((word) => word.y + word.height / 2);
  const height = lineHeight * ink.scale;
  const y = middle(middles) * ink.scale - height / 2;
  const [top, bottom] = [Math.max(0, Math.floor(y)), Math.min(ink.height, Math.ceil(y + height))];

  const columns = new Float32Array(ink.width);
  for (let row = top; row < bottom; row += 1)
    for (let x = 0; x < ink.width; x += 1)
      columns[x] = (columns[x] ?? 0) + (ink.data[row * ink.width + x] ?? 0);
  const inkAt = (x: number) => columns[Math.round(x)] ?? 0;
  const sums = [0];
  for (const column of columns) sums.push((sums.at(-1) ?? 0) + column);
  const inkTo = (x: number) => sums[Math.min(Math.max(0, Math.round(x)), ink.width)] ?? 0;

  const centre = ((first.x + last.x + last.width) / 2) * ink.scale;
  let best = { cost: Number.POSITIVE_INFINITY, left: 0, size: height };
  for (let size = NARROWEST * height; size <= WIDEST * height; size += 0.25)
    for (let late = LEAST_LATE * size; late < MOST_LATE * size; late += 0.5) {
      const left = centre - late - (count * size) / 2;
      let cut = 0;
      for (let edge = -before; edge <= count + behind; edge += 1) cut += inkAt(left + edge * size);
      const edges = before + count + behind + 1;
      const covered = inkTo(left + (count + behind) * size) - inkTo(left - before * size);
      const cost = cut / edges - covered / (size * (edges - 1));
      if (cost < best.cost) best = { cost, left, size };
    }
  const { size } = best;
  // A figure may stand there, which would become another one.
  const isClose = (word: ScannedWord | undefined, to: ScannedWord) =>
    word !== undefined && isBeside(word, to) && gapBetween(word, to) * ink.scale < size;
  const movedOut = (from: number, step: number, inkThere: (at: number) => number) => {
    let at = from;
    while (inkThere(at) > 0 && Math.abs(at - from) < MOST_MOVED * size) at += step;
    return at + step * RIM * size;
  };
  // Where no neighbours tell, as in a table or in "王　芳", a name is covered wherever it may be.
  const [begin, stop] = [first.x * ink.scale, (last.x + last.width) * ink.scale];
  const isSpaced = stop - begin > WIDEST * count * size;
  const isAlone = isSpaced || before + behind < LEAST_NEIGHBOURS;
  const half = (count * size) / 2;
  const left = isAlone
    ? Math.min(begin, centre - half) - MOST_LATE * size
    : movedOut(best.left, -1, inkAt) - (isClose(words[start - 1], first) ? 0 : WIDE_RIM * size);
  const widest = isSpaced
    ? stop + MOST_LATE * size
    : isAlone
      ? Math.max(stop, centre + half) - LEAST_LATE * size
      : movedOut(best.left + count * size, 1, inkAt) + (isClose(words[end + 1], last) ? 0 : WIDE_RIM * size);
  const [next] = words.slice(end + 1);
  const isFigureNext = next && isClose(next, last) && /^[\p{Nd}\p{Sc}]/u.test(next.text);
  const right = isFigureNext ? Math.min(widest, Math.max(next.x * ink.scale, centre)) : widest;
  const inkOfRow = (row: number) => {
    const start = Math.round(row) * ink.width;
    return ink.data
      .subarray(start + Math.ceil(left), start + Math.floor(right))
      .reduce((sum, one) => sum + one, 0);
  };
  const above = movedOut(y, -1, inkOfRow);
  const below = movedOut(y + height, 1, inkOfRow);
  return {
    x: left / ink.scale,
    y: above / ink.scale,
    width: (right - left) / ink.scale,
    height: (below - above) / ink.scale,
  };
}

/** A name may be parted by the end of a line. */
export function partedByLines(place: readonly ScannedWord[]): ScannedWord[][] {
  const parts: ScannedWord[][] = [];
  for (const word of place) {
    const part = parts.at(-1);
    const last = part?.at(-1);
    if (part && last && isBeside(last, word) && isChinese(last.text) === isChinese(word.text))
      part.push(word);
    else parts.push([word]);
  }
  return parts;
}
