/*
 * What a prompt holds of a table that is too long for it. A program answers the questions on such a table, so the model
 * needs to know what is there rather than its first thousand rows.
 */

import { foldLongLines } from "../../shared/values/index.ts";
import { sharesOf } from "../base/index.ts";

/** In UTF-8 bytes, of the whole document. A short sheet, such as a summary, is shown whole. */
const MAX_OUTLINE_BYTES = 16_000;
/** Beside that, for what we say below a sheet, such as which cells are coloured: it pushes no row out. */
const MAX_NOTES_BYTES = 2000;
/** In lines: the head, the rule below it and a row. */
const LEAST_SHOWN = 3;
/** Of a block's room. The last rows often hold the sums. */
const END_SHARE = 0.2;
const SHEET = "## Sheet: ";
/** Between the two rows of a Markdown table that are its head and the rest. */
const RULE = /^\|(?: --- \|)+$/;
const SEPARATORS = [",", ";", "\t"];
const SAMPLED_CHARS = 100_000;
const SAMPLED_LINES = 50;
/** Of the sampled lines. Above its head an export may have a title. */
const MOST_LINES = 0.8;

export interface TableOutline {
  /** Each sheet with its first and last rows, and where the others stand. */
  readonly text: string;
  /** What stands before the first row that is left out. */
  readonly beginning: string;
}

/** Null for a text that is neither a workbook nor a table of lines, and for one with hardly any. */
export function tableOutline(text: string): TableOutline | null {
  const isWorkbook = text.startsWith(SHEET);
  if (!isWorkbook && !isDelimited(text)) return null;
  const blocks = isWorkbook ? text.split("\n\n") : [text];
  const sizes = (areNotes: boolean) =>
    blocks.map((block) =>
      (isWorkbook && block.startsWith("[")) === areNotes ? Buffer.byteLength(block) : 0,
    );
  const ofNotes = sharesOf(sizes(true), MAX_NOTES_BYTES);
  const shares = sharesOf(sizes(false), MAX_OUTLINE_BYTES).map(
    (share, index) => share + (ofNotes[index] ?? 0),
  );
  // Of the saved text, where long lines are folded.
  let line = 1;
  let start = 0;
  let end: number | undefined;
  const shown = blocks.map((block, index) => {
    const { first, left, last } = shortened(block.split("\n"), shares[index] ?? 0);
    const from = line + countLines(first);
    const to = from + countLines(left) - 1;
    if (left.length > 0) end ??= start + first.join("\n").length;
    start += block.length + 2;
    line = to + 1 + countLines(last) + 1;
    if (left.length === 0) return block;
    const rows = [...first, ...left, ...last].filter((row) => row.trim() && !RULE.test(row)).length;
    const gap = `[… ${rows} rows with the head, of which ${left.length} are not shown here: lines ${from} to ${to} of the whole text …]`;
    return [...first, gap, ...last].join("\n");
  });
  return end === undefined ? null : { text: shown.join("\n\n"), beginning: text.slice(0, end) };
}

const countLines = (lines: readonly string[]): number =>
  lines.length && foldLongLines(lines.join("\n")).split("\n").length;

/** As many of the first and the last lines as there is room for. */
function shortened(lines: readonly string[], bytes: number) {
  if (Buffer.byteLength(lines.join("\n")) <= bytes) return { first: lines, left: [], last: [] };
  const start = Math.max(LEAST_SHOWN, fitting(lines, (1 - END_SHARE) * bytes));
  const end = Math.max(start, lines.length - fitting(lines.toReversed(), END_SHARE * bytes));
  return { first: lines.slice(0, start), left: lines.slice(start, end), last: lines.slice(end) };
}

function fitting(lines: readonly string[], bytes: number): number {
  let [count, left] = [0, bytes];
  for (const line of lines) {
    left -= Buffer.byteLength(line) + 1;
    if (left < 0) break;
    count++;
  }
  return count;
}

/** Whether most lines have equally many fields. Lines of code and of other data end with a separator. */
function isDelimited(text: string): boolean {
  const lines = text
    .slice(0, SAMPLED_CHARS)
    .split("\n", SAMPLED_LINES)
    .map((line) => line.replace(/"[^"]*"/g, "x").replace(/[,;]\s*$/, ""));
  return SEPARATORS.some((separator) => {
    const counts = lines.map((line) => line.split(separator).length - 1).sort((one, other) => one - other);
    const usual = counts[Math.floor(counts.length / 2)] ?? 0;
    return usual > 0 && counts.filter((count) => count === usual).length >= MOST_LINES * SAMPLED_LINES;
  });
}
