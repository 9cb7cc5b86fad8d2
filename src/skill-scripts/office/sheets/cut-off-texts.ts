/* A text that is wider than its column runs on over an empty cell, and ends at a filled one. */
import { textWidth } from "../look.ts";
import type { CellStyles } from "./cell-styles.ts";
import { type Change, isFormula, rangesOf } from "./sheet-changes.ts";
import { attributeOf, cellName, scanSheet } from "./sheet-text.ts";

const COLUMNS = /<(?:[\w.-]+:)?col(?=\s)([^>]*)>/g;
/** A column's width counts digits, and most letters are narrower. */
const LETTERS_A_DIGIT = 1.2;

/** Those among the changes. A column without a width of its own was never fitted to its texts. */
export function textsCutOff(xml: string, changes: readonly Change[], styles: CellStyles): string[] {
  const columns = [...xml.slice(0, xml.indexOf("sheetData")).matchAll(COLUMNS)].map(([, head = ""]) =>
    ["min", "max", "width"].map((name) => Number(attributeOf({ head }, name))),
  );
  const widthOf = (column: number) =>
    columns.find(([first = 0, last = 0]) => first <= column && column <= last)?.[2] || Infinity;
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
