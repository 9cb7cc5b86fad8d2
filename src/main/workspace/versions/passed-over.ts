import { decodeText, looksLikeText } from "../../base/index.ts";
import { type Replacement, replacementsIn } from "../merge.ts";
import { piecesIn } from "../pieces.ts";

export function piecesOf(content: Buffer): string[] {
  const text = decodeText(content);
  return looksLikeText(text) ? piecesIn(text) : [];
}

/**
 * Whether a text was written by something that had read it as it was `found`, before somebody `saved` it, and knows nothing of
 * that: the changes that came then are undone in their places. What goes on from the saved text keeps them, or makes something
 * else of them. All three in pieces.
 */
export function isPassedOver(found: string[], saved: string[], written: string[]): boolean {
  // A program that writes a text anew leaves its beginning there for a while, or nothing at all.
  if (saved.every((piece, index) => piece === written[index])) return false;
  const next = replacementsIn(saved, written) ?? [];
  const back = (next.length > 0 && replacementsIn(saved, found)) || [];
  const undone = back.filter((change) => isMade(change, next, saved));
  // Both may have done the same in some places.
  return undone.length > 0 && undone.length >= back.length / 2 && !hasComeAlong(found, saved, written);
}

/** Whether most of what was new in the saved text is in the written one, wherever it stands there: rows that were added may be sorted since. */
function hasComeAlong(
  found: readonly string[],
  saved: readonly string[],
  written: readonly string[],
): boolean {
  const [before, then, now] = [found, saved, written].map(
    (pieces) => new Set(pieces.slice(1).map((piece, index) => `${pieces[index]} ${piece}`)),
  );
  const fresh = [...(then ?? [])].filter((pair) => !before?.has(pair));
  return fresh.filter((pair) => now?.has(pair)).length > fresh.length / 2;
}

/** Whether most of a change is in what has become of the text there. */
function isMade({ from, to, lines }: Replacement, next: readonly Replacement[], text: string[]): boolean {
  const inPlace = next.filter((one) => one.from <= to && one.to >= from);
  const written = inPlace.flatMap((one) => one.lines);
  const gone = text.slice(from, to).filter((piece, index) => {
    const isTaken = inPlace.some((one) => one.from <= from + index && one.to > from + index);
    // A word may have been typed to its end.
    return isTaken && !written.some((word) => word.startsWith(piece));
  });
  const come = lines.filter((piece) => {
    const index = written.indexOf(piece);
    if (index >= 0) written.splice(index, 1);
    return index >= 0;
  });
  return gone.length + come.length > (to - from + lines.length) / 2;
}
