import { oneLine } from "../../../shared/values/index.ts";

let areOursLeftOut = false;
/** For the whole run of the program. Whoever compares files would take what we write into many of them for theirs. */
export function leaveOutOurWords(): void {
  areOursLeftOut = true;
}

/** Notes, marks and headings for the reader. All of them pass through here, and the rest of a text is the file's own. */
export const ourWords = (text: string): string => (areOursLeftOut ? "" : text);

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
export const sheetTable = (rows: Rows, numbers: readonly number[]): string =>
  tableOf(rows, true, (index) => ourWords(`A${numbers[index]}: `));

function tableOf(rows: Rows, hasHead: boolean, placeOf = (_index: number) => ""): string {
  const width = rows.reduce((widest, row) => (isFilled(row) ? Math.max(widest, row.length) : widest), 0);
  const line = (cellAt: (column: number) => string) =>
    `| ${Array.from({ length: width }, (_, column) => cellAt(column)).join(" | ")} |`;
  // A line break in a cell would end its row, and a bar would begin another cell.
  const written = (cell = "") => oneLine(cell).replaceAll("|", "\\|");
  const lines = rows.flatMap((row, index) =>
    isFilled(row) ? placeOf(index) + line((column) => written(row[column])) : [],
  );
  if (lines.length === 0) return "";
  const head = hasHead ? lines.shift() : line(() => "");
  return [head, line(() => "---"), ...lines].join("\n");
}

const isFilled = (row: Rows[number]) => row.some((cell) => cell?.trim());
