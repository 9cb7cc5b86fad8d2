import type { OfficePackage } from "../office-package.ts";
import type { Change } from "./sheet-changes.ts";
import { attributeOf, cellName, scanSheet, sharedTexts, wordsOf } from "./sheet-text.ts";
import { momentIn, timeNumber } from "./times.ts";

const TWO_NUMBERS = /^\d+:\d+$/;

/** What Excel takes for a date or a time, and may be a text among others like it. */
function kindOf(text: string): "day" | "clock" | null {
  if (momentIn(text)) return "day";
  return timeNumber(text) === null ? null : "clock";
}

/**
 * "1:20" is a scale or a score, and no time of day, where others of its column are texts such as "1:100" and "3:2". Where a
 * program has written the days as texts, one that is a real date would sort behind them all.
 */
export async function withTextsLikeOthers(
  workbook: OfficePackage,
  part: string,
  changes: Change[],
): Promise<Change[]> {
  const kindGiven = ({ value, format }: Change) =>
    !format && typeof value === "string" ? kindOf(value) : null;
  if (!changes.some(kindGiven)) return changes;
  const isScale = (text: string) => TWO_NUMBERS.test(text) && timeNumber(text) === null;
  const columns = {
    day: new Set<number>(),
    clock: new Set(changes.flatMap(({ column, value }) => (isScale(String(value)) ? column : []))),
  };
  const written = new Set(changes.map(({ column, row }) => cellName(column, row)));
  const [shared] = workbook.names(/^xl\/sharedStrings\.xml$/);
  /** A date or time beside real ones would be left out of what counts them. */
  const withNumbers = new Set<number>();
  const texts = shared ? [...sharedTexts(await workbook.text(shared))] : [];
  const xml = await workbook.text(part);
  scanSheet(xml, {
    cell: (cell) => {
      const type = attributeOf(cell, "t");
      if (cell.isBlank || written.has(cellName(cell.column, cell.row))) return;
      if ((type ?? "n") === "n") withNumbers.add(cell.column);
      if (type !== "s" && type !== "inlineStr") return;
      const text = type === "s" ? texts[Number(cell.value)] : wordsOf(xml.slice(cell.contentStart, cell.end));
      if (TWO_NUMBERS.test(text?.trim() ?? "")) columns.clock.add(cell.column);
      else if (momentIn(text?.trim() ?? "")) columns.day.add(cell.column);
    },
  });
  return changes.map((change) => {
    const kind = kindGiven(change);
    return kind && columns[kind].has(change.column) && !withNumbers.has(change.column)
      ? { ...change, format: "@" }
      : change;
  });
}
