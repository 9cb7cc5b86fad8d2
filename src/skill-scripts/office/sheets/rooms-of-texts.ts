/*
 * A text has the room of all cells that are merged with its own one. Else it runs on over the empty cells beside it, unless it
 * is set in several lines.
 */
import type { CellStyles } from "./cell-styles.ts";
import { readRange } from "./growing-ranges.ts";
import { attributeOf, cellName, isReversedSheet, type SheetCell, scanSheet } from "./sheet-text.ts";

export interface Room {
  /** Its own one first. */
  readonly columns: readonly number[];
  /** The last one. Only merged cells reach over several. */
  readonly row: number;
  readonly isMerged: boolean;
  /** No filled cell stands behind them, and not the sheet's edge. */
  readonly isOpen: boolean;
}

export const widthOfRoom = (
  { columns }: Pick<Room, "columns">,
  widthOf: (column: number) => number,
): number => columns.reduce((sum, column) => sum + widthOf(column), 0);

/** `cells` are those of the text's row, without which a cell counts as empty. */
export type RoomOf = (cell: SheetCell, text: string, cells: readonly SheetCell[]) => Room;

export function roomsIn(xml: string, styles: CellStyles): RoomOf {
  const merged = mergedCells(xml);
  const isReversed = isReversedSheet(xml);
  return (cell, text, cells) => {
    const { column, row } = cell;
    const range = merged.get(cellName(column, row));
    if (range) {
      const count = range.toColumn - column + 1;
      const columns = Array.from({ length: count }, (_, index) => column + index);
      return { columns, row: range.toRow, isMerged: true, isOpen: false };
    }
    const style = attributeOf(cell, "s");
    if (styles.wraps(style)) return { columns: [column], row, isMerged: false, isOpen: false };
    const step = styles.beginsOnRight(style, text) === isReversed ? 1 : -1;
    const filled = new Set(cells.flatMap((one) => (one.isBlank ? [] : one.column)));
    const end = step > 0 ? Math.max(column, cells.at(-1)?.column ?? 0) : 1;
    const columns = [column];
    let next = column + step;
    for (; next * step <= end * step && !filled.has(next); next += step) columns.push(next);
    const isOpen = step > 0 && next > end;
    return { columns, row, isMerged: false, isOpen };
  };
}

/** By the first cell of each. They stand behind the rows, which may be many thousands. */
function mergedCells(xml: string) {
  const merged = new Map<string, NonNullable<ReturnType<typeof readRange>>>();
  scanSheet(xml.slice(xml.lastIndexOf("sheetData>")), {
    other: (kind, element) => {
      const range = kind === "mergeCell" && readRange(attributeOf(element, "ref") ?? "");
      if (range) merged.set(cellName(range.fromColumn, range.fromRow), range);
    },
  });
  return merged;
}
