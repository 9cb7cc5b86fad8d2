/*
 * The layout analysis passes over a column of single figures or units, as on a delivery note without ruled lines, and nothing would
 * tell that something stands there. The ink does: where rows have pieces below each other, what was not read, or hardly, is read
 * once more with its row, as the cells of a ruled table are.
 */

import type { Bbox } from "tesseract.js";
import { isBeside } from "./line-beginnings.ts";
import { UNREAD_FIGURE } from "./reading.ts";
import { LEAST_WORD_CONFIDENCE } from "./recognised-lines.ts";
import { type Cell, INK_CONTRAST, isWithin, medianOf, paperOf, RIM } from "./ruled-tables.ts";
import type { GreyPicture } from "./ruling-lines.ts";
import { LEAST_CONFIDENCE, type ReadWord, type TextLine } from "./second-reading.ts";
import { around } from "./sign-places.ts";

// In usual heights of a line.
const CELL_GAP = 0.9;
const LEAST_INK = 0.4;
const HIGHEST_LINE = 1.6;
/** Columns of prose are wider. */
const WIDEST_CELL = 12;
const FURTHEST_ROW = 5;
/** How far a sign may reach above and below what was read beside it. */
const REACH = 0.2;
/** Of a cell's ink, from side to side. */
const LEAST_READ = 1 / 2;
const LEAST_CELLS = 2;
const LEAST_ROWS = 3;

/** Of tables without ruled lines, from above. */
export function spacedRows(lines: readonly TextLine[], page: GreyPicture): Cell[][] {
  const written = lines.filter(({ words }) => words.some(({ text }) => /[\p{L}\p{N}]/u.test(text)));
  const height = medianOf(written.map(({ bbox }) => bbox.y1 - bbox.y0));
  if (height === 0) return [];
  const lying = lines.filter(
    ({ bbox: { x0, x1, y0, y1 } }) => x1 > x0 && y1 - y0 < HIGHEST_LINE * height && y1 - y0 > height / 2,
  );
  const bands: Bbox[] = [];
  for (const { bbox } of lying.toSorted((one, other) => one.bbox.y0 - other.bbox.y0))
    if (!bands.some((band) => isBeside(band, bbox))) bands.push(bbox);
  const x0 = Math.max(0, Math.min(...lying.map(({ bbox }) => bbox.x0)));
  const x1 = Math.min(page.width, Math.max(...lying.map(({ bbox }) => bbox.x1)));
  const rows = bands.map((band) => piecesIn({ ...band, x0, x1 }, height, page));
  const isTabular = (row: readonly Cell[], other: readonly Cell[] | undefined) => {
    const [one, next] = [row[0]?.bbox, other?.[0]?.bbox];
    if (!one || !next || Math.abs(one.y0 - next.y0) > FURTHEST_ROW * height) return false;
    const below = row.filter(
      ({ ink }) => other?.filter((cell) => ink && cell.ink && overlap(ink, cell.ink)).length === 1,
    );
    return below.length >= LEAST_CELLS && below.length > row.length / 2;
  };
  const tabular = rows.filter((row, index) => {
    const narrow = row.filter(({ ink }) => ink && ink.x1 - ink.x0 < WIDEST_CELL * height);
    return (
      narrow.length > row.length / 2 && (isTabular(row, rows[index - 1]) || isTabular(row, rows[index + 1]))
    );
  });
  return tabular.length < LEAST_ROWS ? [] : tabular;
}

const overlap = (one: Bbox, other: Bbox): boolean => one.x0 < other.x1 && other.x0 < one.x1;

/** Each cell reaches to the middle of the blank beside it. */
function piecesIn(band: Bbox, height: number, page: GreyPicture): Cell[] {
  const y0 = Math.max(0, band.y0 - Math.round(REACH * height));
  const y1 = Math.min(page.height, band.y1 + Math.round(REACH * height));
  const inks: Bbox[] = [];
  const step = Math.max(1, Math.round(height));
  for (let from = band.x0; from < band.x1; from += step) {
    // A shadow may lie on a part of the row.
    const near = { y0, y1, x0: Math.max(0, from - 2 * step), x1: Math.min(page.width, from + 3 * step) };
    const limit = paperOf(page, near) - INK_CONTRAST;
    for (let x = from; x < Math.min(band.x1, from + step); x++) {
      let rows: [top: number, foot: number] | undefined;
      for (let y = y0; y < y1; y++)
        if ((page.data[y * page.width + x] ?? 255) < limit) rows = [rows?.[0] ?? y, y + 1];
      if (!rows) continue;
      const column = { x0: x, x1: x + 1, y0: rows[0], y1: rows[1] };
      const last = inks.at(-1);
      if (last && x - last.x1 < CELL_GAP * height) inks[inks.length - 1] = around(last, column);
      else inks.push(column);
    }
  }
  const pieces = inks.filter((ink) => ink.y1 - ink.y0 >= LEAST_INK * height);
  return pieces.map((ink, index) => {
    const [before, next] = [pieces[index - 1], pieces[index + 1]];
    const left = before ? (before.x1 + ink.x0) >> 1 : ink.x0 - RIM;
    const right = next ? (ink.x1 + next.x0) >> 1 : ink.x1 + RIM;
    const bbox = {
      x0: Math.max(0, left),
      x1: Math.min(page.width, right),
      y0: Math.max(0, y0 - RIM),
      y1: Math.min(page.height, y1 + RIM),
    };
    return { bbox, ink, lineCount: 1, isStained: false };
  });
}

const isOpen = ({ text, confidence }: ReadWord): boolean =>
  text === UNREAD_FIGURE ||
  confidence < (/\p{N}/u.test(text) ? LEAST_CONFIDENCE : LEAST_WORD_CONFIDENCE) ||
  !/[\p{L}\p{N}]/u.test(text);

const wordsIn = (cell: Cell, lines: readonly TextLine[]): ReadWord[] =>
  lines.flatMap(({ words }) => words.filter(({ bbox }) => isWithin(bbox, cell.bbox)));

/** Of a name, perhaps only the number before it. */
function isHalfRead({ ink }: Cell, words: readonly ReadWord[]): boolean {
  if (!ink || words.length === 0) return false;
  const { x0, x1 } = words.map(({ bbox }) => bbox).reduce(around);
  return Math.min(x1, ink.x1) - Math.max(x0, ink.x0) < LEAST_READ * (ink.x1 - ink.x0);
}

/** Those in which nothing was read, or nothing with certainty, or only a part. */
export const openCells = (row: readonly Cell[], lines: readonly TextLine[]): Cell[] =>
  row.filter((cell) => {
    const words = wordsIn(cell, lines);
    return words.every(isOpen) || isHalfRead(cell, words);
  });

/** What was read in the cells `again`, where it is surer than before, or more. */
export function withCellsReadAgain(
  lines: readonly TextLine[],
  cells: readonly Cell[],
  again: readonly TextLine[],
): TextLine[] {
  const surest = (words: readonly ReadWord[]) => Math.min(...words.map(({ confidence }) => confidence));
  const better = cells.flatMap((cell) => {
    const line = again.find(({ bbox }) => isWithin(bbox, cell.bbox));
    const before = wordsIn(cell, lines);
    const isHalf = isHalfRead(cell, before);
    const isBetter =
      line &&
      !line.words.every(isOpen) &&
      (before.length === 0 || (isHalf ? !isHalfRead(cell, line.words) : surest(line.words) > surest(before)));
    if (isBetter) return [{ line, before }];
    const { ink } = cell;
    const mark = ink && { words: [{ text: UNREAD_FIGURE, confidence: 0, bbox: ink }], bbox: ink };
    return isHalf && mark ? [{ line: mark, before: [] }] : [];
  });
  const replaced = new Set(better.flatMap(({ before }) => before));
  const kept = lines.map((line) => ({ ...line, words: line.words.filter((word) => !replaced.has(word)) }));
  return [...kept.filter(({ words }) => words.length > 0), ...better.map(({ line }) => line)];
}
