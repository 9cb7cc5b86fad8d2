import { diffArrays } from "diff";
import type { FileDiff } from "../../shared/channels/index.ts";
import { decodeText, isPlainText } from "../base/index.ts";

export type DiffLine = FileDiff["diff"][number];

const MAX_LINES = 5000;
/** Beyond it the search for the shortest way takes longer than anybody may wait for the main process. */
export const MAX_EDIT_LENGTH = 1500;

const TOO_LONG = /^\[File modified, \d+ lines total\]$/;

/** Every line once, in order; of a changed place the removed lines come first. */
export function diffLines(before: string, after: string): DiffLine[] {
  const oldLines = before.split("\n");
  const newLines = after.split("\n");
  if (oldLines.length > MAX_LINES || newLines.length > MAX_LINES) {
    return linesOf("ctx", [`[File modified, ${newLines.length} lines total]`]);
  }
  const changes = diffArrays(oldLines, newLines, { maxEditLength: MAX_EDIT_LENGTH });
  if (!changes) return replacedMiddle(oldLines, newLines);
  return changes.flatMap(({ added, removed, value }) => {
    // An empty text has no line that could come or go.
    if ((added && after === "") || (removed && before === "")) return [];
    if (added) return linesOf("add", value);
    return linesOf(removed ? "del" : "ctx", value);
  });
}

/** The lines of two contents, where null is a missing file; none for what is no text. */
export function compareContents(before: Buffer | null, after: Buffer | null): DiffLine[] {
  const [earlier = "", later = ""] = [before, after].map((content) => (content ? decodeText(content) : ""));
  return isPlainText(earlier) && isPlainText(later) ? diffLines(earlier, later) : [];
}

export function countChangedLines(diff: readonly DiffLine[]): FileDiff["stats"] {
  const count = (type: DiffLine["type"]) => diff.filter((line) => line.type === type).length;
  return { adds: count("add"), dels: count("del") };
}

/** The text after the change; null for a file that was too long to compare. */
export function textAfter(diff: readonly DiffLine[]): string | null {
  const lines = diff.flatMap(({ type, content }) => (type === "del" ? [] : [content]));
  return diff.length === 1 && TOO_LONG.test(lines[0] ?? "") ? null : lines.join("\n");
}

/** For files that have hardly a line in common: what lies between the same beginning and end. */
function replacedMiddle(oldLines: string[], newLines: string[]): DiffLine[] {
  const shorter = Math.min(oldLines.length, newLines.length);
  let start = 0;
  while (start < shorter && oldLines[start] === newLines[start]) start += 1;
  let end = 0;
  while (end < shorter - start && oldLines.at(-1 - end) === newLines.at(-1 - end)) end += 1;
  return [
    ...linesOf("ctx", oldLines.slice(0, start)),
    ...linesOf("del", oldLines.slice(start, oldLines.length - end)),
    ...linesOf("add", newLines.slice(start, newLines.length - end)),
    ...linesOf("ctx", oldLines.slice(oldLines.length - end)),
  ];
}

function linesOf(type: DiffLine["type"], lines: readonly string[]): DiffLine[] {
  return lines.map((content) => ({ type, content }));
}
