import { oneLine } from "../../../shared/values/index.ts";
import { type TableRow, writePart } from "../document-parts.ts";
import { HEAD_ROWS, headRowsIn } from "./table-head.ts";

let areOursLeftOut = false;
/** For the whole run of the program. Whoever compares files would take what we write into many of them for theirs. */
export function leaveOutOurWords(): void {
  areOursLeftOut = true;
}

let isForUser = false;
/** For the whole run too. The user sees what has changed: neither our words nor Markdown, and a table by its cells. */
export function writeForUser(): void {
  leaveOutOurWords();
  isForUser = true;
}

export const isWrittenForUser = (): boolean => isForUser;

/** What Markdown, or a model, needs. The user sees `plain` in its place. */
export const marked = (text: string, plain = ""): string => (isForUser ? plain : text);

/** Notes, marks and headings for the reader. All of them pass through here, and the rest of a text is the file's own. */
export const ourWords = (text: string): string => (areOursLeftOut ? "" : text);

let isAdviceLeftOut = false;
/** For the whole run too. Whoever only judges what a long file is about gets little of it, and would get nothing but advice. */
export function leaveOutAdvice(): void {
  isAdviceLeftOut = true;
}

export const isReadToJudge = (): boolean => isAdviceLeftOut;

/** How far to trust a text, and what to do about it. In its place there may be a short `mark`. */
export const advice = (text: string, mark = ""): string => ourWords(isAdviceLeftOut ? mark : text);

export const joinParts = (parts: readonly string[]): string => parts.filter(Boolean).join("\n\n");

/** Empty without lines. */
export const titledPart = (heading: string, lines: readonly string[]): string =>
  lines.length > 0 ? [ourWords(heading), ...lines].join("\n") : "";

type Rows = readonly (readonly (string | undefined)[])[];

/** Rows may be ragged and have holes. Empty when no cell has a text. */
export const markdownTable = (rows: Rows): string => tableOf(rows, true);

/** Its first row would be taken for a head. */
export const markdownTableWithoutHead = (rows: Rows): string => tableOf(rows, false);

/**
 * Each line begins with the place of its first cell, as in "A12: | Ann | 3 |". Whoever writes a cell names its row, and the
 * table has none for empty ones.
 */
export const sheetTable = (
  rows: Rows,
  numbers: readonly number[],
  sheet: string,
  formulasOf: (row: number) => TableRow["formulas"],
): string =>
  isForUser
    ? tablePart(rows, true, sheet, (index) => ({
        number: numbers[index] ?? 0,
        formulas: formulasOf(numbers[index] ?? 0),
      }))
    : tableOf(rows, true, (index) => ourWords(`A${numbers[index]}: `));

/** In one with two columns, the first one says what stands in the second. */
const NAMED_COLUMNS = 3;

function tablePart(
  rows: Rows,
  hasHead: boolean,
  sheet = "",
  placeOf = (index: number): Omit<TableRow, "cells"> => ({ number: index + 1 }),
): string {
  const filled = rows.flatMap((row, index) =>
    isFilled(row) ? { ...placeOf(index), cells: Array.from(row, (cell = "") => oneLine(cell)) } : [],
  );
  if (filled.length === 0) return "";
  const isWide = hasHead && filled.some(({ cells }) => cells.filter(Boolean).length >= NAMED_COLUMNS);
  const heads = isWide ? headRowsIn(filled.slice(0, HEAD_ROWS).map(({ cells }) => cells)) : [];
  return writePart({ sheet, heads, rows: filled });
}

function tableOf(rows: Rows, hasHead: boolean, placeOf = (_index: number) => ""): string {
  if (isForUser) return tablePart(rows, hasHead);
  const width = rows.reduce((widest, row) => (isFilled(row) ? Math.max(widest, row.length) : widest), 0);
  const line = (cellAt: (column: number) => string) =>
    `| ${Array.from({ length: width }, (_, column) => cellAt(column)).join(" | ")} |`;
  // A line break in a cell would end its row, and a bar would begin another cell.
  // Blanks to write in keep their room, as in "8月  日".
  const written = (cell = "") =>
    cell
      .trim()
      .replace(/\s+/g, (gap) => (/^[ \u3000]+$/.test(gap) ? gap : " "))
      .replaceAll("|", "\\|");
  const lines = rows.flatMap((row, index) =>
    isFilled(row) ? placeOf(index) + line((column) => written(row[column])) : [],
  );
  if (lines.length === 0) return "";
  const head = hasHead ? lines.shift() : line(() => "");
  return [head, line(() => "---"), ...lines].join("\n");
}

const isFilled = (row: Rows[number]) => row.some((cell) => cell?.trim());
