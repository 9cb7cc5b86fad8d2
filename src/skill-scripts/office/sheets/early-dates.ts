/*
 * Works through each sheet in two steps: a scan collects the date cells and marks the columns with
 * a day that is too early, then all collected dates of those columns are rewritten as inline
 * texts.
 */
import type { OfficePackage } from "../office-package.ts";
import { CellStyles } from "./cell-styles.ts";
import { rangesOf } from "./sheet-changes.ts";
import {
  attributeOf,
  cellText,
  type Edit,
  edited,
  type SheetCell,
  scanSheet,
  sheetParts,
} from "./sheet-text.ts";

/** In the year 9999. */
const LAST_DAY = 2_958_465;

/**
 * LibreOffice writes days before 1900 as negative numbers. With the others of their column, which would not sort among
 * them, they become texts. Answers their places.
 */
export async function earlyDatesAsText(workbook: OfficePackage): Promise<string[]> {
  const styles = await CellStyles.of(workbook);
  const places: string[] = [];
  for (const [name, part] of await sheetParts(workbook)) {
    const xml = await workbook.text(part);
    const dates: SheetCell[] = [];
    const early = new Set<number>();
    scanSheet(xml, {
      cell: (cell) => {
        // The sign is dropped so that -5 passes as a day, while 0 and 0.5 stay below 1 and are
        // left alone.
        const days = Math.abs(Number(cell.value));
        // An empty date is often a 0.
        const isDay = days >= 1 && days <= LAST_DAY && !cell.formula && attributeOf(cell, "t") !== "s";
        if (!isDay || !styles.isOfDays(attributeOf(cell, "s"))) return;
        dates.push(cell);
        if (styles.isTooEarly(styles.dayOf(cell.value))) early.add(cell.column);
      },
    });
    // Chosen only after the whole scan, since an early day may stand below later ones of its
    // column.
    const texts = dates.filter(({ column }) => early.has(column));
    const edits = texts.map((cell): Edit => {
      const head = `s="${styles.withFormat(attributeOf(cell, "s"), "@")}"`;
      // Both tags take over the cell's namespace prefix: "x:c" gives "x:is" and "x:t".
      const [is, t] = ["is", "t"].map((tag) => cell.tag.replace(/c$/, tag));
      const text = `<${is}><${t}>${styles.dayOf(cell.value)}</${t}></${is}>`;
      return { start: cell.start, end: cell.end, text: cellText({ ...cell, head }, "inlineStr", text) };
    });
    if (edits.length) workbook.write(part, edited(xml, edits));
    for (const range of rangesOf(texts)) places.push(`${name}!${range}`);
  }
  return places;
}
