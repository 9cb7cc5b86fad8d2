import { decodeText, looksLikeText } from "../../base/index.ts";
import { type Replacement, replacementsIn } from "../merge.ts";

/** What a formatter changes is none. */
const WORD =
  /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]|(?:(?![\p{sc=Han}\p{sc=Hira}\p{sc=Kana}])[\p{L}\p{M}\p{N}])+/gu;

function wordsOf(content: Buffer): string[] {
  const text = decodeText(content);
  return looksLikeText(text) ? (text.match(WORD) ?? []) : [];
}

const countWords = (changes: readonly Replacement[]): number =>
  changes.reduce((sum, { lines }) => sum + lines.length, 0);

/**
 * Whether a text was written by something that had read it before another one `saved` it, and knows nothing of that: most of the
 * words that came then are missing in their places. Who has seen them may change them, but leaves some.
 */
export function isPassedOver(found: Buffer, saved: Buffer, written: Buffer): boolean {
  if (saved.equals(written)) return false;
  const before = wordsOf(found);
  const [theirs, own] = [saved, written].map((text) => replacementsIn(before, wordsOf(text)));
  if (!theirs || !own) return false;
  const missing = theirs.filter((one) => {
    const inPlace = own.filter(({ from, to }) => from <= one.to && to >= one.from);
    if (inPlace.length === 0) return true;
    const words = new Set(inPlace.flatMap(({ lines }) => lines));
    const kept = one.lines.filter((word) => words.has(word)).length;
    // A single word may have been typed to its end, or set to another value.
    return one.lines.length > 1 && kept < one.lines.length / 2;
  });
  return countWords(missing) > countWords(theirs) / 2;
}
