/* A text that is wider than its column runs on over an empty cell, and ends at a filled one. */
import { textWidth } from "../look.ts";
import type { CellStyles } from "./cell-styles.ts";
import { columnWidths } from "./row-heights.ts";
import { type Change, isFormula, rangesOf } from "./sheet-changes.ts";
import { attributeOf, cellName, scanSheet } from "./sheet-text.ts";

/** A column's width counts digits, and most letters are narrower. */
const LETTERS_A_DIGIT = 1.2;

/** Those among the changes. */
export function textsCutOff(xml: string, changes: readonly Change[], styles: CellStyles): string[] {
  const widthOf = columnWidths(xml);
  const tooWide = new Map(
    changes
      .filter(
        ({ column, value }) =>
          typeof value === "string" &&
          !isFormula(value) &&
          textWidth(value) > LETTERS_A_DIGIT * widthOf(column),
      )
      .map((change) => [cellName(change.column, change.row), change]),
  );
  if (!tooWide.size) return [];
  const cut: Change[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      const change = tooWide.get(cellName(cell.column, cell.row));
      if (change && styles.wraps(attributeOf(cell, "s"))) tooWide.delete(cellName(cell.column, cell.row));
      const before = cell.isBlank ? undefined : tooWide.get(cellName(cell.column - 1, cell.row));
      if (before) cut.push(before);
    },
    other: (kind, element) => {
      const [first = ""] = kind === "mergeCell" ? (attributeOf(element, "ref") ?? "").split(":") : [];
      tooWide.delete(first);
    },
  });
  return rangesOf(cut.filter(({ column, row }) => tooWide.has(cellName(column, row))));
}
