import { diffArrays } from "diff";
import { decodeText, looksLikeText } from "../base/index.ts";
import { MAX_EDIT_LENGTH } from "./line-diff.ts";

/** The lines from `from` up to `to` became these. */
export interface Replacement {
  readonly from: number;
  to: number;
  readonly lines: string[];
}

type MergeLines = (base: string[], one: string[], other: string[]) => string[] | null;

const mergeLines: MergeLines = (base, one, other) =>
  merge(base, replacementsIn(base, one), replacementsIn(base, other));

/** What two have made of a text, in one. Null where both have written to the same lines, and for what is no text. */
export const mergeTexts = (before: Buffer, one: Buffer, other: Buffer): Buffer | null =>
  mergeBy(mergeLines, before, one, other);

/** The same where each line is sure to stand in its place: of several like ones in a row nobody knows which is new. */
export const mergeSurely = (before: Buffer, one: Buffer, other: Buffer): Buffer | null =>
  mergeBy(
    (...texts) => {
      const merged = mergeLines(...texts);
      const [base, ones, others] = texts;
      const fromEnd = mergeLines(base.toReversed(), ones.toReversed(), others.toReversed());
      return fromEnd?.toReversed().join("\n") === merged?.join("\n") ? merged : null;
    },
    before,
    one,
    other,
  );

function mergeBy(mergeLines: MergeLines, before: Buffer, one: Buffer, other: Buffer): Buffer | null {
  if (![before, one, other].every((content) => looksLikeText(decodeText(content)))) return null;
  // One character for each byte: whatever the encoding is, it stays.
  const texts = [before, one, other].map((content) => content.toString("latin1"));
  // A program that saves a file anew may change every line end in it, and none of the lines.
  // Where one has both, as when a command has added a line, they belong to the lines.
  const endOf = texts.some(hasBothEnds) ? () => "\n" : lineEndOf;
  const [end = "\n", ...ends] = texts.map(endOf);
  const [base = [], ones = [], others = []] = texts.map((text) => text.split(endOf(text)));
  const merged = mergeLines(base, ones, others);
  return merged && Buffer.from(merged.join(ends.find((newer) => newer !== end) ?? end), "latin1");
}

const lineEndOf = (text: string): string => (text.includes("\r\n") ? "\r\n" : "\n");
const hasBothEnds = (text: string): boolean => text.includes("\r\n") && /(?<!\r)\n/.test(text);

/** Null where it takes too long to find them. */
export function replacementsIn(base: string[], other: string[]): Replacement[] | null {
  const changes = diffArrays(base, other, { maxEditLength: MAX_EDIT_LENGTH });
  if (!changes) return null;
  const found: Replacement[] = [];
  let at = 0;
  let isOpen = false;
  for (const { added, removed, value } of changes) {
    const from = at;
    if (!added) at += value.length;
    if ((added || removed) && !isOpen) found.push({ from, to: at, lines: [] });
    isOpen = added || removed;
    const last = found.at(-1);
    if (!isOpen || !last) continue;
    last.to = at;
    if (added) last.lines.push(...value);
  }
  return found;
}

/** The lines of a change, without an addition that the other one's change right before it has as well. */
function linesBeside(last: Replacement | undefined, { from, to, lines }: Replacement): readonly string[] {
  if (last?.to !== from) return lines;
  const isSame = (some: readonly string[], others: readonly string[]) =>
    some.length === others.length && some.every((line, index) => line === others[index]);
  if (from === to && isSame(lines, last.lines.slice(-lines.length))) return [];
  const { length } = last.lines;
  return last.from === last.to && isSame(last.lines, lines.slice(0, length)) ? lines.slice(length) : lines;
}

export function merge(
  base: readonly string[],
  one: readonly Replacement[] | null,
  other: readonly Replacement[] | null,
): string[] | null {
  if (!one || !other) return null;
  const merged: string[] = [];
  let at = 0;
  let last: Replacement | undefined;
  for (const next of [...one, ...other].sort((a, b) => a.from - b.from || a.to - b.to)) {
    if (JSON.stringify(next) === JSON.stringify(last)) continue;
    // Of two additions in one place nobody knows which comes first.
    if (next.from < at || (next.from === last?.from && next.to === last.to)) return null;
    merged.push(...base.slice(at, next.from), ...linesBeside(last, next));
    at = next.to;
    last = next;
  }
  return [...merged, ...base.slice(at)];
}
