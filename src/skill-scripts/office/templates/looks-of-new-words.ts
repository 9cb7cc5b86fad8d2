/*
 * Where a change goes over words that look different, a new word takes the look of the one that it replaces. Where nothing
 * tells which one that is, it looks like most of its line.
 */
import type { Element } from "@xmldom/xmldom";
import { type ChangesOf, type Difference, differences, SIGNS, unitsOf } from "./differences.ts";
import { childOf, linkAround, piecesAndBreaksOf, textOfPiece, usualOf } from "./paragraphs.ts";

/** Parts changes where the look changes, as long as it is certain which new words stand for which old ones. */
export function partAtLooks(
  paragraph: Element,
  changesOf: ChangesOf,
  inUsualLook: (words: string) => string,
): ChangesOf {
  let end = 0;
  const lookOf = (piece: Element) =>
    `${linkAround(piece) ?? ""}${childOf(piece.parentNode as Element, "rPr") ?? ""}`;
  const pieces = piecesAndBreaksOf(paragraph).map((piece) => {
    const [start, letters] = [end, textOfPiece(piece).length];
    end += letters;
    return { piece, letters, start, end, look: lookOf(piece) };
  });
  const most = usualOf(pieces);
  const usual = most && lookOf(most);
  const looksIn = (from: number, to: number) =>
    new Set(pieces.filter((one) => one.end > from && one.start < to).map(({ look }) => look));
  const hasOneLook = ({ at, removed }: Difference) => looksIn(at, at + removed.length).size <= 1;
  const text = pieces.map(({ piece }) => textOfPiece(piece)).join("");
  /** What looks like the letter there from that place on, where that letter stands out. */
  const standingOutAt = (letter: number, place: number) => {
    const first = pieces.find((one) => one.end > letter);
    const next = pieces.find((one) => one.start > letter && one.letters && one.look !== first?.look);
    return !first || first.look === usual ? null : text.slice(place, next?.start);
  };
  const partAtSigns = (one: Difference): readonly Difference[] => {
    const standing = standingOutAt(one.removed ? one.at : one.at - 1, one.at);
    if (standing === null) return [one];
    const isBehind = !standing && one.at < text.length;
    return isBehind ? [{ ...one, added: inUsualLook(one.added) }] : partAtSign(one, standing, inUsualLook);
  };
  return (match, replacement) =>
    changesOf(match, replacement).flatMap((one) => {
      // Marked words have their looks already.
      if (one.added.search(SIGNS) >= 0 || one.behind) return [one];
      const start = match.index ?? 0;
      return partAtSigns({ ...one, at: start + one.at })
        .flatMap((part) => (hasOneLook(part) ? part : partBy(hasOneLook, part)))
        .map((part) => (hasOneLook(part) ? part : { ...part, added: inUsualLook(part.added) }))
        .map((part) => ({ ...part, at: part.at - start }));
    });
}

/** Words that stand out up to a sign, such as "Note:", do so up to the same sign in another wording. */
function partAtSign(
  one: Difference,
  standing: string,
  inUsualLook: (words: string) => string,
): readonly Difference[] {
  const [, sign, blanks] = /(\p{P})(\s*)$/u.exec(standing) ?? [];
  const isOver = !/[^\p{P}\s]/u.test(standing.slice(one.removed.length));
  const count = standing.split(sign ?? "").length - 1;
  const parts = one.added.split(sign ?? "");
  if (!sign || !isOver || parts.length <= count) return [one];
  const end = parts.slice(0, count).join(sign).length + sign.length;
  const fresh = one.added.slice(0, end) + (blanks && /^\s*/.exec(one.added.slice(end))?.[0]);
  const [removed, added] = [one.removed.slice(standing.length), one.added.slice(fresh.length)];
  return removed
    ? [
        { ...one, removed: one.removed.slice(0, standing.length), added: fresh },
        { at: one.at + standing.length, removed, added },
      ]
    : [{ ...one, added: fresh + inUsualLook(added) }];
}

function partBy(hasOneLook: (part: Difference) => boolean, one: Difference): readonly Difference[] {
  const [old, fresh] = [one.removed, one.added].map(stretchesOf);
  const shapeOf = (all: readonly Stretch[] = []) => JSON.stringify(all.map(({ kind }) => kind));
  if (!old || !fresh || shapeOf(old) !== shapeOf(fresh)) return [one];
  const parts: { at: number; removed: string; added: string }[] = [];
  let at = one.at;
  for (const [index, { text }] of old.entries()) {
    const added = fresh[index]?.text ?? "";
    const last = parts.at(-1);
    if (last && hasOneLook({ ...last, removed: last.removed + text })) {
      last.removed += text;
      last.added += added;
    } else parts.push({ at, removed: text, added });
    at += text.length;
  }
  return parts.flatMap((part) =>
    differences(part.removed, part.added).map((each) => ({ ...each, at: part.at + each.at })),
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
