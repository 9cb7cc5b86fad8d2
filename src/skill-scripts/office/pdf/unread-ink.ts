import { DOUBTFUL, isUnread, type ScannedWord } from "./scanned-words.ts";
import { type Box, type Ink, inkAt, isChinese } from "./signs-in-ink.ts";

/** In heights of a line: a cell of the grid in which ink is looked for. */
const CELL = 1 / 12;
// In cells. Ink that is higher than a line is a seal or a signature by hand, with whatever stands below it.
const [LEAST_HEIGHT, MOST_HEIGHT, LEAST_WIDTH, WIDEST_GAP, RIM] = [6, 18, 9, 8, 3];
/** In cells, down from one stroke to the next, as in 兰 or 二. */
const STROKES_APART = 7;
/** In cells. No stroke of print is as broad as a black bar or the shadow at the edge of a copy. */
const [SOLID, SOLID_RIM] = [5, 2];
/** Of a cell's pixels, since a scan has specks. */
const ALL_DARK = 0.9;
/** In cells, and of all its ink, what a box to tick has within its lines. */
const [BOX_LINE, MOST_IN_BOX] = [2, 0.1];
/** In cells. The side of a seal is straight for a shorter way. */
const [LEAST_RULE, WIDEST_BREAK] = [72, 2];
/** How far a ruling line runs askew. */
const TILTS = [-0.035, -0.025, -0.015, -0.005, 0.005, 0.015, 0.025, 0.035];
/** In cells, how far aside a stroke comes out that goes through a ruling line. */
const SLANT = [0, -1, 1, -2, 2, -3, 3, -4, 4, -5, 5];
/** Of a ruling line, what else may stand beside it. */
const MOST_BESIDE = 0.3;
/** In points, where nothing was read that tells it. Specks that were taken for words would make the grid far too fine. */
const [USUAL_HEIGHT, LEAST_USUAL] = [12, 6];
/** Of its line's height: what is higher was taken for one sign together with the lines or the seal around it. */
const MOST_OF_SIGN = 1.7;
/** In heights of its line, what a sign's ink has at least. */
const [CHINESE_SIGN, DIGIT] = [0.7, 0.3];
/** In heights of its line, beside it and above. */
const [SIDE_RIM, LINE_RIM] = [0.03, 0.08];

interface Place {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

interface Part extends Place {
  readonly cells: readonly number[];
}

/**
 * The recogniser may leave out a whole line, and the names in it with no word about them. So it does with a seal's own text and with
 * signatures below it. Only straight lines and what is black all over are known to have no words.
 */
export function unreadText(words: readonly ScannedWord[], ink: Ink): Box[] {
  const some = words.filter((word) => !isUnread(word));
  const usual = Math.max(LEAST_USUAL, heightOfMost(some));
  const isAsHighAsLine = (word: ScannedWord) => {
    const { text, y, height } = word;
    // A heading may be twice as high as the text below it, also with one word such as "Invoice".
    if (height < MOST_OF_SIGN * usual || /\p{L}{3}/u.test(text)) return true;
    const isBeside = (one: ScannedWord) => Math.abs(one.y + one.height / 2 - y - height / 2) < height / 2;
    const others = some.filter((one) => one !== word && isBeside(one));
    return others.length > 0 && height < MOST_OF_SIGN * heightOfMost(others);
  };
  const read = some.filter((word) => word.confidence >= DOUBTFUL && isAsHighAsLine(word));
  const cell = usual * CELL;
  const [across, down] = [ink.width, ink.height].map((size) => Math.ceil(size / ink.scale / cell)) as [
    number,
    number,
  ];
  const [inked, pixels] = [new Uint16Array(across * down), new Uint16Array(across * down)];
  const columns = Uint16Array.from({ length: ink.width }, (_, x) => x / ink.scale / cell);
  for (let y = 0; y < ink.height; y += 1) {
    const row = Math.floor(y / ink.scale / cell) * across;
    for (let x = 0; x < ink.width; x += 1) {
      const at = row + (columns[x] ?? 0);
      inked[at] = (inked[at] ?? 0) + inkAt(ink, x, y);
      pixels[at] = (pixels[at] ?? 0) + 1;
    }
  }
  const dark = Uint8Array.from(inked, (count) => Number(count > 0));
  const full = Uint8Array.from(inked, (count, at) => Number(count > ALL_DARK * (pixels[at] ?? 0)));
  removeSolid(dark, full, across, down);
  removeRules(dark, across, down);
  const tall = partsOf(dark, across, 1).filter(({ height }) => height > MOST_HEIGHT);
  for (const { x, y, width, height } of read)
    for (let row = Math.floor(y / cell) - RIM; row <= (y + height) / cell + RIM; row += 1)
      for (let column = Math.floor(x / cell) - RIM; column <= (x + width) / cell + RIM; column += 1)
        if (row >= 0 && row < down && column >= 0 && column < across) dark[row * across + column] = 0;
  const isBox = ({ cells, left, top, width, height }: Part) => {
    const isInside = (at: number) => {
      const [column, row] = [(at % across) - left, Math.floor(at / across) - top];
      return Math.min(column, row, width - 1 - column, height - 1 - row) >= BOX_LINE;
    };
    return cells.filter(isInside).length < MOST_IN_BOX * cells.length;
  };
  let high: { readonly place: Place; readonly parts: readonly Part[] }[] = [];
  for (const part of tall) {
    // A seal has a star, and a ruling line that was taken out has parted it.
    const beside = high.filter(({ place }) => areClose(part, place));
    if (beside.length) high = high.filter((one) => !beside.includes(one));
    high.push({
      place: placeAround([part, ...beside.map(({ place }) => place)]),
      parts: [part, ...beside.flatMap(({ parts }) => parts)],
    });
  }
  const wholes = high.map(({ place, parts }) => ({ ...place, cells: parts.flatMap(({ cells }) => cells) }));
  // A seal is told whole: what was read may be wrong wherever it lies over a name.
  const unread = wholes.filter(({ cells }) => {
    const left = partOf(
      cells.filter((at) => dark[at]),
      across,
    );
    for (const at of left.cells) dark[at] = 0;
    return left.height > LEAST_HEIGHT && left.width > LEAST_HEIGHT;
  });
  const parts = partsOf(dark, across, WIDEST_GAP);
  // Only these are joined downwards: whole lines may stand as near.
  const strokes = new Uint8Array(dark.length);
  for (const { height, cells } of parts) if (height < LEAST_HEIGHT) for (const at of cells) strokes[at] = 1;
  const signs = partsOf(strokes, across, WIDEST_GAP, STROKES_APART);
  const seals = unread.filter((part) => !isBox(part));
  const others = [...parts.filter((part) => !isBox(part)), ...signs].filter(
    (part) =>
      part.height >= LEAST_HEIGHT &&
      part.height <= MOST_HEIGHT &&
      part.width >= LEAST_WIDTH &&
      !seals.some((one) => isWithin(part, one)),
  );
  return [...others, ...seals].map(({ left, top, width, height }) => ({
    x: Math.max(0, left - 1) * cell,
    y: Math.max(0, top - 1) * cell,
    width: (width + 2) * cell,
    height: (height + 2) * cell,
  }));
}

/**
 * Where a sign beside a black stands in truth, since the recogniser may place it on the black: the nearest ink that can be seen, as
 * wide as its text.
 */
export function inkInSight(
  text: string,
  { x, y, width, height }: Box,
  blacks: readonly Box[],
  ink: Ink,
): Box | undefined {
  const { scale } = ink;
  const isSeen = (column: number, row: number) =>
    inkAt(ink, column, row) === 1 &&
    !blacks.some(
      (black) =>
        column / scale >= black.x &&
        column / scale <= black.x + black.width &&
        row / scale >= black.y &&
        row / scale <= black.y + black.height,
    );
  const runs: [start: number, end: number][] = [];
  const [first, end] = [Math.max(0, x - height), x + width + height].map((at) => Math.floor(at * scale)) as [
    number,
    number,
  ];
  for (let column = first; column < Math.min(ink.width, end); column += 1) {
    let row = Math.max(0, Math.floor(y * scale));
    const foot = Math.min(ink.height, Math.ceil((y + height) * scale));
    while (row < foot && !isSeen(column, row)) row += 1;
    if (row === foot) continue;
    const last = runs.at(-1);
    if (last?.[1] === column) last[1] += 1;
    else runs.push([column, column + 1]);
  }
  const middle = (x + width / 2) * scale;
  const distance = ([start, stop]: readonly [number, number]) => Math.max(start - middle, middle - stop);
  const least =
    [...text].reduce((sum, one) => sum + (isChinese(one) ? CHINESE_SIGN : DIGIT), 0) * height * scale;
  let [left, right] = [Number.POSITIVE_INFINITY, 0];
  for (const [start, stop] of runs.toSorted((one, other) => distance(one) - distance(other))) {
    if (right - left >= least) break;
    [left, right] = [Math.min(left, start), Math.max(right, stop)];
  }
  if (right === 0) return undefined;
  const [side, line] = [SIDE_RIM * height, LINE_RIM * height];
  return {
    x: left / scale - side,
    y: y - line,
    width: (right - left) / scale + 2 * side,
    height: height + 2 * line,
  };
}

function heightOfMost(words: readonly ScannedWord[]): number {
  const heights = words.map(({ height }) => height).sort((one, other) => one - other);
  return heights[Math.floor(heights.length / 2)] || USUAL_HEIGHT;
}

function removeSolid(dark: Uint8Array, full: Uint8Array, across: number, down: number): void {
  const isSolid = (column: number, row: number) => {
    for (let y = row; y < row + SOLID; y += 1)
      for (let x = column; x < column + SOLID; x += 1) if (!full[y * across + x]) return false;
    return true;
  };
  for (let row = 0; row <= down - SOLID; row += 1)
    for (let column = 0; column <= across - SOLID; column += 1) {
      if (!isSolid(column, row)) continue;
      for (let y = Math.max(0, row - SOLID_RIM); y < Math.min(down, row + SOLID + SOLID_RIM); y += 1)
        dark.fill(
          0,
          y * across + Math.max(0, column - SOLID_RIM),
          y * across + Math.min(across, column + SOLID + SOLID_RIM),
        );
    }
}

/**
 * They join what they touch, and a table would hang together with the text in it. What goes through one stays whole, as a seal
 * does, but for another ruling line.
 */
function removeRules(dark: Uint8Array, across: number, down: number): void {
  const rules = [new Set<number>(), new Set<number>()] as const;
  const crossings: { cells: readonly number[]; isCrossed: () => boolean }[] = [];
  for (const [length, breadth, along, beside, own, others] of [
    [across, down, 1, across, ...rules],
    [down, across, across, 1, ...rules.toReversed()],
  ] as [number, number, number, number, Set<number>, Set<number>][])
    for (const tilt of TILTS)
      for (
        let start = -Math.ceil(Math.abs(tilt) * length);
        start < breadth + Math.abs(tilt) * length;
        start += 1
      ) {
        const cellAt = (at: number, by: number) => {
          const row = Math.floor(start + tilt * at) + by;
          return row >= 0 && row < breadth ? at * along + row * beside : -1;
        };
        const isDark = (at: number, by: number) => dark[cellAt(at, by)] === 1;
        const isCrossed = (at: number) =>
          [-2, 3].every((by) =>
            SLANT.some((aside) => isDark(at + aside, by) && !others.has(cellAt(at + aside, by))),
          );
        let [from, last, above, below] = [0, -1, 0, 0];
        for (let at = 0; at <= length; at += 1) {
          // It may stand between two rows.
          const isOn = at < length && (isDark(at, 0) || isDark(at, 1));
          if (isOn) {
            if (last < 0) [from, above, below] = [at, 0, 0];
            last = at;
            above += Number(isDark(at, -2));
            below += Number(isDark(at, 3));
          } else if (last >= 0 && (at - last > WIDEST_BREAK || at === length)) {
            const count = last + 1 - from;
            if (count >= LEAST_RULE && Math.max(above, below) < MOST_BESIDE * count)
              for (let there = from; there <= last; there += 1) {
                const cells = [-1, 0, 1, 2].filter((by) => isDark(there, by)).map((by) => cellAt(there, by));
                for (const cell of cells) own.add(cell);
                crossings.push({ cells, isCrossed: () => isCrossed(there) });
              }
            last = -1;
          }
        }
      }
  const kept = new Set(crossings.flatMap((one) => (one.isCrossed() ? one.cells : [])));
  for (const at of rules.flatMap((cells) => [...cells])) if (!kept.has(at)) dark[at] = 0;
}

function placeAround(places: readonly Place[]): Place {
  const [left, top] = [Math.min(...places.map((one) => one.left)), Math.min(...places.map((one) => one.top))];
  const right = Math.max(...places.map((one) => one.left + one.width));
  const bottom = Math.max(...places.map((one) => one.top + one.height));
  return { left, top, width: right - left, height: bottom - top };
}

const areClose = (one: Place, other: Place) =>
  one.left < other.left + other.width + WIDEST_GAP &&
  other.left < one.left + one.width + WIDEST_GAP &&
  one.top < other.top + other.height + WIDEST_GAP &&
  other.top < one.top + one.height + WIDEST_GAP;

const isWithin = (one: Place, other: Place) =>
  one.left >= other.left &&
  one.top >= other.top &&
  one.left + one.width <= other.left + other.width &&
  one.top + one.height <= other.top + other.height;

/** Dark cells that hang together, over gaps of less than that many cells in a row, and from row to row. */
function partsOf(dark: Uint8Array, across: number, gap: number, down = 1): Part[] {
  const seen = new Uint8Array(dark.length);
  const parts: Part[] = [];
  for (let start = 0; start < dark.length; start += 1) {
    if (!dark[start] || seen[start]) continue;
    seen[start] = 1;
    const cells = [start];
    for (const at of cells) {
      const column = at % across;
      for (let row = -down; row <= down; row += 1)
        for (let by = -Math.min(gap, column); by <= Math.min(gap, across - 1 - column); by += 1) {
          const next = at + row * across + by;
          if (!dark[next] || seen[next]) continue;
          seen[next] = 1;
          cells.push(next);
        }
    }
    parts.push(partOf(cells, across));
  }
  return parts;
}

function partOf(cells: readonly number[], across: number): Part {
  let [left, right, top, bottom] = [across, 0, Number.POSITIVE_INFINITY, 0];
  for (const at of cells) {
    const [column, row] = [at % across, Math.floor(at / across)];
    [left, right] = [Math.min(left, column), Math.max(right, column + 1)];
    [top, bottom] = [Math.min(top, row), Math.max(bottom, row + 1)];
  }
  return { cells, left, top, width: right - left, height: bottom - top };
}
