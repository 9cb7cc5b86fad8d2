import { inReadingOrder } from "./arabic.ts";
import { joinParts, markdownTable, markdownTableWithoutHead } from "./markdown.ts";
import type { Piece } from "./pdf-annotations.ts";
import { findPlacedTables, type Table } from "./pdf-tables.ts";
import { gapBetween, WORD_GAP } from "./placed-text.ts";

const TABLES_NOTE = "[Lines of this page once more, as a table:]";

interface WrittenTable {
  readonly head: readonly string[];
  readonly rows: string[][];
}

export const textOfPieces = (pieces: readonly Piece[]): string => pageText(pieces, undefined).text;

/**
 * Each text stands once: a table takes the place of its lines. Where the page draws others among them, or column by
 * column, the lines stay, and the table follows under a note. `before` ended the page before, and may go on.
 */
export function pageText(
  pieces: readonly Piece[],
  before: Table | undefined,
): { readonly text: string; readonly lastTable: Table | undefined } {
  const parts: (string | WrittenTable)[] = [];
  const apart: WrittenTable[] = [];
  let written = 0;
  const tables = findPlacedTables(
    pieces.map(({ placed }, position) => ({ ...placed, pieces: [position] })),
    before,
  );
  for (const { rows, head } of tables) {
    const table = { head, rows: rows.map(({ cells }) => cells) };
    const drawn = rows.flatMap((row) => row.pieces.toSorted((one, other) => one - other));
    const [first = 0] = drawn;
    if (first < written || !followEachOther(drawn, pieces)) {
      apart.push(table);
      continue;
    }
    const lines = linesOf(pieces, written, first);
    const above = parts.at(-1);
    if (lines) parts.push(lines, table);
    else if (typeof above === "object" && above.head === head) above.rows.push(...table.rows);
    else parts.push(table);
    written = (drawn.at(-1) ?? first) + 1;
  }
  const text = joinParts([
    ...parts.map((part) => (typeof part === "string" ? part : markdownOf(part))),
    linesOf(pieces, written, pieces.length),
    apart.length > 0 ? TABLES_NOTE : "",
    ...apart.map(markdownOf),
  ]);
  return { text, lastTable: tables.at(-1) };
}

const markdownOf = ({ head, rows }: WrittenTable): string =>
  (String(rows[0]) === String(head) ? markdownTable : markdownTableWithoutHead)(inReadingOrder(rows));

/** With nothing visible left out between them. */
function followEachOther(positions: readonly number[], pieces: readonly Piece[]): boolean {
  const [first = 0, last = 0] = [positions[0], positions.at(-1)];
  const visible = [...pieces.entries()].filter(([, { placed }]) => placed.text.trim());
  const between = visible.map(([position]) => position).filter((one) => one >= first && one <= last);
  return String(positions) === String(between);
}

const linesOf = (pieces: readonly Piece[], from: number, to: number): string =>
  pieces
    .slice(from, to)
    .map(
      (piece, position) =>
        piece.placed.text + (piece.endsLine ? "\n" : blankBetween(piece, pieces[from + position + 1])),
    )
    .join("")
    .trim();

/**
 * The library sets no blank where the text goes on to the left, as in Arabic: two numbers would read as one. Nor does
 * it know of the entries in a form.
 */
function blankBetween(piece: Piece, next: Piece | undefined): string {
  if (!next || !/\S$/.test(piece.placed.text) || !/^\S/.test(next.placed.text)) return "";
  const isLeftward = next.placed.left < piece.placed.left && gapBetween(piece.placed, next.placed) > WORD_GAP;
  const isApart = piece.isEntry || next.isEntry || piece.placed.isCell || next.placed.isCell;
  return isLeftward || isApart ? " " : "";
}
