/* Who locks a sheet wants nobody else to change it. Its file takes changes all the same, so whoever makes them is told. */
import type { CellStyles } from "./cell-styles.ts";
import { type Change, rangesOf } from "./sheet-changes.ts";
import { attributeOf, cellName, scanSheet } from "./sheet-text.ts";

const LOCK = /<(?:[\w.-]+:)?sheetProtection(?=\s)[^>]*\ssheet=["'](?:1|true)["']/;

export const isLockedSheet = (xml: string): boolean => LOCK.test(xml);

/** Without those that are left free there for entries. */
export function lockedAmong(xml: string, changes: readonly Change[], styles: CellStyles): string[] {
  if (!isLockedSheet(xml)) return [];
  const free = new Set<string>();
  scanSheet(xml, {
    cell: (cell) => {
      if (!styles.isLocked(attributeOf(cell, "s"))) free.add(cellName(cell.column, cell.row));
    },
  });
  return rangesOf(changes.filter(({ column, row }) => !free.has(cellName(column, row))));
}
