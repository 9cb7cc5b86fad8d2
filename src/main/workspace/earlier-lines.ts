import { decodeText, looksLikeText } from "../base/index.ts";
import { merge, replacementsIn } from "./merge.ts";

/**
 * The text as it was settled where it had the marks of a conflict: of the lines between them, those that have stayed were there
 * before. Null where somebody has put something together from them.
 */
export function withoutConflicts(text: Buffer, after: Buffer): Buffer | null {
  const lines = linesOf(text);
  const conflicts = conflictsIn(lines);
  if (conflicts.length === 0) return text;
  const known = new Set(lines);
  const settled = replacementsIn(lines, linesOf(after))?.filter((change) =>
    conflicts.some(({ from, to }) => change.from < to && change.to > from),
  );
  if (!settled?.every((change) => change.lines.every((line) => known.has(line)))) return null;
  return bufferOf(merge(lines, settled, []));
}

/** Whether it has the marks of a conflict, with nothing between them that is in none of these texts: git has put that together. */
export function hasConflictOf(text: Buffer, sides: readonly Buffer[]): boolean {
  const lines = linesOf(text);
  const conflicts = conflictsIn(lines);
  const known = new Set(conflicts.length > 0 ? sides.flatMap(linesOf) : []);
  const isKnown = (line: string) => /^(?:<{7}|\|{7}|={7}|>{7})/.test(line) || known.has(line);
  return conflicts.some(({ from, to }) => lines.slice(from, to).every(isKnown));
}

/** Whether a file that goes back to this content loses lines that an earlier text had and that still stand there. */
export function wouldLose(content: Buffer, after: Buffer, earlier: Buffer): boolean {
  if (![content, after, earlier].every((text) => looksLikeText(decodeText(text)))) return false;
  const [left, standing] = [content, after].map((text) => new Set(linesOf(text).map((line) => line.trim())));
  return linesOf(earlier).some(
    (line) => line.trim() && standing?.has(line.trim()) && !left?.has(line.trim()),
  );
}

const conflictsIn = (lines: readonly string[]) =>
  lines.flatMap((line, from) => {
    const end = /^<{7} /.test(line) ? lines.findIndex((one, at) => at > from && /^>{7} /.test(one)) : -1;
    return end < 0 ? [] : { from, to: end + 1 };
  });

/** One character for each byte: whatever the encoding is, it stays. */
const linesOf = (text: Buffer): string[] => text.toString("latin1").split("\n");
const bufferOf = (lines: readonly string[] | null): Buffer | null =>
  lines && Buffer.from(lines.join("\n"), "latin1");
