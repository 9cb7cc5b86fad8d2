/*
 * The layout analysis takes the cells of a ruled table for columns of text, passes over some, and takes others together for
 * one standing word. The ruled lines tell where the cells are. So each row is read by itself, as one line, and the ink tells
 * in which cells something stands that was not read.
 */

import type { Bbox, Line, Symbol as Sign, Word } from "tesseract.js";
import { asRead, isMostlyArabic } from "./arabic.ts";
import { UNREAD_FIGURE } from "./reading.ts";
import type { GreyPicture, Rule, Rules } from "./ruling-lines.ts";
import { LEAST_CONFIDENCE, type ReadWord, type TextLine } from "./second-reading.ts";
import { around, isChinese } from "./sign-places.ts";

// In usual heights of a line. Less is a speck or a dash, and more is a drawing.
const LEAST_INK = 0.3;
const MOST_INK = 2.5;
/** Each of several lines in a cell is as high. The strokes of a 三 are lower. */
const LEAST_LINE = 0.6;
const HIGHEST_LINE = 1.5;
/** In usual heights of a cell. The rest of a line that is bent on a photo would join all rows of ink. */
const SIDE = 0.12;
/** In shades, to the paper or the colour of the cell. */
export const INK_CONTRAST = 48;
/** In pixels. A line's own edges are no ink of the cell. */
export const RIM = 5;
const LEAST_LINES = 3;
/** Of the table's width. */
const LONGEST_END = 20;
/** Of its length. */
const MOST_OF_LINE = 0.8;

/** In percent, of two readings that agree. */
const LEAST_OF_BOTH = 50;

export interface Cell {
  readonly bbox: Bbox;
  /** Undefined for an empty one. */
  readonly ink?: Bbox;
  /** How many stand in it below each other. */
  readonly lineCount: number;
  /** Its ink is higher than a line, as below a stamp. */
  readonly isStained: boolean;
}

/**
 * By which a page is turned so that the lines of its tables lie level. Undefined without a table, and where the lying lines
 * reach further than the standing ones: then a column's own line was not found.
 */
export function tiltOfRules([lying, standing]: Rules): number | undefined {
  if (lying.length < LEAST_LINES || standing.length < LEAST_LINES) return undefined;
  const places = standing.flatMap(({ x0, x1 }) => [x0, x1]);
  const [left, right] = [Math.min(...places), Math.max(...places)];
  const reach = (right - left) / LONGEST_END;
  const beyond = lying.filter(({ x0, x1 }) => x0 < left - reach || x1 > right + reach);
  if (beyond.length > lying.length / 2) return undefined;
  return medianOf(lying.map(({ x0, y0, x1, y1 }) => Math.atan2(y0 - y1, x1 - x0)));
}

/** Of a page that was turned by so much. */
export function ruledCells(page: GreyPicture, rules: Rules, radians: number): Cell[] {
  const [lying, standing] = rules.map((some) => some.map((rule) => turned(rule, page, radians))) as [
    Rule[],
    Rule[],
  ];
  const boxes = cellsBetween([lying.map((rule) => withWholeCells(rule, standing, page)), standing]);
  const side = Math.round(SIDE * medianOf(boxes.map(({ y0, y1 }) => y1 - y0)));
  const inked = boxes.map((bbox) => ({ bbox, ...inkIn(page, bbox, side) }));
  const lineHeight = medianOf(
    inked.flatMap(({ heights }) => (heights.length > 0 ? [Math.max(...heights)] : [])),
  );
  return inked.map(({ bbox, ink, heights }) => {
    const isText = heights.some(
      (height) => height >= LEAST_INK * lineHeight && height <= MOST_INK * lineHeight,
    );
    const lineCount = heights.filter((height) => height >= LEAST_LINE * lineHeight).length;
    const isStained = Math.max(...heights) > HIGHEST_LINE * lineHeight;
    return { bbox, ...(isText && { ink }), lineCount, isStained };
  });
}

/** Cells of one line that stand beside each other, from the left. A stain would lead astray what is read beside it. */
export function rowsOfCells(cells: readonly Cell[]): Cell[][] {
  const rows: Cell[][] = [];
  for (const cell of cells.toSorted((one, other) => one.bbox.x0 - other.bbox.x0)) {
    const row = rows.find((one) => isNextTo(one.at(-1)?.bbox ?? cell.bbox, cell.bbox));
    if (row) row.push(cell);
    else rows.push([cell]);
  }
  return rows
    .map((row) => row.filter(({ lineCount }) => lineCount <= 1))
    .filter((row) => row.length > 1)
    .flatMap((row) => [
      row.filter(({ isStained }) => !isStained),
      ...row.filter(({ isStained }) => isStained).map((cell) => [cell]),
    ])
    .filter((row) => row.some(({ ink }) => ink))
    .toSorted(([one], [other]) => (one?.bbox.y0 ?? 0) - (other?.bbox.y0 ?? 0));
}

const isNextTo = (one: Bbox, next: Bbox): boolean =>
  [one.x1 - next.x0, one.y0 - next.y0, one.y1 - next.y1].every((distance) => Math.abs(distance) <= 2 * RIM);

/**
 * Its cells with so little between them, in heights of a line, as words have: Chinese signs that stand far apart are taken
 * for Latin ones. `placeOf` answers where in the page something of it stands.
 */
export function pictureOfRow(page: GreyPicture, row: readonly Cell[], distance: number) {
  const inked = row.flatMap(({ bbox, ink }) => (ink ? [{ bbox, ink }] : []));
  const gap = Math.round(distance * medianOf(inked.map(({ ink }) => ink.y1 - ink.y0)));
  const margin = Math.min(RIM, gap >> 1);
  const top = Math.min(...inked.map(({ bbox }) => bbox.y0));
  const height = Math.max(...inked.map(({ bbox }) => bbox.y1)) - top;
  let width = gap;
  const parts = inked.map(({ bbox, ink }) => {
    const start = width;
    width += ink.x1 - ink.x0 + gap;
    return { bbox, ink, start, paper: paperOf(page, bbox) };
  });
  const lightest = Math.max(0, ...parts.map(({ paper }) => paper));
  const data = new Uint8Array(width * height).fill(lightest);
  for (const { bbox, ink, start, paper } of parts) {
    // A shadow may lie on some of them. Light letters on a colour would be lost with it.
    const light = hasDarkInk(page, ink, paper) ? lightest - paper : 0;
    for (let y = bbox.y0 + RIM; y < bbox.y1 - RIM; y++) {
      const from = y * page.width;
      const shades = page.data.subarray(from + ink.x0 - margin, from + ink.x1 + margin);
      const lit = shades.map((shade) => Math.min(255, shade + light));
      data.set(lit, (y - top) * width + start - margin);
    }
  }
  const placeOf = ({ x0, x1, y0, y1 }: Bbox): Bbox => {
    const part = parts.findLast(({ start }) => start - gap / 2 <= (x0 + x1) / 2) ?? parts[0];
    const shift = part ? part.ink.x0 - part.start : 0;
    return { x0: x0 + shift, x1: x1 + shift, y0: y0 + top, y1: y1 + top };
  };
  return { picture: { data, width, height }, placeOf };
}

function hasDarkInk({ data, width }: GreyPicture, { x0, y0, x1, y1 }: Bbox, paper: number): boolean {
  for (let y = y0; y < y1; y++)
    for (let x = x0; x < x1; x++) if ((data[y * width + x] ?? 255) <= paper - INK_CONTRAST) return true;
  return false;
}

/** With the paper's shade in their cells. */
export function withoutRows(page: GreyPicture, rows: readonly (readonly Cell[])[]): GreyPicture {
  const data = Uint8Array.from(page.data);
  for (const { bbox } of rows.flat()) {
    const paper = paperOf(page, bbox);
    for (let y = bbox.y0; y < bbox.y1; y++)
      data.fill(paper, y * page.width + bbox.x0, y * page.width + bbox.x1);
  }
  return { ...page, data };
}

/** What was read of a row, as a line for each cell: a word may have been read across the line between two. */
export function linesOfCells(line: Line, row: readonly Cell[]): Line[] {
  const inked = row.flatMap(({ ink, isStained }) => (ink ? [{ ink, isStained }] : []));
  const distance = (ink: Bbox, { x0, x1 }: Bbox) =>
    Math.max(ink.x0 - (x0 + x1) / 2, (x0 + x1) / 2 - ink.x1, 0);
  const inkOf = ({ text, bbox }: Sign | Word): Bbox | undefined => {
    const [nearest] = inked
      .map(({ ink }) => ink)
      .sort((one, other) => distance(one, bbox) - distance(other, bbox));
    // A wide blank is taken for a mark.
    return nearest && (hasSign(text) || distance(nearest, bbox) <= RIM) ? nearest : undefined;
  };
  return inked.flatMap(({ ink, isStained }) => {
    const words = line.words.flatMap((word): Word[] => {
      // What could not be read has none.
      if (word.symbols.length === 0) return inkOf(word) === ink ? [word] : [];
      const symbols = word.symbols.filter((sign) => inkOf(sign) === ink);
      if (symbols.length === 0) return [];
      const { x0, x1, y0, y1 } = symbols.map(({ bbox }) => bbox).reduce(around);
      // It may be told beside its place, or as a mere point.
      const left = Math.min(Math.max(x0, ink.x0), ink.x1 - 1);
      const bbox = { x0: left, x1: Math.max(left + 1, Math.min(x1, ink.x1)), y0, y1 };
      const text = symbols.map((sign) => sign.text).join("");
      return [{ ...word, text: text.replace(/[\u200e\u200f]/g, ""), symbols, bbox }];
    });
    if (words.length === 0 || (isStained && !words.some(({ text }) => hasSign(text)))) return [];
    const { y0, y1 } = words.map(({ bbox }) => bbox).reduce(around);
    return [{ ...line, words, bbox: { x0: ink.x0, x1: ink.x1, y0, y1 } }];
  });
}

const hasSign = (text: string): boolean => /[\p{L}\p{N}]/u.test(text);

/** Among Chinese signs, figures that stand alone are taken for such. As English they are read right. */
export function withFiguresOfCells(lines: readonly Line[], english: readonly Line[]): Line[] {
  const surest = ({ words }: Line) => Math.min(...words.map(({ confidence }) => confidence));
  const figures = english.filter(({ words }) => words.some(({ text }) => /\p{N}/u.test(text)));
  const isSame = (one: Line, other: Line) => one.bbox.x0 === other.bbox.x0 && isWithin(one.bbox, other.bbox);
  const isChineseText = ({ words }: Line) =>
    words.some(({ text, confidence }) => isChinese(text) && confidence >= LEAST_CONFIDENCE);
  const read = lines.map((line) => {
    const figure = figures.find((other) => isSame(line, other));
    if (figure && isSameFigure(line, figure)) return withConfirmedFigures(line, surest(figure));
    return figure && !isChineseText(line) && surest(figure) > surest(line) ? figure : line;
  });
  return [...read, ...figures.filter((figure) => !lines.some((line) => isSame(line, figure)))];
}

const signsOf = ({ words }: Line): string => words.map(({ text }) => text).join("");

/** As English, a point is lost more often, and the unit behind a number passes for another sign. */
const isSameFigure = (line: Line, english: Line): boolean =>
  /^\d/.test(signsOf(line)) && signsOf(line).replace(/\D/g, "") === signsOf(english).replace(/\D/g, "");

/** Two readings that tell the same are surer than each. */
const withConfirmedFigures = (line: Line, confidence: number): Line => ({
  ...line,
  words: line.words.map((word) =>
    /\d/.test(word.text) && Math.min(confidence, word.confidence) >= LEAST_OF_BOTH
      ? { ...word, confidence: Math.max(word.confidence, LEAST_CONFIDENCE) }
      : word,
  ),
});

/** The lines of cells that stand beside each other. */
export function withRowsJoined(lines: readonly TextLine[], rows: readonly (readonly Cell[])[]): TextLine[] {
  const joined = new Map<readonly Cell[], TextLine>();
  const result: TextLine[] = [];
  for (const line of lines) {
    const row = rows.find((cells) => cells.some(({ bbox }) => isWithin(line.bbox, bbox)));
    const before = row && joined.get(row);
    const whole = before
      ? {
          words: wordsOfRow([...before.words, ...line.words], row),
          bbox: around(before.bbox, line.bbox),
        }
      : line;
    if (before) result[result.indexOf(before)] = whole;
    else result.push(line);
    if (row) joined.set(row, whole);
  }
  return result;
}

/** Cell by cell, from the side on which the row begins. */
function wordsOfRow(words: readonly ReadWord[], row: readonly Cell[]): ReadWord[] {
  const placed = words.toSorted((one, other) => one.bbox.x0 - other.bbox.x0);
  if (!isMostlyArabic(words.map(({ text }) => text).join(" "))) return placed;
  const cellOf = ({ bbox }: ReadWord) =>
    row.findLast((cell) => 2 * cell.bbox.x0 < bbox.x0 + bbox.x1) ?? row[0];
  return row.toReversed().flatMap((cell) => asRead(placed.filter((word) => cellOf(word) === cell)));
}

/** The cells in which none of the words stands, as lines of their own. */
export function unreadCells(cells: readonly Cell[], lines: readonly TextLine[]): TextLine[] {
  const words = lines.flatMap((line) => line.words);
  return cells.flatMap(({ bbox: cell, ink }) => {
    // What reaches over several rows was not read from this one.
    const isRead = ({ bbox }: ReadWord) =>
      isWithin(bbox, cell) || (ink && meet(bbox, ink) && bbox.y1 - bbox.y0 < cell.y1 - cell.y0);
    if (!ink || words.some(isRead)) return [];
    return { bbox: ink, words: [{ text: UNREAD_FIGURE, confidence: 0, bbox: ink }] };
  });
}

/** The texts of a table's cells, and where it stands. */
export interface RuledTable {
  readonly bbox: Bbox;
  readonly rows: string[][];
}

/** Without those whose rows are not parted by lines. */
export function tablesOfCells(cells: readonly Cell[], textIn: (cell: Bbox) => string): RuledTable[] {
  const tables: Cell[][] = [];
  for (const cell of cells) {
    const met = tables.filter((table) => table.some(({ bbox }) => touch(bbox, cell.bbox)));
    tables.push([...met.flat(), cell]);
    for (const table of met) tables.splice(tables.indexOf(table), 1);
  }
  return tables.flatMap((table) => {
    const [tops, lefts] = [startsOf(table, "y0"), startsOf(table, "x0")];
    if (tops.length < 2 || lefts.length < 2) return [];
    const rows = tops.map(() => lefts.map(() => ""));
    const parted = new Set<number>();
    const taken = new Set<string>();
    for (const { bbox, lineCount } of table) {
      const row = tops.findLastIndex((top) => top <= bbox.y0);
      const column = lefts.findLastIndex((left) => left <= bbox.x0);
      if (lineCount === 1) parted.add(row);
      taken.add(`${row} ${column}`);
      (rows[row] ?? [])[column] = textIn(bbox);
    }
    if (taken.size < table.length || parted.size < tops.length) return [];
    return { bbox: table.map(({ bbox }) => bbox).reduce(around), rows };
  });
}

/** Of its rows or columns. A line that is bent or lies askew has no one place. */
function startsOf(table: readonly Cell[], edge: "x0" | "y0"): number[] {
  const places = table.map(({ bbox }) => bbox[edge]).sort((one, other) => one - other);
  return places.filter((place, index) => place - (places[index - 1] ?? Number.NEGATIVE_INFINITY) > 2 * RIM);
}

const touch = (one: Bbox, other: Bbox): boolean =>
  one.x0 <= other.x1 + 2 * RIM &&
  other.x0 <= one.x1 + 2 * RIM &&
  one.y0 <= other.y1 + 2 * RIM &&
  other.y0 <= one.y1 + 2 * RIM;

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

/** A stamp may hide a part of a lying line, which ends nowhere but at standing ones, and goes on as far as there is ink. */
function withWholeCells(rule: Rule, standing: readonly Rule[], page: GreyPicture): Rule {
  const places = standing
    .map((other) => xAt(other, (rule.y0 + rule.y1) / 2))
    .sort((one, other) => one - other);
  const isInked = (from: number, to: number) => {
    let count = 0;
    for (let x = Math.round(from); x < to; x++) {
      const y = Math.round(yAt(rule, x));
      const shadeAt = (down: number) => page.data[(y + down) * page.width + x] ?? 0;
      const line = Math.min(...[-2, -1, 0, 1, 2].map(shadeAt));
      if (Math.max(shadeAt(-2 * RIM), shadeAt(2 * RIM)) - line >= INK_CONTRAST) count += 1;
    }
    return count > MOST_OF_LINE * (to - from);
  };
  /** `others` stand further and further away from it. */
  const endOf = (end: number, others: readonly number[]) => {
    let reached = end;
    for (const [index, place] of others.entries()) {
      if (index > 0 && !isInked(Math.min(reached, place), Math.max(reached, place))) break;
      reached = place;
    }
    return reached;
  };
  const [x0, x1] = [
    endOf(rule.x0, places.filter((place) => place <= rule.x0 + 2 * RIM).toReversed()),
    endOf(
      rule.x1,
      places.filter((place) => place >= rule.x1 - 2 * RIM),
    ),
  ];
  return { x0, y0: yAt(rule, x0), x1, y1: yAt(rule, x1) };
}

/** Each has a corner where two lines meet: what surrounds the place right below it is the cell. */
function cellsBetween([lying, standing]: readonly [readonly Rule[], readonly Rule[]]): Bbox[] {
  const cells = new Map<string, Bbox>();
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
      if (Object.values(cell).every(Number.isFinite)) cells.set(JSON.stringify(cell), cell);
    }
  return [...cells.values()];
}

const yAt = ({ x0, y0, x1, y1 }: Rule, x: number) => y0 + ((y1 - y0) * (x - x0)) / Math.max(1, x1 - x0);
const xAt = ({ x0, y0, x1, y1 }: Rule, y: number) => x0 + ((x1 - x0) * (y - y0)) / Math.max(1, y1 - y0);

export const medianOf = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[values.length >> 1] ?? 0;

export function paperOf({ data, width }: GreyPicture, { x0, y0, x1, y1 }: Bbox): number {
  const shades: number[] = [];
  for (let y = y0; y < y1; y += 3) for (let x = x0; x < x1; x += 3) shades.push(data[y * width + x] ?? 0);
  return medianOf(shades);
}

/** `heights` are those of its rows, with blanks between them. */
function inkIn(page: GreyPicture, cell: Bbox, side: number): { ink: Bbox; heights: number[] } {
  const { data, width } = page;
  const [x0, y0, x1, y1] = [cell.x0 + side, cell.y0 + RIM, cell.x1 - side, cell.y1 - RIM];
  const ink = { x0: x1, y0: y1, x1: x0, y1: y0 };
  const heights: number[] = [];
  const paper = paperOf(page, cell);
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
    if (y > start) heights.push(y - start);
    start = y + 1;
  }
  return { ink, heights };
}
