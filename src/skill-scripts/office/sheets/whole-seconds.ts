/*
 * Libraries that keep a time as milliseconds write it back a trace too small: 0.577777777776646 for 13:52. LibreOffice
 * cuts off the rest, and prints 13:51.
 */
import type { OfficePackage } from "../office-package.ts";
import { CellStyles } from "./cell-styles.ts";
import { attributeOf, cellText, type Edit, edited, scanSheet, sheetParts, valueText } from "./sheet-text.ts";
import { DAY_SECONDS } from "./times.ts";

/** No format shows less than a millisecond. */
const UNSEEN_SECONDS = 0.0005;

/** Sets dates and times to the whole second that they mean. Answers whether there were any to set. */
export async function setToWholeSeconds(workbook: OfficePackage): Promise<boolean> {
  const styles = (await CellStyles.of(workbook)).ofMoments();
  if (!styles.size) return false;
  let isChanged = false;
  for (const part of (await sheetParts(workbook)).values()) {
    const xml = await workbook.text(part);
    const edits: Edit[] = [];
    scanSheet(xml, {
      cell: (cell) => {
        if (!cell.value || !styles.has(attributeOf(cell, "s") ?? "0")) return;
        if ((attributeOf(cell, "t") ?? "n") !== "n") return;
        const seconds = Number(cell.value) * DAY_SECONDS;
        const meant = Math.round(seconds) / DAY_SECONDS;
        if (Math.abs(seconds - Math.round(seconds)) >= UNSEEN_SECONDS || meant === Number(cell.value)) return;
        const text = cellText(cell, "n", cell.formula + valueText(cell, String(meant)));
        edits.push({ start: cell.start, end: cell.end, text });
      },
    });
    if (!edits.length) continue;
    workbook.write(part, edited(xml, edits));
    isChanged = true;
  }
  return isChanged;
}
