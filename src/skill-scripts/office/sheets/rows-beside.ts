/* Whether the rows of two sheets stand beside each other, which the names tell that both have. */
import type { OfficePackage } from "../office-package.ts";
import { isText, scanSheet, sheetParts, textOfCell, textsInCommon } from "./sheet-text.ts";

interface RowsBeside {
  /** Their rows lie apart by so many different distances: by one, where all stand beside each other. */
  readonly distances: (sheet: string, other: string) => number;
  /** Whether a name of that row stands in another row than most names would have it. */
  readonly isParted: (sheet: string, row: number, other: string) => boolean;
}

export async function rowsBeside(workbook: OfficePackage): Promise<RowsBeside> {
  const shared = await textsInCommon(workbook);
  const rows = new Map<string, Map<string, number>>();
  for (const [sheet, part] of await sheetParts(workbook)) {
    const ofSheet = new Map<string, number>();
    rows.set(sheet, ofSheet);
    const xml = await workbook.text(part);
    scanSheet(xml, {
      cell: (cell) => {
        if (cell.isBlank || !isText(cell)) return;
        const text = textOfCell(cell, xml, shared).trim().toLowerCase();
        // 0 for one that several rows have.
        ofSheet.set(text, ofSheet.has(text) ? 0 : cell.row);
      },
    });
  }
  /** How many rows lie that far apart. */
  const countsOf = (sheet: string, other: string) => {
    const counts = new Map<number, number>();
    for (const [text, row] of rows.get(sheet) ?? []) {
      const there = rows.get(other)?.get(text);
      if (row && there) counts.set(there - row, (counts.get(there - row) ?? 0) + 1);
    }
    return counts;
  };
  return {
    distances: (sheet, other) => countsOf(sheet, other).size,
    isParted: (sheet, row, other) => {
      const [[usual, count] = [0, 0]] = [...countsOf(sheet, other)].sort(([, one], [, more]) => more - one);
      const names = [...(rows.get(sheet) ?? [])].flatMap(([text, own]) => (own === row ? text : []));
      return count > 1 && !names.some((name) => rows.get(other)?.get(name) === row + usual);
    },
  };
}
