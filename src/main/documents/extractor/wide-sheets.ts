/* A spreadsheet that is too wide for its pages goes on to the right on later ones. Only heights tell which row a text belongs to. */

import { advice } from "./markdown.ts";
import { markdownOf } from "./page-text.ts";
import type { Piece } from "./pdf-annotations.ts";
import { findPlacedTables, linesOf, type Table } from "./pdf-tables.ts";
import { type PlacedText, SAME_LINE } from "./placed-text.ts";
import { SHARES } from "./wrapped-cells.ts";

interface TablePage {
  readonly number: number;
  readonly pieces: readonly Piece[];
  readonly table: Table;
}

/** Of a longer table the pages behind these are not kept in memory. */
const MOST_PAGES = 50;
/** Fewer may stand as high as a row by chance. */
const LEAST_TEXTS = 3;
/** The page's own header and footer. */
const MOST_LINES_AROUND = 2;

/**
 * Called for each page in turn, with the last table on it. Answers that of an earlier page with the column that stands alone on
 * this one, or nothing. All rows are printed before the columns beside them.
 */
export function followWideSheets(): (page: Omit<TablePage, "table">, table: Table | undefined) => string {
  let pages: (TablePage | undefined)[] = [];
  let besideCount = 0;
  return (page, table) => {
    if (table) {
      // A table that goes on keeps its head.
      if (table.head !== pages[0]?.table.head) [pages, besideCount] = [[], 0];
      pages.push(pages.length < MOST_PAGES ? { ...page, table } : undefined);
      return "";
    }
    const left = pages[besideCount % pages.length];
    const rows = left && rowsWith(left, page.pieces, left === pages[0]);
    // The last rows may be too few for a table.
    const mayBeRows = besideCount === 0 && pages.at(-1) !== undefined;
    if (rows || (besideCount > 0 && !left)) besideCount += 1;
    else pages = mayBeRows ? [...pages, undefined] : [];
    if (!left || !rows) return "";
    const note = `[These texts stand as high as the rows of the table on page ${left.number}, as where a spreadsheet is too wide for its page. Together they read:]`;
    return advice(`${note}\n\n${markdownOf({ ...left.table, head: rows[0] ?? [], rows })}`);
  };
}

function rowsWith({ pieces, table }: TablePage, column: readonly Piece[], hasHead: boolean) {
  const [own, further] = [textsOf(pieces, column), textsOf(column, pieces)];
  if (further.length < LEAST_TEXTS) return undefined;
  const rightOf = (some: readonly PlacedText[]) => Math.max(...some.map(({ right }) => right));
  const shift = table.isArabic ? -rightOf(further) : rightOf(own);
  const beside = further.map((text) => ({ ...text, left: text.left + shift, right: text.right + shift }));
  const texts = [...own, ...beside].map((text, position) => ({ ...text, pieces: [position] }));
  const at = table.isArabic ? 0 : table.columns.length;
  const span = { left: Math.min(...beside.map(({ left }) => left)), right: rightOf(beside) };
  const known = hasHead ? undefined : { ...table, head: [], columns: table.columns.toSpliced(at, 0, span) };
  // A high row may have parted the table.
  const whole = findPlacedTables(texts, known).find(({ rows }) => {
    const last = rows.slice(-table.rows.length).map(({ cells }) => cells.toSpliced(at, 1));
    return JSON.stringify(last) === JSON.stringify(table.rows.map(({ cells }) => cells));
  });
  if (!whole || (hasHead && !whole.rows[0]?.cells[at])) return undefined;
  const taken = new Set(whole.rows.flatMap((row) => row.pieces));
  const others = beside.filter((_, position) => !taken.has(own.length + position));
  const isColumn = linesOf(others).length <= MOST_LINES_AROUND && standsInRows(whole, texts, own.length);
  return isColumn ? whole.rows.map(({ cells }) => cells) : undefined;
}

/** Each text of the column, those from `start` on, is as high as its row: at the top, the middle or the bottom of all. */
function standsInRows({ rows }: Table, texts: readonly PlacedText[], start: number): boolean {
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
  return filled.length >= LEAST_TEXTS && SHARES.some(isBeside);
}

const heightAt = (share: number, places: readonly number[]): number =>
  (1 - share) * Math.min(...places) + share * Math.max(...places);

/** Without what stands at the same place on the other page, as its header does. Lines may be drawn around the cells of one only. */
const textsOf = (pieces: readonly Piece[], others: readonly Piece[]) =>
  pieces
    .map(({ placed: { cell: _, ...text } }) => text)
    .filter((text) => text.text.trim() && !others.some(({ placed }) => isSamePlace(text, placed)));

const isSamePlace = (text: PlacedText, other: PlacedText): boolean =>
  text.text === other.text && text.left === other.left && text.y === other.y;
