import type { ScannedWord } from "./scanned-words.ts";

export interface Box {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** A bit for each pixel, since a long scan has many of them. The scale is in pixels a point. */
export interface Ink {
  readonly data: Uint8Array;
  readonly width: number;
  readonly height: number;
  readonly scale: number;
}

export function inkOf(rgba: Uint8ClampedArray, width: number, height: number, scale: number): Ink {
  const data = new Uint8Array(Math.ceil((width * height) / 8));
  for (let at = 0; at < width * height; at += 1) {
    const [red = 0, green = 0, blue = 0] = [rgba[4 * at], rgba[4 * at + 1], rgba[4 * at + 2]];
    if (Math.min(red, green, blue) < 160) data[at >> 3] = (data[at >> 3] ?? 0) | (1 << (at & 7));
  }
  return { data, width, height, scale };
}

export const inkAt = ({ data, width }: Ink, x: number, y: number): number => {
  const at = y * width + x;
  return ((data[at >> 3] ?? 0) >> (at & 7)) & 1;
};

/** Of ink that no recognised sign stands for. */
export const UNREAD_SIGN = "□";
const HAS_CHINESE = /\p{sc=Han}/u;
export const isChinese = (text: string) => /^\p{sc=Han}+$/u.test(text);

/** In radians, and in steps of it. */
const [MOST_TILT, TILT_STEP] = [0.07, 0.001];
// In heights of the line's ink: how wide a character may be, and how far apart two words of one cell stand.
const [WIDTHS, WIDTH_STEP, WIDEST_GAP] = [[0.98, 1.07, 1.16, 1.26], 0.03, 2.2];
// What it costs, where 1 is a character that is not where it should be.
const [BLANK_PIXEL, MISSING, EXTRA, EMPTY, CUT, FAR] = [0.004, 1.1, 1.2, 1.5, 2.5, 2];
/** However thin the stroke, since the bar of 丁 is as much a part of it as its stem. */
const ANY_CUT = 0.3;
/** Of a sign's width: with less it is empty. */
const LEAST_INK = 0.2;
/** Of what it costs to leave out a sign that was recognised with certainty. */
const LEAST_SEEN = 0.1;
/** In percent: a sign without ink of its own that was recognised so is none. */
const HARDLY_SEEN = 30;
/** In characters: how far to the right of its place the recogniser sees one. */
const LATE = 0.3;
/** In heights of a line, from its middle. */
const FARTHEST_EDGE = 0.9;
/** More or less than the usual one of a page. */
const [SAME_SIZE, OTHER_SIZE] = [0.015, 0.12];
/** In characters, up and down: lines of one paragraph or table. */
const NEARBY = 3.5;
/** What it may cost to set a cell as narrowly as those beside it: below a seal, much of a cell is not read. */
const CELL = 3.5;
/** In characters: from where the ink is cut to a gap that was meant. */
const NEAR_CUT = 0.15;
// In characters, of ink that was not recognised.
const [GAP_IN_SIGN, LEAST_UNREAD] = [0.2, 0.5];
/** In characters: between two digits, and how wide one is at most. */
const [DIGIT_GAP, WIDEST_DIGIT] = [0.2, 0.7];
/** In heights of a line: what a digit has at least, and none of these. The first stands for ink that was not read. */
const [DIGIT_HEIGHT, FLAT_MARKS] = [0.55, /^[□，。、；：,.;:·“”‘’"']+$/u];
/** In characters, of a mark's ink. */
const WIDEST_MARK = 0.45;
/** In heights of a line: from a word's edge as it is recognised to the gap beside it, and half of a usual gap. */
const [NEAR_EDGE, RIM] = [0.9, 0.12];

interface Token {
  readonly text: string;
  readonly confidence: number;
  /** Where the recogniser sees it. */
  readonly middle: number;
  /** In characters: usual, and how much more or less. */
  readonly width: number;
  readonly spread: number;
}

interface TextLine {
  readonly words: readonly ScannedWord[];
  readonly height: number;
  /** At x = 0. */
  readonly middle: number;
}

const median = (numbers: readonly number[]) =>
  numbers.toSorted((one, other) => one - other)[Math.floor(numbers.length / 2)] ?? 0;

/** Where the rows of a page run when they are sharpest. */
function tiltOf(ink: Ink): number {
  const { width, height } = ink;
  const step = 4;
  const dark: [number, number][] = [];
  for (let y = 0; y < height; y += 1)
    for (let x = y % step; x < width; x += step) if (inkAt(ink, x, y)) dark.push([x - width / 2, y]);
  let best = { sharpness: 0, tilt: 0 };
  for (let tilt = -MOST_TILT; tilt <= MOST_TILT; tilt += TILT_STEP) {
    const rows = new Float64Array(height + width);
    for (const [x, y] of dark) {
      const row = Math.round(y - tilt * x) + width / 2;
      rows[row | 0] = (rows[row | 0] ?? 0) + 1;
    }
    const sharpness = rows.reduce((sum, row) => sum + row * row, 0);
    if (sharpness > best.sharpness * (Math.abs(tilt) < TILT_STEP / 2 ? 0.999 : 1.0001))
      best = { sharpness, tilt };
  }
  return best.tilt;
}

/** Some are half as high again as their line, and 一 is flat. */
function heightOf(line: readonly ScannedWord[]): number {
  const heights = line.map(({ height }) => height).sort((one, other) => one - other);
  const usual = heights.filter((one) => one > 0.6 * median(heights));
  return usual[Math.floor(usual.length / 4)] ?? 0;
}

function linesOf(words: readonly ScannedWord[], tilt: number): TextLine[] {
  const usual = median(words.map(({ height }) => height));
  const middleOf = (word: ScannedWord) => word.y + word.height / 2 - tilt * (word.x + word.width / 2);
  const lines: ScannedWord[][] = [];
  for (const word of words) {
    const line = lines.at(-1);
    const last = line?.at(-1);
    const isSame =
      line &&
      last &&
      Math.abs(median(line.slice(-7).map(middleOf)) - middleOf(word)) < 0.7 * usual &&
      word.x > last.x - usual &&
      word.x - last.x - last.width < WIDEST_GAP * usual;
    if (isSame) line.push(word);
    else lines.push([word]);
  }
  return lines.map((line) => ({
    words: line,
    height: heightOf(line),
    middle: median(line.map(middleOf)),
  }));
}

/** A figure that was not read has no known length, and marks take up to the width of a character. */
const [UNREAD, MARK] = [/\[\?\]/u, /[^\p{L}\p{N}]/u];

function tokensOf(word: ScannedWord, lineHeight: number): Token[] {
  const parts =
    word.text.match(
      /\[\?\]|\p{sc=Han}|\p{L}+(?=\d{7})|[\p{L}\p{M}\p{N}](?:[^\p{sc=Han}，。、：；！？（）《》[\]]*[^\p{P}\p{sc=Han}])?|./gu,
    ) ?? [];
  const sizes = parts.map((part): readonly [number, number] => {
    if (isChinese(part)) return [1, 0.08];
    if (UNREAD.test(part)) return [word.width / lineHeight, 0.3 * (1 + word.width / lineHeight)];
    if (part.length === 1 && MARK.test(part)) return [0.7, 0.4];
    const width = [...part].reduce((sum, letter) => sum + (/[\p{L}\p{N}]/u.test(letter) ? 0.555 : 0.28), 0);
    // A digit by itself may be as wide as a character.
    return [width, part.length === 1 ? 0.2 : 0.1 + 0.12 * width];
  });
  const all = sizes.reduce((sum, [width]) => sum + width, 0);
  let before = 0;
  return parts.map((text, index) => {
    const [width, spread] = sizes[index] ?? [1, 1];
    before += width;
    const middle = word.x + (word.width * (before - width / 2)) / all;
    return { text, confidence: word.confidence, middle, width, spread };
  });
}

/**
 * The recogniser tells which signs a line has, but places them beside themselves. The ink tells where signs stand. So the
 * signs are laid along the line's ink in their order, where they cut the fewest strokes.
 */
export function signsInInk(words: readonly ScannedWord[], ink: Ink): ScannedWord[] {
  const tilt = tiltOf(ink);
  const lines = linesOf(words, tilt).map((line) => ({ ...line, ...layLine(line, tilt, ink) }));
  const sizeOf = (some: typeof lines) =>
    median(some.flatMap(({ signs, size }) => (size ? signs.map(() => size) : [])));
  const usual = sizeOf(lines);
  return lines.flatMap((line) => {
    const within = (heights: number) =>
      lines.filter((one) => one !== line && Math.abs(one.middle - line.middle) < heights * usual);
    return line.again?.({ usual, near: sizeOf(within(NEARBY)), beside: sizeOf(within(0.5)) }) ?? line.signs;
  });
}

interface LaidLine {
  readonly signs: readonly ScannedWord[];
  /** Of a character, in points. */
  readonly size?: number;
  /**
   * Most lines of a page are set alike, and so are the cells of a row and lines that stand together. That tells of a sign that was
   * read twice or not at all.
   */
  readonly again?: (sizes: Readonly<Record<"usual" | "near" | "beside", number>>) => readonly ScannedWord[];
}

function layLine(line: TextLine, tilt: number, ink: Ink): LaidLine {
  const { scale } = ink;
  const height = line.height * scale;
  const from = Math.max(
    0,
    Math.floor((Math.min(...line.words.map(({ x }) => x)) - 1.2 * line.height) * scale),
  );
  const to = Math.min(
    ink.width,
    Math.ceil((Math.max(...line.words.map(({ x, width }) => x + width)) + 1.2 * line.height) * scale),
  );
  const width = to - from;
  const rowAt = (x: number, row: number) => Math.round(line.middle * scale + tilt * (x + from) + row);
  const isInk = (x: number, row: number) => inkAt(ink, from + x, rowAt(x, row));
  // A ruling line goes on above and below the text.
  const reach = Math.round(0.95 * height);
  const isRule = (x: number) => {
    let [dark, run] = [0, 0];
    for (let row = -reach; row <= reach; row += 1) {
      run = isInk(x, row) || isInk(x + 1, row) || isInk(x - 1, row) ? run + 1 : 0;
      dark = Math.max(dark, run);
    }
    return dark > 1.8 * reach;
  };
  const rules = Uint8Array.from({ length: width }, (_, x) => Number(isRule(x)));
  const inkOfRow = (row: number) => {
    let dark = 0;
    for (let x = 0; x < width; x += 1) if (!rules[x]) dark += isInk(x, row);
    return dark;
  };
  const edgeOf = (side: number) => {
    let best = { row: 0, dark: Number.POSITIVE_INFINITY };
    for (let row = Math.round(0.3 * height); row <= FARTHEST_EDGE * height; row += 1) {
      const dark = Math.max(inkOfRow(side * row), 0.01 * width);
      // Below a stamp no row is blank.
      if (dark < best.dark) best = { row, dark };
    }
    return side * best.row;
  };
  const [top, bottom] = [edgeOf(-1), edgeOf(1)];
  const columns = new Float32Array(width);
  for (let x = 0; x < width; x += 1)
    if (!rules[x])
      for (let row = top; row <= bottom; row += 1) columns[x] = (columns[x] ?? 0) + isInk(x, row);
  const inkHeight = bottom - top;
  const hasChinese = line.words.some(({ text }) => HAS_CHINESE.test(text));
  const boxOf = (left: number, right: number): Box => {
    const middle = (line.middle + (tilt * (from + (left + right) / 2)) / scale) * scale;
    return {
      x: (from + left) / scale,
      y: (middle + top) / scale,
      width: (right - left) / scale,
      height: (bottom - top) / scale,
    };
  };
  if (!columns.some(Boolean)) return { signs: line.words };
  if (!hasChinese)
    return {
      signs: wordsBetweenGaps(line.words, columns, inkHeight, (x) => x * scale - from).map(
        ({ word, left, right }) => ({ ...word, ...boxOf(left, right) }),
      ),
    };

  const isDigitHigh = (left: number, right: number) => {
    let rows = 0;
    for (let row = top; row <= bottom; row += 1)
      for (let x = left; x < right; x += 1)
        if (isInk(x, row)) {
          rows += 1;
          break;
        }
    return rows > DIGIT_HEIGHT * inkHeight;
  };
  const tokens = line.words.flatMap((word) => tokensOf(word, line.height));
  const lay = (size: number) => ({
    size,
    ...layAlong(tokens, columns, rules, size, inkHeight, (x) => x * scale - from),
  });
  const cheapest = (ways: readonly ReturnType<typeof lay>[]) =>
    ways.reduce((one, other) => (other.cost < one.cost ? other : one));
  const first = cheapest(WIDTHS.map((width) => lay(width * inkHeight)));
  const best = cheapest([first, ...[-1, 1].map((side) => lay(first.size + side * WIDTH_STEP * inkHeight))]);
  const placed = ({ signs }: Laid, size: number) =>
    withWholeFigures(signs, columns, size, isDigitHigh).map(({ text, confidence, left, right }) => ({
      text,
      confidence,
      ...boxOf(left, right),
    }));
  return {
    signs: placed(best, best.size),
    size: best.size / scale,
    again: ({ usual, near, beside }) => {
      const differenceOf = (size: number) => (size * scale) / best.size - 1;
      const isLike = Math.abs(differenceOf(usual)) < OTHER_SIZE;
      const others: [number, number][] = [
        [isLike ? usual : near, isLike ? MISSING : 0],
        [beside, differenceOf(beside) < -OTHER_SIZE ? CELL : 0],
      ];
      const ways = others
        .filter(([size]) => size && Math.abs(differenceOf(size)) > SAME_SIZE)
        .map(([size, less]) => {
          const way = lay(size * scale);
          return { ...way, cost: way.cost - less };
        });
      return placed(cheapest([best, ...ways]), best.size);
    },
  };
}

interface Sign {
  text: string;
  confidence: number;
  left: number;
  right: number;
}

interface Laid {
  readonly cost: number;
  readonly signs: readonly Sign[];
}

function layAlong(
  tokens: readonly Token[],
  columns: Float32Array,
  rules: Uint8Array,
  size: number,
  inkHeight: number,
  place: (x: number) => number,
): Laid {
  const length = columns.length;
  const inked = new Int32Array(length + 1);
  const ruled = new Int32Array(length + 1);
  for (let x = 0; x < length; x += 1) {
    inked[x + 1] = (inked[x] ?? 0) + Number((columns[x] ?? 0) > 0);
    ruled[x + 1] = (ruled[x] ?? 0) + (rules[x] ?? 0);
  }
  const nextInk = new Int32Array(length + 2).fill(length);
  for (let x = length - 1; x >= 0; x -= 1) nextInk[x] = columns[x] ? x : (nextInk[x + 1] ?? 0);
  const lastInk = new Int32Array(length + 1);
  for (let x = 1; x <= length; x += 1) lastInk[x] = columns[x - 1] ? x : (lastInk[x - 1] ?? 0);
  const row = length + 1;
  const costs = new Float32Array((tokens.length + 1) * row).fill(Number.POSITIVE_INFINITY);
  /** How wide the last sign was. -1 for a token that is not there, and 0 for a column that was passed. */
  const steps = new Int32Array(costs.length);
  costs[0] = 0;
  for (let index = 0; index <= tokens.length; index += 1) {
    const token = tokens[index];
    const here = index * row;
    const next = here + row;
    const [usual, spread] = token ? [token.width * size, token.spread * size] : [0, 0];
    const widths: { width: number; cost: number }[] = [];
    for (
      let width = Math.max(2, Math.round(usual - 2.5 * spread));
      token && width <= usual + 2.5 * spread;
      width += 1
    )
      widths.push({ width, cost: 0.2 * ((width - usual) / spread) ** 2 });
    const middle = token ? place(token.middle) : 0;
    const isCharacter = isChinese(token?.text ?? "");
    for (let x = 0; x <= length; x += 1) {
      const cost = costs[here + x] ?? 0;
      if (cost === Number.POSITIVE_INFINITY) continue;
      const passed = cost + (columns[x] ? MISSING / size : BLANK_PIXEL);
      if (x < length && passed < (costs[here + x + 1] ?? 0)) {
        costs[here + x + 1] = passed;
        steps[here + x + 1] = 0;
      }
      if (!token) continue;
      // The recogniser has hardly seen some signs, and would shift those behind them.
      const without = cost + EXTRA * Math.min(1, token.width) * Math.max(LEAST_SEEN, token.confidence / 100);
      if (without < (costs[next + x] ?? 0)) {
        costs[next + x] = without;
        steps[next + x] = -1;
      }
      if (Math.abs(x + usual / 2 - middle) > 3 * size) continue;
      for (const one of widths) {
        const end = x + one.width;
        if (end > length) break;
        const dark = (inked[end] ?? 0) - (inked[x] ?? 0);
        const far = Math.abs(x + one.width / 2 - middle + LATE * size) / size;
        const [before, behind] = [(nextInk[x] ?? 0) - x, end - (lastInk[end] ?? 0)];
        const total =
          cost +
          one.cost +
          (dark < LEAST_INK * one.width ? EMPTY : 0) +
          (columns[end] ? ANY_CUT + (CUT * columns[end]) / inkHeight : 0) +
          ((ruled[end] ?? 0) > (ruled[x] ?? 0) ? EMPTY : 0) +
          (isCharacter ? Math.abs(before - behind) / size : 0) +
          FAR * Math.max(0, far - 0.4) ** 2;
        if (total < (costs[next + end] ?? 0)) {
          costs[next + end] = total;
          steps[next + end] = one.width;
        }
      }
    }
  }
  const signs: Sign[] = [];
  // The text of a sign without a place of its own stays with the one before it: it may be a part of a name.
  let lost = "";
  for (let [index, x] = [tokens.length, length]; index > 0 || x > 0; ) {
    const step = steps[index * row + x] ?? 0;
    const { text = "", confidence = 0 } = tokens[index - 1] ?? {};
    if (step > 0) {
      signs.push({ text: text + lost, confidence, left: x - step, right: x });
      [index, x, lost] = [index - 1, x - step, ""];
    } else if (step < 0) [index, lost] = [index - 1, confidence < HARDLY_SEEN ? lost : text + lost];
    else {
      x -= 1;
      if (!columns[x]) continue;
      const behind = signs.at(-1);
      if (behind?.text === UNREAD_SIGN && behind.left - x < GAP_IN_SIGN * size) behind.left = x;
      else signs.push({ text: UNREAD_SIGN, confidence: 0, left: x, right: x + 1 });
    }
  }
  const [first] = signs.slice(-1);
  if (first) first.text = lost + first.text;
  const rimOf = (gap: number) => Math.min(gap / 2, RIM * size);
  const isSign = ({ text, left, right }: Sign) => text !== UNREAD_SIGN || right - left > LEAST_UNREAD * size;
  /** The gap nearest to where two signs were parted. */
  const gapNear = (edge: number) => {
    for (let by = 0; by <= NEAR_CUT * size; by += 1)
      for (const x of [edge - by, edge + by]) if (x <= 0 || x >= length || !columns[x]) return x;
    return edge;
  };
  const whole = signs
    .filter(isSign)
    .reverse()
    .map((sign) => {
      const [left, right] = [Math.max(0, gapNear(sign.left)), Math.min(length, gapNear(sign.right))];
      const [begun, ended] = [nextInk[left] ?? 0, lastInk[right] ?? 0];
      if (begun >= ended) return sign;
      const before = begun - rimOf(begun - (lastInk[begun] ?? 0));
      // A colon may be laid over the first sign of the name behind it.
      const isOther = FLAT_MARKS.test(sign.text) && ended - begun > WIDEST_MARK * size;
      const known = isOther ? { ...sign, text: UNREAD_SIGN, confidence: 0 } : sign;
      return { ...known, left: before, right: ended + rimOf((nextInk[ended] ?? 0) - ended) };
    });
  return { cost: costs[tokens.length * row + length] ?? 0, signs: whole };
}

/** The first or the last digit may be taken for a mark beside the figure, and would stay when that is blackened. */
function withWholeFigures(
  signs: readonly Sign[],
  columns: Float32Array,
  size: number,
  isDigitHigh: (left: number, right: number) => boolean,
): Sign[] {
  const isInkAt = (x: number) => (columns[x] ?? 0) > 0;
  /** The far edge of the digit that stands there, or where it was looked for. */
  const edgeBeside = (edge: number, side: -1 | 1): number => {
    const at = (by: number) => Math.round(edge) + side * by - Number(side < 0);
    let from = 0;
    while (from < DIGIT_GAP * size && !isInkAt(at(from))) from += 1;
    let to = from;
    while (to - from < WIDEST_DIGIT * size && isInkAt(at(to))) to += 1;
    const [left, right] = [at(from), at(to)].sort((one, other) => one - other) as [number, number];
    const middle = (left + right) / 2;
    const isFree = signs.every(
      (sign) => middle < sign.left || middle > sign.right || FLAT_MARKS.test(sign.text),
    );
    const isDigit = to > from && to - from < WIDEST_DIGIT * size && isFree && isDigitHigh(left, right + 1);
    return isDigit ? edge + side * (to + 1) : edge;
  };
  return signs.map((sign) => ({
    ...sign,
    left: /^\d/.test(sign.text) ? edgeBeside(sign.left, -1) : sign.left,
    right: /\d[Xx]?$/.test(sign.text) ? edgeBeside(sign.right, 1) : sign.right,
  }));
}

/** Letters are recognised nearly where they stand, so that a word ends at the widest gap near its edge. */
function wordsBetweenGaps(
  words: readonly ScannedWord[],
  columns: Float32Array,
  height: number,
  place: (x: number) => number,
) {
  const gapNear = (from: number, to: number): [number, number] => {
    let best: [number, number] = [from, from];
    let start = from;
    for (let x = from; x <= to; x += 1) {
      if (columns[x]) start = x + 1;
      else if (x + 1 - start > best[1] - best[0]) best = [start, x + 1];
    }
    return best;
  };
  const near = NEAR_EDGE * height;
  const middles = words.map((word) => place(word.x + word.width / 2));
  return words.map((word) => {
    const [start, end] = [place(word.x), place(word.x + word.width)].map(Math.round) as [number, number];
    const middle = (start + end) / 2;
    const from = Math.max(0, start - near, ...middles.filter((one) => one < middle - 1));
    const to = Math.min(columns.length - 1, end + near, ...middles.filter((one) => one > middle + 1));
    if (!columns.subarray(Math.max(0, start), end).some(Boolean)) return { word, left: start, right: end };
    const inside = Math.min(height / 2, (end - start) / 3);
    const before = gapNear(Math.round(from), Math.round(start + inside));
    const behind = gapNear(Math.round(end - inside), Math.round(to));
    const left =
      before[1] > before[0] ? Math.max((before[0] + before[1]) / 2, before[1] - RIM * height) : start;
    const right =
      behind[1] > behind[0] ? Math.min((behind[0] + behind[1]) / 2, behind[0] + RIM * height) : end;
    return { word, left, right };
  });
}
