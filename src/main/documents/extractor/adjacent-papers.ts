/*
 * Receipts are often photographed beside each other. Each has lines of its own: taken for one table, the date of one would
 * stand beside the amount of another.
 */

import type { TextLine } from "./second-reading.ts";

interface Cell {
  readonly left: number;
  readonly right: number;
  /** Base lines are hidden by letters such as "g", and small letters alone are rare. */
  readonly top: number;
  readonly height: number;
  /** By how much its line falls in a pixel, as the edge of its column tells. */
  readonly tilt: number;
}

type Column = readonly Cell[];

/** In line heights. */
const CELL_GAP = 1.2;
const SAME_LINE = 0.2;
/** The rest are headings, wrapped cells and misread specks. */
const MIN_SHARED = 0.6;
/** Of a column in a paper. The other cells stand alone in their lines. */
const MIN_IN_ROWS = 0.5;
/** In a column. Fewer may be a heading that is centred between two. */
const MIN_CELLS = 4;
/** In line heights. Nearer ones tell no tilt. */
const FAR_BELOW = 4;
/** Of a paper that others have not straightened. */
const MAX_TILT = 0.07;

/** Each paper by itself. The places of the lines are taken `scale` times. */
export async function adjacentPapers(
  picture: Buffer,
  lines: readonly TextLine[],
  scale: number,
): Promise<Buffer[]> {
  const edges = paperEdges(lines).map((edge) => Math.round(scale * edge));
  if (edges.length === 0) return [picture];
  const { default: sharp } = await import("sharp");
  const { width = 0, height = 0 } = await sharp(picture).metadata();
  return await Promise.all(
    [...edges, width].map((right, index) => {
      const left = edges[index - 1] ?? 0;
      return sharp(picture)
        .extract({ left, top: 0, width: right - left, height })
        .png()
        .toBuffer();
    }),
  );
}

/** Between each paper and the next. */
export function paperEdges(lines: readonly TextLine[]): number[] {
  const columns = columnsOf(lines.flatMap(cellsOf));
  return columns.flatMap((column, index) => {
    const last = columns[index - 1];
    if (!last || shareLines(last, column)) return [];
    const before = nearestRows(columns.slice(0, index).reverse());
    const behind = nearestRows(columns.slice(index));
    if (!before || !behind || shareLines(before, behind)) return [];
    return (Math.max(...last.map(({ right }) => right)) + (column[0]?.left ?? 0)) / 2;
  });
}

function cellsOf({ words }: TextLine): Cell[] {
  const cells: Cell[] = [];
  for (const { text, bbox } of words.toSorted((one, other) => one.bbox.x0 - other.bbox.x0)) {
    if (!/[\p{L}\p{N}]/u.test(text)) continue;
    const word = { left: bbox.x0, right: bbox.x1, top: bbox.y0, height: bbox.y1 - bbox.y0, tilt: 0 };
    const last = cells.at(-1);
    if (!last || word.left - last.right > CELL_GAP * Math.max(last.height, word.height)) cells.push(word);
    else
      cells[cells.length - 1] = {
        ...last,
        right: word.right,
        top: Math.min(last.top, word.top),
        height: Math.max(last.height, word.height),
      };
  }
  return cells;
}

/** From the left. Nothing reaches from one to the next. */
function columnsOf(cells: readonly Cell[]): Column[] {
  const columns: Cell[][] = [];
  let end = Number.NEGATIVE_INFINITY;
  for (const cell of cells.toSorted((one, other) => one.left - other.left)) {
    if (cell.left - end > cell.height) columns.push([]);
    columns.at(-1)?.push(cell);
    end = Math.max(end, cell.right);
  }
  return columns
    .filter((column) => column.length >= MIN_CELLS)
    .map((column) => {
      const tilt = tiltOf(column);
      return column.map((cell) => ({ ...cell, tilt }));
    });
}

const median = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0;

/** Words stand below each other by their left edges, and amounts by their right ones. */
function tiltOf(column: Column): number {
  const [most = []] = (["left", "right"] as const)
    .map((side) =>
      column.flatMap((cell) =>
        column.flatMap((below) => {
          const distance = below.top - cell.top;
          const tilt = (cell[side] - below[side]) / distance;
          return distance > FAR_BELOW * cell.height && Math.abs(tilt) <= MAX_TILT ? tilt : [];
        }),
      ),
    )
    .sort((one, other) => other.length - one.length);
  return median(most);
}

/**
 * The first column with as many of the next ones as make rows with it. Null where none do: a column of figures is no
 * paper, nor are wrapped cells.
 */
function nearestRows(columns: readonly Column[]): Column | null {
  const [first = []] = columns;
  for (const count of columns.keys()) {
    const nearest = columns.slice(0, count + 1).flat();
    if (countBeside(first, nearest) >= MIN_IN_ROWS * first.length) return nearest;
  }
  return null;
}

function shareLines(some: Column, others: Column): boolean {
  const [fewer, more] = some.length < others.length ? [some, others] : [others, some];
  return countBeside(fewer, more) >= MIN_SHARED * fewer.length;
}

/**
 * How many of the cells stand in a line with one of the others. The whole picture has been straightened, and the edge of
 * a column may belong to several papers, so they may also lie straight.
 */
function countBeside(cells: Column, others: Column): number {
  const count = (some: Column, more: Column) =>
    some.filter((cell) => more.some((other) => isBeside(cell, other))).length;
  const straight = (column: Column) => column.map((cell) => ({ ...cell, tilt: 0 }));
  return Math.max(count(cells, others), count(straight(cells), straight(others)));
}

function isBeside(cell: Cell, other: Cell): boolean {
  const [first, second] = cell.left < other.left ? [cell, other] : [other, cell];
  if (second.left - first.right <= CELL_GAP * cell.height) return false;
  const middle = (first.right + second.left) / 2;
  const topThere = ({ left, right, top, tilt }: Cell) => top + tilt * (middle - (left + right) / 2);
  return Math.abs(topThere(first) - topThere(second)) <= SAME_LINE * cell.height;
}
