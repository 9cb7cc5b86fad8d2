/*
 * Goes through the cells of each sheet that point to a shared text, and where that text is a
 * moment, puts a number with a day-and-time format in its place.
 */
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { CellStyles, DAY_AND_TIME } from "./cell-styles.ts";
import { attributeOf, cellText, type Edit, edited, scanSheet, sheetParts, valueText } from "./sheet-text.ts";
import { momentIn } from "./times.ts";

/** From a CSV file, LibreOffice reads "2026-11-30" as a date, but "2026-11-30 14:05" as a text, which no formula finds. */
export async function momentsAsDates(workbook: OfficePackage): Promise<void> {
  const [shared] = workbook.names(/^xl\/sharedStrings\.xml$/);
  if (!shared) return;
  const texts = elementsIn(await workbook.part(shared), "si").map(({ textContent }) => textContent ?? "");
  // Spares loading the styles and scanning the sheets when none of the texts is a moment.
  if (!texts.some(momentIn)) return;
  const styles = await CellStyles.of(workbook);
  for (const part of (await sheetParts(workbook)).values()) {
    const xml = await workbook.text(part);
    const edits: Edit[] = [];
    scanSheet(xml, {
      cell: (cell) => {
        // Type "s" makes the value an index from 0 into the shared texts, so a 3 means the fourth.
        const text = attributeOf(cell, "t") === "s" ? (texts[Number(cell.value)] ?? "") : "";
        if (!momentIn(text)) return;
        const style = styles.withFormat(attributeOf(cell, "s"), DAY_AND_TIME);
        const number = styles.shownNumber(text, style);
        if (number === null) return;
        const value = valueText(cell, String(number));
        // The new head has only the style: with the type "s" still there, the number would be read
        // as an index.
        edits.push({
          start: cell.start,
          end: cell.end,
          text: cellText({ ...cell, head: `s="${style}"` }, "", value),
        });
      },
    });
    // Starts and ends count in the text as scanned, so the edits wait until the scan is over.
    if (edits.length) workbook.write(part, edited(xml, edits));
  }
}
