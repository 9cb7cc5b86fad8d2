import { type Box, type Ink, inkAt } from "./signs-in-ink.ts";

/** In pixels of the page's picture on each side. Strokes half a pixel beside each other still agree. */
const GRAIN = 2;
/** Tables are often set a little smaller than the text around them. */
const SIZES = [1, 0.91, 1.1];
// In heights of the print: how far from where a sign begins it is looked for.
const [BESIDE, ABOVE] = [0.3, 0.35];
/** Of the print's ink, more or less. */
const OTHER_WEIGHT = 0.35;
const LEAST_INK = 0.2;
/** In coarse pixels. */
const [LEAST_SIZE, MOST_BLANK_ROWS] = [6, 2];
/** In heights of the text: a wider gap parts it from what stands beside it. Other scripts have blanks within a name. */
const [MOST_BLANK, MOST_BLANK_IN_WORDS] = [0.4, 1.2];
/** Of the likeness that is looked for, where only every second row and column is compared. */
const AT_A_GLANCE = 0.5;

const NEAR = [-1, 0, 1].flatMap((right) => [-1, 0, 1].map((down) => [right, down] as const));

export interface SamePrint extends Box {
  /** Up to 1 for the same pixels. */
  readonly likeness: number;
  /** Of the part that is least like it: two brothers share most of their names. */
  readonly worst: number;
}

/** The ink of a page, or of a part of it, in coarse pixels. */
export interface Print {
  readonly data: Float32Array;
  readonly width: number;
  readonly height: number;
}

/** With the sums of all pixels above and left of each, which tell that of any part at once. */
export interface PagePrint extends Print {
  readonly sums: Float64Array;
  readonly squares: Float64Array;
}

export function coarse(ink: Ink): PagePrint {
  const { width, height } = ink;
  const [across, down] = [Math.floor(width / GRAIN), Math.floor(height / GRAIN)];
  const result = new Float32Array(across * down);
  for (let y = 0; y < down * GRAIN; y += 1)
    for (let x = 0; x < across * GRAIN; x += 1) {
      const at = Math.floor(y / GRAIN) * across + Math.floor(x / GRAIN);
      result[at] = (result[at] ?? 0) + inkAt(ink, x, y) / GRAIN ** 2;
    }
  return withSums(soft({ data: result, width: across, height: down }));
}

function withSums(page: Print): PagePrint {
  const row = page.width + 1;
  const sums = new Float64Array((page.width + 1) * (page.height + 1));
  const squares = new Float64Array(sums.length);
  for (let y = 0; y < page.height; y += 1)
    for (let x = 0; x < page.width; x += 1) {
      const value = page.data[y * page.width + x] ?? 0;
      const at = (y + 1) * row + x + 1;
      sums[at] = value + (sums[at - 1] ?? 0) + (sums[at - row] ?? 0) - (sums[at - row - 1] ?? 0);
      squares[at] =
        value ** 2 + (squares[at - 1] ?? 0) + (squares[at - row] ?? 0) - (squares[at - row - 1] ?? 0);
    }
  return { ...page, sums, squares };
}

function soft({ data, width, height }: Print): Print {
  const result = new Float32Array(data.length);
  for (let y = 1; y < height - 1; y += 1)
    for (let x = 1; x < width - 1; x += 1) {
      const at = y * width + x;
      const beside =
        (data[at - 1] ?? 0) + (data[at + 1] ?? 0) + (data[at - width] ?? 0) + (data[at + width] ?? 0);
      result[at] = (2 * (data[at] ?? 0) + beside) / 6;
    }
  return { data: result, width, height };
}

/** The print in the middle of the box, without the lines of a table and what else stands apart from it. */
export function cutOut(
  page: Print,
  box: Box,
  { textHeight, isWords, scale }: { textHeight: number; isWords: boolean; scale: number },
): Print | null {
  const unit = scale / GRAIN;
  const [left, top] = [Math.max(0, Math.round(box.x * unit)), Math.max(0, Math.round(box.y * unit))];
  const right = Math.min(page.width, Math.round((box.x + box.width) * unit));
  const bottom = Math.min(page.height, Math.round((box.y + box.height) * unit));
  const at = (x: number, y: number) => page.data[y * page.width + x] ?? 0;
  const hasInk = (x: number, y: number, x2: number, y2: number) => {
    for (let row = y; row < y2; row += 1)
      for (let column = x; column < x2; column += 1) if (at(column, row) > LEAST_INK) return true;
    return false;
  };
  // Above and below the text a line of the table would fill each column.
  const middle = (top + bottom) / 2;
  const [from, to] = [-1, 1].map((side) => Math.round(middle + (side * textHeight * unit) / 3)) as [
    number,
    number,
  ];
  const gap = (isWords ? MOST_BLANK_IN_WORDS : MOST_BLANK) * textHeight * unit;
  const [start, end] = middlePart(left, right, gap, (x) => hasInk(x, from, x + 1, to));
  const [above, below] = middlePart(top, bottom, MOST_BLANK_ROWS, (y) => hasInk(start, y, end, y + 1));
  const [width, height] = [end - start, below - above];
  if (width < LEAST_SIZE || height < LEAST_SIZE) return null;
  const data = new Float32Array(width * height);
  for (let y = 0; y < height; y += 1)
    for (let x = 0; x < width; x += 1) data[y * width + x] = at(start + x, above + y);
  return { data, width, height };
}

/** From the middle out to the first gap on each side. */
function middlePart(
  from: number,
  to: number,
  gap: number,
  hasInk: (at: number) => boolean,
): [number, number] {
  const middle = Math.round((from + to) / 2);
  const edge = (step: number, stop: number) => {
    let last = middle;
    for (let at = middle; at !== stop && Math.abs(at - last) <= gap; at += step) if (hasInk(at)) last = at;
    return last;
  };
  return [edge(-1, from - 1), edge(1, to) + 1];
}

function resized({ data, width, height }: Print, by: number): Print {
  if (by === 1) return { data, width, height };
  const [across, down] = [Math.round(width * by), Math.round(height * by)];
  const result = new Float32Array(across * down);
  for (let y = 0; y < down; y += 1)
    for (let x = 0; x < across; x += 1) {
      const [column, row] = [((x + 0.5) * width) / across - 0.5, ((y + 0.5) * height) / down - 0.5];
      const [left, top] = [Math.max(0, Math.floor(column)), Math.max(0, Math.floor(row))];
      const [right, bottom] = [Math.min(width - 1, left + 1), Math.min(height - 1, top + 1)];
      const [a, b] = [Math.max(0, column - left), Math.max(0, row - top)];
      const value = (x2: number, y2: number) => data[y2 * width + x2] ?? 0;
      result[y * across + x] =
        (value(left, top) * (1 - a) + value(right, top) * a) * (1 - b) +
        (value(left, bottom) * (1 - a) + value(right, bottom) * a) * b;
    }
  return { data: result, width: across, height: down };
}

/** Where the same print stands again and begins as one of these signs does, the likest first. */
export function samePrints(
  print: Print,
  page: PagePrint,
  signs: readonly Box[],
  scale: number,
  least: number,
): SamePrint[] {
  const unit = scale / GRAIN;
  const { sums, squares } = page;
  const row = page.width + 1;
  const found: (Omit<SamePrint, "worst"> & { print: Print; at: readonly [number, number] })[] = [];
  for (const size of SIZES) {
    const resizedPrint = resized(print, size);
    const { data, width, height } = resizedPrint;
    const count = data.length;
    const weight = data.reduce((sum, one) => sum + one, 0);
    const spread = Math.sqrt(data.reduce((sum, one) => sum + one ** 2, 0) - weight ** 2 / count);
    const seen = new Uint8Array(page.data.length);
    const over = (table: Float64Array, x: number, y: number) =>
      (table[(y + height) * row + x + width] ?? 0) -
      (table[y * row + x + width] ?? 0) -
      (table[(y + height) * row + x] ?? 0) +
      (table[y * row + x] ?? 0);
    const likenessAt = (x: number, y: number, step: number) => {
      const there = over(sums, x, y);
      if (Math.abs(there / weight - 1) > OTHER_WEIGHT) return 0;
      let product = 0;
      for (let line = 0; line < height; line += step) {
        const start = (y + line) * page.width + x;
        for (let column = 0; column < width; column += 1)
          product += (data[line * width + column] ?? 0) * (page.data[start + column] ?? 0);
      }
      const deviation = Math.sqrt(over(squares, x, y) - there ** 2 / count);
      return (product * step - (weight * there) / count) / (spread * deviation);
    };
    for (const sign of signs) {
      const middle = (sign.y + sign.height / 2) * unit - height / 2;
      const from = Math.max(2, Math.round(sign.x * unit - BESIDE * height));
      const to = Math.min(page.width - width - 2, Math.round(sign.x * unit + BESIDE * height));
      const last = Math.min(page.height - height - 2, middle + ABOVE * height);
      for (let y = Math.max(2, Math.round(middle - ABOVE * height)) | 1; y <= last; y += 2)
        for (let x = from | 1; x <= to; x += 2) {
          if (seen[y * page.width + x]) continue;
          seen[y * page.width + x] = 1;
          if (likenessAt(x, y, 2) < AT_A_GLANCE * least) continue;
          for (const [right, down] of NEAR) {
            const likeness = likenessAt(x + right, y + down, 1);
            const place = {
              x: (x + right) / unit,
              y: (y + down) / unit,
              width: width / unit,
              height: height / unit,
            };
            if (likeness >= least)
              found.push({ likeness, print: resizedPrint, at: [x + right, y + down], ...place });
          }
        }
    }
  }
  const best: typeof found = [];
  for (const one of found.sort((a, b) => b.likeness - a.likeness))
    if (!best.some(({ x, y }) => Math.abs(x - one.x) < one.width / 2 && Math.abs(y - one.y) < one.height / 2))
      best.push(one);
  return best.map(({ print: its, at, ...place }) => ({
    ...place,
    worst: likenessOfWorstPart(its, page, at),
  }));
}

/** Parts are as wide as high, like a Chinese character. Each may stand a little beside its place. */
function likenessOfWorstPart(print: Print, page: Print, [x, y]: readonly [number, number]): number {
  const parts = Math.max(1, Math.round(print.width / print.height));
  const width = Math.floor(print.width / parts);
  const likenesses = Array.from({ length: parts }, (_, index) =>
    NEAR.map(([right, down]) => {
      let [own, there, both, ownSquares, squares] = [0, 0, 0, 0, 0];
      for (let row = 0; row < print.height; row += 1)
        for (let column = index * width; column < (index + 1) * width; column += 1) {
          const one = print.data[row * print.width + column] ?? 0;
          const other = page.data[(y + down + row) * page.width + x + right + column] ?? 0;
          own += one;
          there += other;
          both += one * other;
          ownSquares += one ** 2;
          squares += other ** 2;
        }
      const count = width * print.height;
      const spread = Math.sqrt((ownSquares - own ** 2 / count) * (squares - there ** 2 / count));
      return spread ? (both - (own * there) / count) / spread : 0;
    }),
  );
  return Math.min(...likenesses.map((one) => Math.max(...one)));
}
