import { cutWithMark } from "../../../shared/values/index.ts";
import type { CellStyles } from "./cell-styles.ts";
import { attributeOf, columnLetters, type SheetCell, scanSheet, textOfCell, wordsOf } from "./sheet-text.ts";

const LONGEST_TEXT = 60;
export const EMPTY_ROW = "(empty)";

/** For the agent, each row as "A: Ana Ruiz | C: 4". A day is a number, and only its style tells. Of one that was emptied, its formulas may still give 0. */
export function shownRows(
  xml: string,
  rows: Iterable<number>,
  { shared, styles }: { readonly shared: readonly string[]; readonly styles: CellStyles },
  /** Told how many cells of the row stand before it. */
  isShown = (_cell: SheetCell, _before: number) => true,
): ReadonlyMap<number, string> {
  const texts = new Map([...rows].map((row) => [row, [] as string[]]));
  const filled = new Set<number>();
  const textOf = (cell: SheetCell) => {
    if (cell.formula && !cell.value) return `=${wordsOf(cell.formula)}`;
    const text = textOfCell(cell, xml, shared);
    const isNumber = (attributeOf(cell, "t") ?? "n") === "n" && Number(text) >= 1;
    return isNumber && styles.isOfDays(attributeOf(cell, "s")) ? styles.momentOf(text) : text;
  };
  scanSheet(xml, {
    cell: (cell) => {
      const ofRow = texts.get(cell.row);
      const text = ofRow && cutWithMark(textOf(cell), LONGEST_TEXT);
      if (!text || !isShown(cell, ofRow.length)) return;
      ofRow.push(`${columnLetters(cell.column)}: ${text}`);
      if (!cell.formula || text !== "0") filled.add(cell.row);
    },
  });
  return new Map([...texts].map(([row, cells]) => [row, filled.has(row) ? cells.join(" | ") : EMPTY_ROW]));
}

/** "Rooms!98" could be a password, as far as the check of what the agent is shown can tell. */
export const shownPlace = (sheet: string, row: number) => `${sheet}!A${row}`;
