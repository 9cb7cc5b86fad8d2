/*
 * "***、**、*分别表示在1%、5%、10%的水平上显著" and "0.85**和0.92**": stars that tell how sure a figure is. As emphasis, which
 * Markdown finds in some of them, they would be lost.
 */

const SIGNS = String.raw`[^\p{L}\p{N}*\n]+`;
/** Before the last one there may be "和" or "and". */
const LAST_SIGNS = String.raw`(?:${SIGNS}\p{L}{0,3}\s*|\p{L}{1,3})`;
/** In "***p<0.01，**p<0.05，*p<0.1" each star stands behind a comma and before a word, where no emphasis ends. */
const NOTE = String.raw`(?=[\p{L}\p{N}])[^*\n]+(?<![\p{L}\p{N}\s])\s*`;
const NEXT_NOTE = String.raw`(?=[\p{L}\p{N}])`;

const NOTES = [
  String.raw`\*{3}(?:${SIGNS}\*\*${LAST_SIGNS}\*|${NOTE}\*\*${NOTE}\*${NEXT_NOTE})`,
  String.raw`\*(?:${SIGNS}\*\*${LAST_SIGNS}\*{3}|${NOTE}\*\*${NOTE}\*{3}${NEXT_NOTE})`,
  // All stand behind figures.
  String.raw`(?<=\p{N})\*{1,3}(?:[^*\n]*\p{N}\*{1,3})+`,
].join("|");

const WORDS = String.raw`(?!\*)[^*\n]+`;
/** "**a**", "***a** b*" and "**a *b***". */
const EMPHASIS = [
  String.raw`(?<stars>\*{1,3})${WORDS}\k<stars>`,
  String.raw`\*{3}${WORDS}(?:\*\*${WORDS}\*|\*${WORDS}\*\*)`,
  String.raw`(?:\*\*${WORDS}\*|\*${WORDS}\*\*)${WORDS}\*{3}`,
].join("|");

/** Two that are no pair, and the last ones of their line. "**P*<0.05" has one before a symbol in italics. */
const LAST_NOTES = String.raw`(?!\*+\p{sc=Latin}+\*)(?:\*{2,3}[^*\n]+\*|\*[^*\n]+\*{2,3})(?![^*\n]*\*)`;

/** Emphasis is read too, so that no note begins at its end. */
const STARS = new RegExp(`(?<!\\*)(?:(${NOTES})|${EMPHASIS}|(${LAST_NOTES}))(?!\\*)`, "gu");

/** At the same length, with letters in place of these stars. */
export function maskNoteStars(text: string): string {
  let [end, isWithinOthers] = [0, false];
  return text.replace(STARS, (all, notes?: string, _emphasis?: string, last?: string, start = 0) => {
    isWithinOthers ||= text.slice(end, start).includes("*");
    end = start + all.length;
    return notes || (last && !isWithinOthers) ? all.replaceAll("*", "a") : all;
  });
}
