import { ruledTablesAmong } from "./grid-tables.ts";
import { joinParts, markdownTable, markdownTableWithoutHead, ourWords } from "./markdown.ts";
import type { Piece } from "./pdf-annotations.ts";
import { findPlacedTables, type Table, type TableOnPage } from "./pdf-tables.ts";
import { overlap, type PlacedText, SAME_LINE, type Span, WORD_GAP } from "./placed-text.ts";
import { fromTheTop } from "./reading-order.ts";

const TABLES_NOTE = "[Lines of this page once more, as a table:]";
const MERGED_NOTE =
  "[Lines of this page once more, as a table. A text that stands beside several rows, such as the name of a group, is only in the middle one of them, or between two. Where it matters to which rows it belongs, look at the page itself: render_document.cjs of the PDF skills draws it.]";
/** Of a table's rows, at least one in so many has no name of its own. */
const GROUP_SHARE = 3;
const UPRIGHT = [1, 0] as const;
/** The cosine of the angle between two lines. Those of a scan lean a little, each in its own way. */
const SAME_DIRECTION = 0.9;
/** Stands above or below the letter before it. */
const ACCENT = /^\p{M}/u;

interface WrittenTable extends Pick<Table, "head" | "isArabic"> {
  readonly rows: string[][];
}

export const textOfPieces = (pieces: readonly Piece[]): string => pageText(pieces, undefined).text;

/**
 * Each text stands once: a table takes the place of its lines. Where the page draws others among them, or column by
 * column, the lines stay, and the table follows under a note. `before` ended the page before, and may go on.
 */
export function pageText(
  all: readonly Piece[],
  before: Table | undefined,
): { readonly text: string; readonly lastTable: TableOnPage | undefined } {
  const drawn = fromTheTop(all);
  const parts: (string | WrittenTable)[] = [];
  const apart: WrittenTable[] = [];
  let areRowsSure = true;
  let written = 0;
  const texts = drawn.map(({ placed }, position) => ({ ...placed, pieces: [position] }));
  const ruled = ruledTablesAmong(texts, before);
  const inLines = new Set(ruled.flatMap(({ rows }) => rows.flatMap(({ pieces }) => pieces)));
  const others = texts.filter((_, position) => !inLines.has(position));
  const found = [...ruled, ...findPlacedTables(others, before)].sort(
    (one, other) => firstOf(one) - firstOf(other),
  );
  const { pieces, tables } = withCellsInRows(drawn, found);
  for (const each of tables) {
    const { rows, head, isArabic } = each;
    const table = { head, isArabic, rows: rows.map(({ cells }) => cells) };
    const own = rows.flatMap((row) => row.pieces.toSorted((one, other) => one - other));
    const [first = 0] = own;
    if (first < written || !followEachOther(own, pieces)) {
      const isKnown = isSure(each);
      if (!isKnown && !isDrawnByRow(each, pieces)) continue;
      areRowsSure &&= isKnown && !hasGroups(each);
      apart.push(table);
      continue;
    }
    const lines = linesOf(pieces, written, first);
    const above = parts.at(-1);
    if (lines) parts.push(lines, table);
    else if (typeof above === "object" && above.head === head) above.rows.push(...table.rows);
    else parts.push(table);
    written = (own.at(-1) ?? first) + 1;
  }
  const text = joinParts([
    ...parts.map((part) => (typeof part === "string" ? part : markdownOf(part))),
    linesOf(pieces, written, pieces.length),
    apart.length > 0 ? ourWords(areRowsSure ? TABLES_NOTE : MERGED_NOTE) : "",
    ...apart.map(markdownOf),
  ]);
  const last = tables.at(-1);
  const places = (last?.rows ?? []).flatMap((row) => row.pieces.map((piece) => pieces[piece]?.placed.y ?? 0));
  return { text, lastTable: last && { ...last, top: Math.min(...places), bottom: Math.max(...places) } };
}

const firstOf = ({ rows }: Table): number => Math.min(...rows.flatMap(({ pieces }) => pieces));

/**
 * A spreadsheet program draws the plain cells of all rows first, and then those whose texts run to both sides, as an Arabic one
 * with a number does. A title may be among these too.
 */
function withCellsInRows(pieces: readonly Piece[], tables: readonly Table[]) {
  const places = pieces.map((_, position) => position);
  for (const { rows } of tables.filter((table) => table.isRuled || isFilledLater(table, pieces))) {
    const own = rows.flatMap((row) => row.pieces.toSorted((one, other) => one - other));
    const [start, end] = [Math.min(...own), Math.max(...own)];
    const top = Math.min(...(rows[0]?.pieces ?? []).map((piece) => pieces[piece]?.placed.y ?? 0));
    for (const [order, piece] of own.entries()) places[piece] = start + order / own.length;
    for (const [position, { placed }] of pieces.entries()) {
      if (position < start || position > end || places[position] !== position) continue;
      // What is left of the lines would stand below the table.
      if (!placed.text.trim()) places[position] = start;
      else if (placed.lastY < top) places[position] = start - 1 + position / pieces.length;
    }
  }
  const order = [...places.keys()].sort((one, other) => (places[one] ?? 0) - (places[other] ?? 0));
  const placeOf = new Map(order.map((position, place) => [position, place]));
  const moved = ({ cells, pieces }: Table["rows"][number]) => ({
    cells,
    pieces: pieces.map((piece) => placeOf.get(piece) ?? piece),
  });
  return {
    pieces: order.flatMap((position) => pieces[position] ?? []),
    tables: tables.map((table) => ({ ...table, rows: table.rows.map(moved) })),
  };
}

/** In one go from the first row to the last, after some cells of each row and of each column. */
function isFilledLater({ rows, columns }: Table, all: readonly Piece[]): boolean {
  const drawn = rows
    .flatMap(({ pieces }, row) => pieces.map((piece) => ({ piece, row })))
    .sort((one, other) => one.piece - other.piece);
  const isBack = ({ row }: { readonly row: number }, index: number) => row < (drawn[index - 1]?.row ?? 0);
  const end = drawn.findIndex(isBack);
  if (end < 0 || drawn.findLastIndex(isBack) > end) return false;
  const first = drawn.slice(0, end);
  const counts = rows.map((_, row) => first.filter((one) => one.row === row).length);
  const hasFirst = (column: Span) =>
    first.some(({ piece }) => overlap(all[piece]?.placed ?? { left: 1, right: 0 }, column));
  // Column by column, each row has one.
  return counts.every(Boolean) && counts.slice(1).some((count) => count > 1) && columns.every(hasFirst);
}

export const markdownOf = ({ head, isArabic, rows }: WrittenTable): string =>
  (String(rows[0]) === String(head) ? markdownTable : markdownTableWithoutHead)(
    isArabic ? rows.map((row) => row.toReversed()) : rows,
  );

/** Where only neighbouring rows are drawn into each other, the places of tight columns mislead, and the lines do not. */
function isSure({ rows, isArabic }: Table): boolean {
  const read = rows.flatMap(({ pieces }) => (isArabic ? pieces.toReversed() : pieces));
  const isInOrder = read.every((position, index) => position > (read[index - 1] ?? -1));
  // A head may be drawn as a row before the columns.
  return isInOrder || isDrawnByColumn(rows) || (rows.length > 2 && isDrawnByColumn(rows.slice(1)));
}

/**
 * A cell beside several rows is drawn with the first of them, and stands between or in the next ones, where its column is empty
 * but for it. All others are drawn row by row, in one go or in two. The first of two reaches all columns, or it would be the
 * first column of a page.
 */
function isDrawnByRow({ rows, columns }: Table, all: readonly Piece[]): boolean {
  const columnOf = (piece: number) =>
    columns.findIndex((span) => overlap(all[piece]?.placed ?? { left: 1, right: 0 }, span));
  const read = rows.flatMap(({ pieces }, row) =>
    pieces.toSorted((one, other) => one - other).map((piece) => ({ piece, row, column: columnOf(piece) })),
  );
  const isInOrder = (some: typeof read) => {
    const merged = some.filter(({ piece }, index) => some.slice(0, index).some((one) => one.piece > piece));
    return (
      merged.length < rows.length && merged.every(({ row, column }) => rows[row - 1]?.cells[column] === "")
    );
  };
  const drawn = read.toSorted((one, other) => one.piece - other.piece);
  const starts = drawn.flatMap(({ piece, row }, index) =>
    row < (drawn[index - 1]?.row ?? 0) ? [piece] : [],
  );
  const areInOrder = (start: number) => {
    const [first, second] = [
      read.filter(({ piece }) => piece < start),
      read.filter(({ piece }) => piece >= start),
    ];
    return (
      new Set(first.map(({ column }) => column)).size >= columns.length &&
      isInOrder(first) &&
      isInOrder(second)
    );
  };
  return isInOrder(read) || starts.some(areInOrder);
}

/** Their names stand beside several rows each, and so in few of them. */
const hasGroups = ({ rows, isArabic }: Table): boolean =>
  rows.filter(({ cells }) => !cells.at(isArabic ? -1 : 0)).length >= rows.length / GROUP_SHARE;

const isDrawnByColumn = (rows: Table["rows"]): boolean =>
  Math.max(...(rows[0]?.pieces ?? [])) > Math.min(...(rows.at(-1)?.pieces ?? []));

/** With nothing visible left out between them. */
function followEachOther(positions: readonly number[], pieces: readonly Piece[]): boolean {
  const [first = 0, last = 0] = [positions[0], positions.at(-1)];
  const between = pieces
    .slice(first, last + 1)
    .flatMap(({ placed }, index) => (placed.text.trim() ? first + index : []));
  return String(positions) === String(between);
}

function linesOf(pieces: readonly Piece[], from: number, to: number): string {
  let text = "";
  /** The last visible one of the same line. */
  let before: Piece | undefined;
  for (const piece of pieces.slice(from, to)) {
    const isVisible = piece.placed.text.trim() !== "";
    if (isVisible && before) text += breakBetween(before, piece, text);
    text += piece.placed.text + (piece.endsLine ? "\n" : "");
    if (piece.endsLine) before = undefined;
    else if (isVisible) before = piece;
  }
  return text.trim();
}

/**
 * The library compares no places where a page draws one of its texts as an object of its own, such as a stamped number,
 * nor does it know of the entries in a form. It sets no blank where the text goes on to the left, as in Arabic. Two
 * numbers would read as one.
 */
function breakBetween({ placed, isEntry }: Piece, next: Piece, text: string): string {
  if (ACCENT.test(next.placed.text)) return "";
  const { gap, shift, isBack } = stepBetween(placed, next.placed);
  // Cells of one row may differ in height, and a large first letter reaches far below its word.
  if (shift > (isBack ? SAME_LINE : 1)) return "\n";
  const isApart = gap > WORD_GAP || isEntry || next.isEntry || placed.isCell || next.placed.isCell;
  return isApart && /\S$/.test(text) && /^\S/.test(next.placed.text) ? " " : "";
}

/** In font sizes, along the line of the first and across it. */
function stepBetween(from: PlacedText, to: PlacedText) {
  const [[right, down], [toRight, toDown]] = [from.direction ?? UPRIGHT, to.direction ?? UPRIGHT];
  const [x, y] = [to.left - from.left, to.y - from.y];
  const [start, length] = [x * right + y * down, from.right - from.left];
  // Less than nothing for a mirrored sign.
  const likeness = right * toRight + down * toDown;
  const end = start + likeness * (to.right - to.left);
  const size = Math.max(from.fontSize, to.fontSize);
  return {
    gap: Math.max(Math.min(start, end) - length, -Math.max(start, end)) / from.fontSize,
    shift:
      Math.abs(likeness) < SAME_DIRECTION ? Number.POSITIVE_INFINITY : Math.abs(y * right - x * down) / size,
    isBack: Math.min(start, end) < length - WORD_GAP * size,
  };
}
