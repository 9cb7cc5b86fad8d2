/*
 * Gives the format "@" to written values that could be times, where their column holds scales or
 * scores instead. It gathers the columns with such texts from the changes and from the sheet,
 * notes the columns with numbers, and marks a change if its column is among the former and not the
 * latter. The workbook is just read; the marked changes go back to the caller.
 */
import type { OfficePackage } from "../office-package.ts";
import type { Change } from "./sheet-changes.ts";
import { attributeOf, cellName, scanSheet, sharedTexts, wordsOf } from "./sheet-text.ts";
import { timeNumber } from "./times.ts";

const TWO_NUMBERS = /^\d+:\d+$/;

/** "1:20" is a scale or a score, and no time of day, where others of its column are texts such as "1:100" and "3:2". */
export async function withScalesAsText(
  workbook: OfficePackage,
  part: string,
  changes: Change[],
): Promise<Change[]> {
  const isPerhapsTime = ({ value, format }: Change) =>
    !format && typeof value === "string" && timeNumber(value) !== null;
  if (!changes.some(isPerhapsTime)) return changes;
  const isScale = (text: string) => TWO_NUMBERS.test(text) && timeNumber(text) === null;
  const columns = new Set(changes.flatMap(({ column, value }) => (isScale(String(value)) ? column : [])));
  const written = new Set(changes.map(({ column, row }) => cellName(column, row)));
  const [shared] = workbook.names(/^xl\/sharedStrings\.xml$/);
  /** A time beside real ones would be left out of their sum. */
  const withNumbers = new Set<number>();
  const texts = shared ? [...sharedTexts(await workbook.text(shared))] : [];
  const xml = await workbook.text(part);
  scanSheet(xml, {
    cell: (cell) => {
      const type = attributeOf(cell, "t");
      // A cell that is about to be overwritten says nothing about its column, since its content
      // goes.
      if (cell.isBlank || written.has(cellName(cell.column, cell.row))) return;
      if ((type ?? "n") === "n") withNumbers.add(cell.column);
      if (type !== "s" && type !== "inlineStr") return;
      const text = type === "s" ? texts[Number(cell.value)] : wordsOf(xml.slice(cell.contentStart, cell.end));
      // A text already in the sheet counts even if it could be a time, as "1:20" could, since it
      // is stored as text there.
      if (TWO_NUMBERS.test(text?.trim() ?? "")) columns.add(cell.column);
    },
  });
  return changes.map((change) =>
    isPerhapsTime(change) && columns.has(change.column) && !withNumbers.has(change.column)
      ? { ...change, format: "@" }
      : change,
  );
}
