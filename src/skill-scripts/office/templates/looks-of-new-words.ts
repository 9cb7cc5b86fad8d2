/* Where a change goes over words that look different, a new word takes the look of the one that it replaces. */
import type { Element } from "@xmldom/xmldom";
import { type ChangesOf, type Difference, differences, SIGNS, unitsOf } from "./differences.ts";
import { childOf, linkAround, piecesAndBreaksOf, textOfPiece } from "./paragraphs.ts";

/** Parts changes where the look changes, as long as it is certain which new words stand for which old ones. */
export function partAtLooks(paragraph: Element, changesOf: ChangesOf): ChangesOf {
  let end = 0;
  const looks = piecesAndBreaksOf(paragraph).map((piece) => {
    const start = end;
    end += textOfPiece(piece).length;
    const format = childOf(piece.parentNode as Element, "rPr");
    return { start, end, look: `${linkAround(piece) ?? ""}${format ?? ""}` };
  });
  const hasOneLook = (from: number, to: number) =>
    new Set(looks.filter((one) => one.end > from && one.start < to).map(({ look }) => look)).size <= 1;
  return (match, replacement) =>
    changesOf(match, replacement).flatMap((one) => {
      const start = (match.index ?? 0) + one.at;
      // Marked words have their looks already.
      const isPlain = one.added.search(SIGNS) < 0 && !hasOneLook(start, start + one.removed.length);
      return isPlain ? partBy((from, to) => hasOneLook(start + from, start + to), one) : [one];
    });
}

function partBy(hasOneLook: (from: number, to: number) => boolean, one: Difference): readonly Difference[] {
  const [old, fresh] = [one.removed, one.added].map(stretchesOf);
  const shapeOf = (all: readonly Stretch[] = []) => JSON.stringify(all.map(({ kind }) => kind));
  if (!old || !fresh || shapeOf(old) !== shapeOf(fresh)) return [one];
  const parts: { at: number; removed: string; added: string }[] = [];
  let at = 0;
  for (const [index, { text }] of old.entries()) {
    const added = fresh[index]?.text ?? "";
    const last = parts.at(-1);
    if (last && hasOneLook(last.at, at + text.length)) {
      last.removed += text;
      last.added += added;
    } else parts.push({ at, removed: text, added });
    at += text.length;
  }
  return parts.flatMap((part) =>
    differences(part.removed, part.added).map((each) => ({ ...each, at: one.at + part.at + each.at })),
  );
}

interface Stretch {
  /** A sign stands for itself alone. */
  readonly kind: string;
  text: string;
}

/** Numbers and signs keep their order in another wording, and words between them may not. */
function stretchesOf(text: string): Stretch[] {
  const stretches: Stretch[] = [];
  for (const unit of unitsOf(text)) {
    const kind = /^\p{N}/u.test(unit) ? "number" : /[\p{L}\p{M}]/u.test(unit) ? "words" : unit;
    const last = stretches.at(-1);
    const isBlank = /^\s+$/.test(unit);
    if (last?.kind === "words" && (kind === "words" || isBlank)) last.text += unit;
    else stretches.push({ kind, text: unit });
  }
  return stretches;
}
