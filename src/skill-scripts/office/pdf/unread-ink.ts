import type { ScannedWord } from "./scanned-words.ts";
import { type Box, type Ink, inkAt, UNREAD_SIGN } from "./signs-in-ink.ts";

/** In heights of a line: a cell of the grid in which ink is looked for. */
const CELL = 1 / 12;
// In cells. A stamp, a picture and the frame of a table are higher than a line, and a ruling line is flat.
const [LEAST_HEIGHT, MOST_HEIGHT, LEAST_WIDTH, WIDEST_GAP, RIM] = [6, 18, 20, 8, 3];
/** Of the cells around it: a ruling line that runs askew has less, and a black bar more. */
const [LEAST_DARK, MOST_DARK] = [0.3, 0.93];
/** In points, and as the short side of the long one. A frame is larger or longer, and a coded picture is darker. */
const [SMALLEST_SEAL, LARGEST_SEAL, ROUND, MOST_DARK_IN_SEAL] = [70, 190, 0.75, 0.5];
/** In points, where nothing was read that tells it. */
const USUAL_HEIGHT = 12;

interface Part {
  readonly cells: readonly number[];
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/**
 * The recogniser may leave out a whole line, and the names in it with no word about them. So it does with a seal's own text and with
 * signatures below it.
 */
export function unreadText(words: readonly ScannedWord[], ink: Ink): Box[] {
  const read = words.filter(({ text }) => text !== UNREAD_SIGN);
  const heights = read.map(({ height }) => height).sort((one, other) => one - other);
  const cell = (heights[Math.floor(heights.length / 2)] || USUAL_HEIGHT) * CELL;
  const [across, down] = [ink.width, ink.height].map((size) => Math.ceil(size / ink.scale / cell)) as [
    number,
    number,
  ];
  const dark = new Uint8Array(across * down);
  for (let y = 0; y < ink.height; y += 1)
    for (let x = 0; x < ink.width; x += 1)
      if (inkAt(ink, x, y))
        dark[Math.floor(y / ink.scale / cell) * across + Math.floor(x / ink.scale / cell)] = 1;
  const tall = partsOf(dark, across, 1).filter(({ height }) => height > MOST_HEIGHT);
  for (const { cells } of tall) for (const at of cells) dark[at] = 0;
  for (const { x, y, width, height } of read)
    for (let row = Math.floor(y / cell) - RIM; row <= (y + height) / cell + RIM; row += 1)
      for (let column = Math.floor(x / cell) - RIM; column <= (x + width) / cell + RIM; column += 1)
        if (row >= 0 && row < down && column >= 0 && column < across) dark[row * across + column] = 0;
  const shareOf = ({ cells, width, height }: Part) => cells.length / (width * height);
  const lines = partsOf(dark, across, WIDEST_GAP).filter((part) => {
    const { width, height } = part;
    const isLine = height >= LEAST_HEIGHT && height <= MOST_HEIGHT && width >= LEAST_WIDTH;
    return isLine && shareOf(part) > LEAST_DARK && shareOf(part) < MOST_DARK;
  });
  const seals = tall.filter((part) => {
    const [short, long] = [part.width * cell, part.height * cell].sort((one, other) => one - other);
    const isRound = short && long && short > SMALLEST_SEAL && long < LARGEST_SEAL && short > ROUND * long;
    return isRound && shareOf(part) < MOST_DARK_IN_SEAL;
  });
  return [...lines, ...seals].map(({ left, top, width, height }) => ({
    x: Math.max(0, left - 1) * cell,
    y: Math.max(0, top - 1) * cell,
    width: (width + 2) * cell,
    height: (height + 2) * cell,
  }));
}

/** Dark cells that hang together, over gaps of less than that many cells in a row. */
function partsOf(dark: Uint8Array, across: number, gap: number): Part[] {
  const seen = new Uint8Array(dark.length);
  const parts: Part[] = [];
  for (let start = 0; start < dark.length; start += 1) {
    if (!dark[start] || seen[start]) continue;
    seen[start] = 1;
    const cells = [start];
    for (const at of cells) {
      const column = at % across;
      for (let row = -1; row <= 1; row += 1)
        for (let by = -Math.min(gap, column); by <= Math.min(gap, across - 1 - column); by += 1) {
          const next = at + row * across + by;
          if (!dark[next] || seen[next]) continue;
          seen[next] = 1;
          cells.push(next);
        }
    }
    let [left, right, top, bottom] = [across, 0, dark.length, 0];
    for (const at of cells) {
      const [column, row] = [at % across, Math.floor(at / across)];
      [left, right] = [Math.min(left, column), Math.max(right, column + 1)];
      [top, bottom] = [Math.min(top, row), Math.max(bottom, row + 1)];
    }
    parts.push({ cells, left, top, width: right - left, height: bottom - top });
  }
  return parts;
}
