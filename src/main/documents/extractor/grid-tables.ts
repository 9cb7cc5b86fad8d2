/*
 * Turns texts that already carry a cell of a drawn grid into tables, at most one for each grid.
 * The texts are grouped by grid, then by cell, then by row, and columns in which no text begins
 * are dropped. Where the columns that remain all match some of the table before, its columns and
 * head are taken over, as for a table that goes on. Last, the nearest lines of texts without a
 * cell may be added as headings above or as a sum below.
 */
import { isMostlyArabic } from "./arabic.ts";
import type { Grid } from "./drawn-grids.ts";
import { hasShortLines, linesOf, looksLikeTable, type Table } from "./pdf-tables.ts";
import { cellsOf, inDrawnOrder, overlap, type PlacedText, type Span } from "./placed-text.ts";
import { FIGURE, withLine } from "./wrapped-cells.ts";

/** In points, of a column on two pages. */
const SAME_PLACE = 2;
/** In distances between its rows. */
const ROOM_OF_ROWS = 1.5;

/** The tables whose cells are parted by drawn lines. */
export function ruledTablesAmong(texts: readonly PlacedText[], before: Table | undefined): Table[] {
  const visible = texts.filter(({ text }) => text.trim());
  const grids = groupsOf(visible, ({ cell }) => cell?.grid);
  const others = linesOf(visible.filter(({ cell }) => !cell)).map(cellsOf);
  return grids.flatMap(([grid, own]) => {
    const table = grid && tableOf(grid, own, before);
    return table ? withOpenRows(table, own, others) : [];
  });
}

/**
 * Keys that are objects are compared by identity, so texts share a group only if they hold the
 * very same grid or cell. Groups keep the order in which their keys first appear.
 */
function groupsOf<Item, Key>(items: readonly Item[], keyOf: (item: Item) => Key): [Key, Item[]][] {
  const groups = new Map<Key, Item[]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return [...groups];
}

function tableOf(grid: Grid, texts: readonly PlacedText[], before: Table | undefined): Table | undefined {
  const isArabic = isMostlyArabic(texts.map(({ text }) => text).join(""));
  // A merged cell over columns 1 and 2 counts as column 1, or as column 2 where the texts are
  // mostly Arabic.
  const columnOf = ({ cell }: PlacedText) => (isArabic ? cell?.lastColumn : cell?.column) ?? 0;
  const cells = groupsOf(texts, ({ cell }) => cell).map(([, own]) => wholeCell(own));
  const rows = withoutTitles(
    groupsOf(cells, ({ cell }) => cell?.row ?? 0)
      .sort(([one], [other]) => one - other)
      .map(([, row]) => row.sort((one, other) => columnOf(one) - columnOf(other))),
    grid,
  );
  const filled = grid.columns.filter((_, column) => rows.flat().some((cell) => columnOf(cell) === column));
  const isRest = filled.every((column) => before?.columns.some((other) => isSamePlace(column, other)));
  // The earlier columns are kept even where these rows have no text in them, so that both parts
  // have equally many cells in a row.
  const columns = isRest && before ? before.columns : filled;
  const written = rows.map((row) => ({
    cells: columns.map(
      (column) => row.find((cell) => isSamePlace(grid.columns[columnOf(cell)], column))?.text ?? "",
    ),
    pieces: row.flatMap(({ pieces = [] }) => pieces),
  }));
  if (!looksLikeTable(written.map((row) => row.cells)) || !hasShortLines(rows)) return undefined;
  // The very array of the first row, not a copy: `withOpenRows` compares the two by identity, and
  // so adds no headings to a table that took its head from the one before.
  const head = (isRest ? before?.head : written[0]?.cells) ?? [];
  return { rows: written, columns, head, isArabic, isRuled: true };
}

/** Some tables have no lines around their headings, or around the sum below them. */
function withOpenRows(table: Table, texts: readonly PlacedText[], others: readonly PlacedText[][]): Table {
  const { rows, columns, head } = table;
  const [top, bottom] = [Math.min(...texts.map(({ y }) => y)), Math.max(...texts.map(({ lastY }) => lastY))];
  // Two rows at 53 and 73 give a room of 30, so a line counts as near from 23 to 103.
  const room = (ROOM_OF_ROWS * (bottom - top)) / (rows.length - 1);
  const above = others.findLast((line) => line.every(({ lastY }) => lastY < top));
  const below = others.find((line) => line.every(({ y }) => y > bottom));
  const rowOf = (line: readonly PlacedText[] = []): Table["rows"][number] | undefined => {
    const isNear = line.every(({ y, lastY }) => y <= bottom + room && lastY >= top - room);
    const places = line.map((cell) => columns.filter((column) => overlap(column, cell)));
    // Each text must touch exactly one column, and no two texts the same one, or the line is no
    // row of this table.
    if (!isNear || places.some(({ length }) => length !== 1) || new Set(places.flat()).size < line.length)
      return undefined;
    return {
      cells: columns.map((column) => line.find((cell) => overlap(column, cell))?.text ?? ""),
      pieces: line.flatMap(({ pieces = [] }) => pieces),
    };
  };
  const [heads, sum] = [rowOf(above), rowOf(below)];
  // The names of the rows often have no head.
  const isHead =
    heads && heads.cells.filter(Boolean).length >= Math.max(2, columns.length - 1) && head === rows[0]?.cells;
  const isSum = sum?.cells.some(
    (cell, column) => FIGURE.test(cell) && FIGURE.test(rows.at(-1)?.cells[column] ?? ""),
  );
  return {
    ...table,
    rows: [...(isHead ? [heads] : []), ...rows, ...(sum && isSum ? [sum] : [])],
    head: isHead ? heads.cells : head,
  };
}

export const wholeCell = (texts: readonly PlacedText[]): PlacedText =>
  linesOf(texts).map(inDrawnOrder).reduce(withLine);

/** A text that reaches over all columns stands above or below the table. */
function withoutTitles(rows: readonly PlacedText[][], { columns }: Grid): PlacedText[][] {
  const isRow = (row: readonly PlacedText[]) =>
    row.some(({ cell }) => cell && cell.lastColumn - cell.column < columns.length - 1);
  // Such texts between two rows stay. If no row is found, the bounds are -1 and 0, and the result
  // is empty.
  return rows.slice(rows.findIndex(isRow), rows.findLastIndex(isRow) + 1);
}

const isSamePlace = (one: Span | undefined, other: Span): boolean =>
  one !== undefined &&
  Math.abs(one.left - other.left) <= SAME_PLACE &&
  Math.abs(one.right - other.right) <= SAME_PLACE;
