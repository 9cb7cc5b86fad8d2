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

function tableOf(rows: Rows, hasHead: boolean): string {
  const filled = rows.filter((row) => row.some((cell) => cell?.trim()));
  const width = filled.reduce((widest, row) => Math.max(widest, row.length), 0);
  const line = (cellAt: (column: number) => string) =>
    `| ${Array.from({ length: width }, (_, column) => cellAt(column)).join(" | ")} |`;
  // A line break in a cell would end its row, and a bar would begin another cell.
  const written = (cell = "") => oneLine(cell).replaceAll("|", "\\|");
  const lines = filled.map((row) => line((column) => written(row[column])));
  const head = hasHead ? lines.shift() : line(() => "");
  return filled.length > 0 ? [head, line(() => "---"), ...lines].join("\n") : "";
}
