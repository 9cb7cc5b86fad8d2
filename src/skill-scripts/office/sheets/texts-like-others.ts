import type { OfficePackage } from "../office-package.ts";
import type { CellStyles } from "./cell-styles.ts";
import type { Change } from "./sheet-changes.ts";
import { attributeOf, cellName, isText, scanSheet, textOfCell, textsInCommon } from "./sheet-text.ts";
import { momentIn, timeNumber } from "./times.ts";
import { areDays, beginsWithDay, dayLike } from "./typed-days.ts";

const TWO_NUMBERS = /^\d+:\d+$/;
const DIGIT = /\p{Nd}/u;

/** What Excel takes for a date or a time, and may be a text among others like it. */
function kindOf(text: string): "day" | "clock" | null {
  if (momentIn(text)) return "day";
  return timeNumber(text) === null ? null : "clock";
}

interface Column {
  /** Those that have figures in them. */
  readonly texts: string[];
  hasNumbers: boolean;
  hasDays: boolean;
}

/**
 * "1:20" is a scale or a score, and no time of day, where others of its column are texts such as "1:100" and "3:2". Where a
 * program has written the days as texts, one that is a real date would sort behind them all, so it is written like them.
 * Answers also the days that stay real dates among such texts, each with one of these.
 */
export async function withTextsLikeOthers(
  workbook: OfficePackage,
  part: string,
  changes: Change[],
  styles: CellStyles,
): Promise<{
  readonly changes: Change[];
  readonly unlike: readonly (readonly [cell: string, text: string])[];
}> {
  const kindGiven = ({ value, format }: Change) =>
    !format && typeof value === "string" ? kindOf(value) : null;
  const columns = new Map<number, Column>();
  for (const change of changes)
    if (kindGiven(change)) columns.set(change.column, { texts: [], hasNumbers: false, hasDays: false });
  if (!columns.size) return { changes, unlike: [] };
  const written = new Set(changes.map(({ column, row }) => cellName(column, row)));
  const shared = await textsInCommon(workbook);
  const xml = await workbook.text(part);
  scanSheet(xml, {
    cell: (cell) => {
      const column = columns.get(cell.column);
      if (!column || cell.isBlank || written.has(cellName(cell.column, cell.row))) return;
      if ((attributeOf(cell, "t") ?? "n") === "n") {
        column.hasNumbers = true;
        column.hasDays ||= !cell.formula && styles.isOfDays(attributeOf(cell, "s"));
      } else if (isText(cell) && !cell.formula) {
        const text = textOfCell(cell, xml, shared).trim();
        if (DIGIT.test(text)) column.texts.push(text);
      }
    },
  });
  const isScale = (text: string) => TWO_NUMBERS.test(text) && timeNumber(text) === null;
  const scales = new Set(changes.flatMap(({ column, value }) => (isScale(String(value)) ? column : [])));
  const ofDays = new Set([...columns].flatMap(([column, { texts }]) => (areDays(texts) ? column : [])));
  const unlike: [string, string][] = [];
  const like = changes.map((change): Change => {
    const { column: number, row, value } = change;
    const [kind, column] = [kindGiven(change), columns.get(number)];
    if (!kind || !column) return change;
    const { texts, hasNumbers, hasDays } = column;
    if (kind === "clock") {
      const isAmongScales = scales.has(number) || texts.some((text) => TWO_NUMBERS.test(text));
      // A time beside real ones would be left out of what counts them.
      return isAmongScales && !hasNumbers ? { ...change, format: "@" } : change;
    }
    if (!ofDays.has(number)) return change;
    const [day, clock] = [String(value).slice(0, 10), String(value).slice(10)];
    const text = hasDays ? null : dayLike(day, texts);
    if (text !== null) return { ...change, value: text + clock, format: "@" };
    const other = hasDays ? texts.find(beginsWithDay) : texts.at(-1);
    if (other) unlike.push([cellName(number, row), other]);
    return change;
  });
  return { changes: like, unlike };
}
