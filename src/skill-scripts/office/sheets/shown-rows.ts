import { columnLetters, type SheetCell, scanSheet, textOfCell, wordsOf } from "./sheet-text.ts";

const LONGEST_TEXT = 60;

/** For the agent, each row as "A: Ana Ruiz | C: 4". Of one that was emptied, its formulas may still give 0. */
export function shownRows(
  xml: string,
  rows: Iterable<number>,
  shared: readonly string[],
): ReadonlyMap<number, string> {
  const texts = new Map([...rows].map((row) => [row, [] as string[]]));
  const filled = new Set<number>();
  const textOf = (cell: SheetCell) =>
    cell.formula && !cell.value ? `=${wordsOf(cell.formula)}` : textOfCell(cell, xml, shared);
  scanSheet(xml, {
    cell: (cell) => {
      const text = texts.has(cell.row) && textOf(cell).slice(0, LONGEST_TEXT);
      if (!text) return;
      texts.get(cell.row)?.push(`${columnLetters(cell.column)}: ${text}`);
      if (!cell.formula || text !== "0") filled.add(cell.row);
    },
  });
  return new Map([...texts].map(([row, cells]) => [row, filled.has(row) ? cells.join(" | ") : "(empty)"]));
}

/** "Rooms!98" could be a password, as far as the check of what the agent is shown can tell. */
export const shownPlace = (sheet: string, row: number) => `${sheet}!A${row}`;
