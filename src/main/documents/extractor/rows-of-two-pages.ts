/* A table with further columns on another page. Only heights tell which row a text belongs to. */

import type { Grid, GridCell } from "./drawn-grids.ts";
import { ruledTablesAmong } from "./grid-tables.ts";
import { linesOf, type Table, tablesInColumn } from "./pdf-tables.ts";
import { cellsOf, type PlacedText, SAME_LINE, type Span } from "./placed-text.ts";
import { SHARES } from "./wrapped-cells.ts";

/** Fewer may stand as high as a row by chance. */
const LEAST_ROWS = 3;
/** In points, between texts or drawn lines of the same row on two pages. */
const SAME_HEIGHT = 1;
/** In font sizes above the base line, where all letters are. */
const MIDDLE = 0.3;

export const isSameHeight = (one = Number.NaN, other = Number.NaN): boolean =>
  Math.abs(one - other) <= SAME_HEIGHT;

interface Sides {
  readonly table: Table;
  /** Of the texts from the other page. */
  readonly start: number;
  /** By which those were moved, so that they stand on the side on which the table goes on. */
  readonly shift: number;
}

interface WholeTable {
  readonly head: readonly string[];
  readonly rows: string[][];
  /** Those from the other page, as they stand there. */
  readonly columns: readonly Span[];
  /** Of the other page, those in it. */
  readonly texts: ReadonlySet<PlacedText>;
}

/**
 * `own` are the texts of the table's page, and `known` the columns of the other page where an earlier one had their heads.
 * Undefined where heights don't tell the rows, and "apart" where the other page has a table of its own.
 */
export function tableOfBoth(
  table: Table,
  own: readonly PlacedText[],
  further: readonly PlacedText[],
  known: readonly Span[] | undefined,
): WholeTable | "apart" | undefined {
  const shift = table.isArabic ? -edgeOf(further, known ?? []) : edgeOf(own, table.columns);
  const sides = { table, start: own.length, shift };
  const hasHead = String(table.rows[0]?.cells) === String(table.head);
  const columns = [...table.columns, ...(known ?? []).map((span) => moved(span, sides.shift))];
  const before =
    !hasHead && known
      ? { ...table, head: [], columns: columns.sort((one, other) => one.left - other.left) }
      : undefined;
  const grid = gridOf(own);
  const next = gridOf(further);
  if (grid && next && !isSameHeight(grid.edges.at(-1), next.edges.at(-1))) return "apart";
  const ruled = grid && !next ? betweenLinesOf(grid, further) : further;
  const texts = [...own, ...ruled.map((text) => moved(text, sides.shift))].map((text, position) => ({
    ...text,
    pieces: [position],
  }));
  const whole = wholeTable(texts, sides, before);
  if (!whole) return undefined;
  const isOwn = (_: unknown, column: number) => !isFromNext(whole.columns[column], sides);
  // A title may stand above it.
  const isRow = ({ cells }: Table["rows"][number]) => cells.filter(isOwn).filter(Boolean).length > 1;
  const rows = before ? whole.rows : whole.rows.slice(whole.rows.findIndex(isRow));
  const cells = rows.map((row) => row.cells);
  if (hasNamesOfItsOwn({ ...whole, rows }, sides) || (!before && isShorterList({ ...whole, rows }, sides)))
    return "apart";
  if (!before && !cells[0]?.some((cell, column) => cell && !isOwn(cell, column))) return undefined;
  const taken = new Set(rows.flatMap(({ pieces }) => pieces));
  return {
    head: (hasHead && cells[0]) || [],
    rows: cells,
    columns: whole.columns.filter((span) => isFromNext(span, sides)).map((span) => moved(span, -sides.shift)),
    texts: new Set(further.filter((_, position) => taken.has(own.length + position))),
  };
}

const moved = <Place extends Span>(place: Place, shift: number): Place => ({
  ...place,
  left: place.left + shift,
  right: place.right + shift,
});

/** By its end: a text that is cut off by the edge of the page before begins beyond it. */
const isFromNext = ({ right }: Span = { left: 0, right: 0 }, { table, shift }: Sides): boolean =>
  table.isArabic ? right <= 0 : right > shift;

const gridOf = (texts: readonly PlacedText[]): Grid | undefined =>
  texts.findLast(({ cell }) => cell)?.cell?.grid;

const edgeOf = (texts: readonly PlacedText[], columns: readonly Span[]): number =>
  Math.max(
    ...[...texts, ...columns].map(({ right }) => right),
    ...texts.map(({ cell }) => cell?.grid.columns.at(-1)?.right ?? 0),
  );

/** A single column has no lines between its cells, or none that make a table. */
function betweenLinesOf({ edges }: Grid, texts: readonly PlacedText[]): readonly PlacedText[] {
  if (linesOf(texts).some((line) => cellsOf(line).length > 1)) return texts;
  const [left, right] = [
    Math.min(...texts.map((text) => text.left)),
    Math.max(...texts.map((text) => text.right)),
  ];
  const grid = { columns: [{ left, right }], edges };
  const cells = edges.slice(1).map((_, row) => ({ grid, row, column: 0, lastColumn: 0 }));
  return texts.map((text) => {
    const cell = cells[edges.findLastIndex((edge) => edge <= text.y - MIDDLE * text.fontSize)];
    return cell ? { ...text, cell } : text;
  });
}

function wholeTable(
  texts: readonly PlacedText[],
  sides: Sides,
  before: Table | undefined,
): Table | undefined {
  const holdsTable = (whole: Table) => isWithin(sides.table, whole, sides);
  const [grid, next] = [gridOf(texts.slice(0, sides.start)), gridOf(texts.slice(sides.start))];
  const inOne = grid && next && inOneGrid(texts, grid, next, sides);
  const ruled = inOne && ruledTablesAmong(inOne, before).find(holdsTable);
  if (ruled) return ruled;
  const plain = texts.map(({ cell: _, ...text }) => text);
  const whole = tablesInColumn(plain, before).find(holdsTable);
  return whole && standsInRows(whole, texts, sides.start, before ? 1 : LEAST_ROWS) ? whole : undefined;
}

/** Drawn lines are sure to part its rows. Else those of both pages tell more than those of one. */
function isWithin({ rows, columns, isRuled }: Table, whole: Table, sides: Sides): boolean {
  const own = [...whole.columns.keys()].filter((column) => !isFromNext(whole.columns[column], sides));
  if (own.length !== columns.length || own.length === whole.columns.length) return false;
  const texts = whole.rows
    .map(({ cells }) => own.map((column) => cells[column] ?? ""))
    .filter((row) => row.some(Boolean));
  const known = rows.map(({ cells }) => cells);
  // A high row may have parted the table.
  return isRuled
    ? JSON.stringify(texts.slice(-rows.length)) === JSON.stringify(known)
    : columns.every((_, column) => columnText(texts, column).endsWith(columnText(known, column)));
}

/** As a table on a page of its own, or one whose first column is printed on each page. */
function hasNamesOfItsOwn({ rows, columns }: Table, sides: Sides): boolean {
  const isNext = (span: Span) => isFromNext(span, sides);
  const [names, others] = sides.table.isArabic
    ? [columns.length - 1, columns.findLastIndex(isNext)]
    : [0, columns.findIndex(isNext)];
  const cells = rows.map((row) => row.cells);
  return columnText(cells, names) === columnText(cells, others);
}

/** Its first column has no gap, and all of its rows end before those of the table. Read by itself, it loses none. */
function isShorterList({ rows, columns }: Table, sides: Sides): boolean {
  const isNext = (span: Span) => isFromNext(span, sides);
  const names = sides.table.isArabic ? columns.findLastIndex(isNext) : columns.findIndex(isNext);
  const isFilled = ({ cells }: Table["rows"][number]) =>
    cells.some((cell, column) => cell && isFromNext(columns[column], sides));
  const count = rows.findLastIndex(isFilled) + 1;
  const isList = rows.slice(0, count).every(({ cells }) => cells[names]);
  return isList && count > rows.length / 2 && count < rows.length - 1;
}

const columnText = (rows: readonly (readonly string[])[], column: number): string =>
  rows
    .map((cells) => cells[column] ?? "")
    .join("")
    .replace(/\s/g, "");

/** What stands between the same drawn lines on both pages is of one row. */
function inOneGrid(texts: readonly PlacedText[], grid: Grid, next: Grid, sides: Sides): PlacedText[] {
  const further = next.columns.map((span) => moved(span, sides.shift));
  const { isArabic } = sides.table;
  const whole = {
    ...grid,
    columns: isArabic ? [...further, ...grid.columns] : [...grid.columns, ...further],
  };
  const offsets = new Map([
    [grid, isArabic ? further.length : 0],
    [next, isArabic ? 0 : grid.columns.length],
  ]);
  const cells = new Map<GridCell, GridCell>();
  for (const { cell } of texts) {
    const offset = cell && offsets.get(cell.grid);
    if (!cell || offset === undefined) continue;
    const row = grid.edges.findIndex((edge) => isSameHeight(edge, cell.grid.edges[cell.row]));
    const [column, lastColumn] = [cell.column + offset, cell.lastColumn + offset];
    if (row >= 0) cells.set(cell, { grid: whole, row, column, lastColumn });
  }
  return texts.map(({ cell, ...text }) => {
    const placed = cell && cells.get(cell);
    return placed ? { ...text, cell: placed } : text;
  });
}

/** Each text from `start` on is as high as its row: at the top, the middle or the bottom of all. */
function standsInRows(
  { rows }: Table,
  texts: readonly PlacedText[],
  start: number,
  leastRows: number,
): boolean {
  const heights = (pieces: readonly number[]) => pieces.map((piece) => texts[piece]?.y ?? 0);
  const filled = rows
    .map(({ pieces }) => ({
      row: heights(pieces.filter((piece) => piece < start)),
      text: heights(pieces.filter((piece) => piece >= start)),
    }))
    .filter(({ row, text }) => row.length > 0 && text.length > 0);
  const slack = (SAME_LINE / 2) * (texts[start]?.fontSize ?? 0);
  const isBeside = (share: number) =>
    filled.every(({ row, text }) => Math.abs(heightAt(share, row) - heightAt(share, text)) <= slack);
  return filled.length >= leastRows && SHARES.some(isBeside);
}

const heightAt = (share: number, places: readonly number[]): number =>
  (1 - share) * Math.min(...places) + share * Math.max(...places);
