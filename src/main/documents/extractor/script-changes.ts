/* Programs leave a little room between Chinese letters and others. Cells of two columns may stand as near to each other. */

import { linesOf } from "./pdf-tables.ts";
import { joined, overlap, type PlacedText } from "./placed-text.ts";

/** With the blanks at its ends, where the pen stood. */
export interface WrittenText extends PlacedText {
  readonly start: number;
  readonly end: number;
  /** It begins in another script right behind the one before it. */
  readonly changesScript: boolean;
}

type Line = readonly PlacedText[];

interface Change {
  readonly left: number;
  /** The text that it is in, if that is one. */
  readonly whole: PlacedText;
  readonly line: Line;
}

/** In font sizes. */
const MAX_SHIFT = 0.1;
/** In font sizes, between the cells of two columns that touch. */
const MOST_ROOM = 0.3;
/** Fewer may stand below each other by chance. */
const LEAST_CHANGES = 3;

/** Each text with those in other scripts behind it, unless the lines around show that a column begins there. */
export function withScriptsJoined(texts: readonly WrittenText[]): readonly WrittenText[] {
  const runs: WrittenText[][] = [];
  for (const text of texts)
    if (text.changesScript) runs.at(-1)?.push(text);
    else runs.push([text]);
  if (runs.length === texts.length) return texts;
  const partsOf = new Map<PlacedText, readonly WrittenText[]>(
    runs.map((parts) => [parts.reduce(withNext), parts]),
  );
  const lines = linesOf([...partsOf.keys()].filter(({ text }) => text.trim()));
  const changes = lines.flatMap((line) =>
    line.flatMap((whole) => (partsOf.get(whole) ?? []).slice(1).map(({ left }) => ({ left, whole, line }))),
  );
  return runs.flatMap((parts) => {
    const cells: WrittenText[] = [];
    for (const part of parts) {
      const last = cells.at(-1);
      if (last && !beginsColumn(part, changes, lines)) cells[cells.length - 1] = withNext(last, part);
      else cells.push(part);
    }
    return cells;
  });
}

const withNext = (text: WrittenText, next: WrittenText): WrittenText => ({
  ...text,
  ...joined(text, next, ""),
  end: next.end,
});

function beginsColumn(part: WrittenText, changes: readonly Change[], lines: readonly Line[]): boolean {
  const slack = MAX_SHIFT * part.fontSize;
  const own = changes.filter(({ left }) => Math.abs(left - part.left) <= slack);
  const isFree = (column: PlacedText) =>
    own.every(({ line, whole }) => !line.some((other) => other !== whole && overlap(other, column)));
  const isBesideColumn = lines.some((line) =>
    line.some((text, at) => {
      const before = line[at - 1];
      return before !== undefined && Math.abs(text.left - part.left) <= slack && isFree(before);
    }),
  );
  if (isBesideColumn || lines.some((line) => partsHeads(line, part, own, isFree))) return true;
  return (
    own.length >= LEAST_CHANGES &&
    !standBelowEachOther(
      own.map(({ whole }) => whole),
      slack,
    )
  );
}

/**
 * Heads that are centred need not begin where their columns do. Two stand on both sides of the change, and no other texts below
 * either. A text at the right edge of its column ends right before a head that begins the next one.
 */
function partsHeads(
  heads: Line,
  part: PlacedText,
  own: readonly Change[],
  isFree: (column: PlacedText) => boolean,
): boolean {
  const areRows = own.length > 1 && own.every(({ line }) => line.length > 1 && line.length < heads.length);
  const next = heads.findIndex(({ left }) => left >= part.left);
  const [before, head] = [heads[next - 1], heads[next]];
  if (!areRows || !before || !head || before.right > part.left || before.y >= part.y) return false;
  const room = own.map(({ whole }) => (head.left - whole.right) / part.fontSize);
  return isFree(before) && isFree(head) && room.some((gap) => gap < 0 || gap > MOST_ROOM);
}

/** By an edge, or the middle. */
const standBelowEachOther = (texts: readonly PlacedText[], slack: number): boolean =>
  [
    texts.map(({ left }) => left),
    texts.map(({ right }) => right),
    texts.map(({ left, right }) => (left + right) / 2),
  ].some((places) => Math.max(...places) - Math.min(...places) <= 2 * slack);
