/* A text that is wider than its column runs on over an empty cell, and ends at a filled one or at the sheet's edge. */
import { textWidth } from "../look.ts";
import type { CellStyles } from "./cell-styles.ts";
import { columnWidths } from "./row-heights.ts";
import { type Change, isFormula, rangesOf } from "./sheet-changes.ts";
import { attributeOf, cellName, isReversedSheet, scanSheet } from "./sheet-text.ts";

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
  const isReversed = isReversedSheet(xml);
  const runsBack = new Set<string>();
  const filled = new Set<string>();
  scanSheet(xml, {
    cell: (cell) => {
      const name = cellName(cell.column, cell.row);
      const [change, style] = [tooWide.get(name), attributeOf(cell, "s")];
      if (change && styles.wraps(style)) tooWide.delete(name);
      else if (change && styles.beginsOnRight(style, String(change.value)) !== isReversed) runsBack.add(name);
      const isBeside = [-1, 1].some((step) => tooWide.has(cellName(cell.column + step, cell.row)));
      if (isBeside && !cell.isBlank) filled.add(name);
    },
    other: (kind, element) => {
      const [first = ""] = kind === "mergeCell" ? (attributeOf(element, "ref") ?? "").split(":") : [];
      tooWide.delete(first);
    },
  });
  const isCut = ([name, { column, row }]: [string, Change]) =>
    runsBack.has(name)
      ? column === 1 || filled.has(cellName(column - 1, row))
      : filled.has(cellName(column + 1, row));
  return rangesOf([...tooWide].filter(isCut).map(([, change]) => change));
}
