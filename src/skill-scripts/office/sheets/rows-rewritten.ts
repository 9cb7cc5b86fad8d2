/* Who writes rows anew in another order leaves remarks and colours in their old cells, now beside other contents. */
import type { OfficePackage } from "../office-package.ts";
import { NOTE, relatedParts } from "./inserted-lines.ts";
import { listedCells } from "./listed-cells.ts";
import type { Change } from "./sheet-changes.ts";
import { attributeOf, cellName, scanSheet, sharedTexts, textOfCell } from "./sheet-text.ts";

/** `before` has the sheets as they were, with the new rows and columns. */
export async function leftByRewrittenRows(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  before: ReadonlyMap<string, string>,
  changes: ReadonlyMap<string, readonly Change[]>,
) {
  const [list] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const shared = list ? [...sharedTexts(await workbook.text(list))] : [];
  const [remarks, looks]: [string[], string[]] = [[], []];
  for (const [sheet, ofSheet] of changes) {
    if (ofSheet.every(({ row }) => row === ofSheet[0]?.row)) continue;
    const xml = before.get(sheet) ?? "";
    const formerRows = rowsMoved(xml, ofSheet, shared);
    if (!formerRows.size) continue;
    for (const name of await relatedParts(workbook, parts.get(sheet) ?? ""))
      for (const [, , place = ""] of (await workbook.text(name)).matchAll(NOTE))
        if (formerRows.has(Number(/\d+$/.exec(place)?.[0]))) remarks.push(`${sheet}!${place}`);
    const styles = new Map<string, string>();
    scanSheet(xml, {
      cell: (cell) => styles.set(cellName(cell.column, cell.row), attributeOf(cell, "s") ?? "0"),
    });
    const styleOf = (column: number, row: number) => styles.get(cellName(column, row)) ?? "0";
    for (const { column, row } of ofSheet) {
      const former = formerRows.get(row);
      if (former && styleOf(column, row) !== styleOf(column, former))
        looks.push(`${sheet}!${cellName(column, row)}`);
    }
  }
  return {
    ...(remarks.length && { remarksToCheck: listedCells([...new Set(remarks)]) }),
    ...(looks.length && { looksToCheck: listedCells(looks) }),
  };
}

/** Where each row's content stood before, told by a text that only one row had in that column. */
function rowsMoved(xml: string, changes: readonly Change[], shared: readonly string[]): Map<number, number> {
  const changed = new Set(changes.map(({ column, row }) => cellName(column, row)));
  /** 0 where several rows have the text. */
  const rowOf = new Map<string, number>();
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.isBlank || cell.formula || !changed.has(cellName(cell.column, cell.row))) return;
      const key = `${cell.column} ${textOfCell(cell, xml, shared)}`;
      rowOf.set(key, rowOf.has(key) ? 0 : cell.row);
    },
  });
  const moved = new Map<number, number>();
  for (const { column, row, value } of changes) {
    const former = typeof value === "string" && rowOf.get(`${column} ${value}`);
    if (former && former !== row) moved.set(row, former);
  }
  return moved;
}
