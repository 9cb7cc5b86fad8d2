/*
 * Finds cells whose stored number is below zero in a style that hides such numbers, and answers
 * their ranges with advice. It reads results as the file holds them, so formulas must be
 * calculated first.
 */
import type { OfficePackage } from "../office-package.ts";
import { CellStyles } from "./cell-styles.ts";
import { listedCells } from "./listed-cells.ts";
import { rangesOf } from "./sheet-changes.ts";
import { attributeOf, type SheetCell, scanSheet } from "./sheet-text.ts";

/** LibreOffice shows them, and so do its pictures. */
const HOW_TO_MEND =
  'Excel shows these times below zero as ########, although the pictures don\'t. A shift that ends after midnight takes =MOD(C2-B2,1). Write hours that may really fall below zero, such as overtime, as a number: =(C2-B2)*24 in the format "decimal".';

/** What the agent is told of them. `parts` names each sheet's part. */
export async function timesBelowZero(workbook: OfficePackage, parts: ReadonlyMap<string, string>) {
  const styles = (await CellStyles.of(workbook)).hidingNegatives();
  const cells: string[] = [];
  for (const [sheet, part] of styles.size ? parts : []) {
    const found: SheetCell[] = [];
    scanSheet(await workbook.text(part), {
      cell: (cell) => {
        // A cell without a type is a number, and one without a style has style 0. An empty value
        // turns into 0 or NaN, neither of which is below zero.
        const isNumber = (attributeOf(cell, "t") ?? "n") === "n";
        if (isNumber && Number(cell.value) < 0 && styles.has(attributeOf(cell, "s") ?? "0")) found.push(cell);
      },
    });
    for (const range of rangesOf(found)) cells.push(`${sheet}!${range}`);
  }
  // False where nothing is found, which adds nothing when spread into an object.
  return cells.length > 0 && { timesBelowZero: { cells: listedCells(cells), message: HOW_TO_MEND } };
}
