import { type SmallPlace, writtenSmall } from "../small-signs/index.ts";

interface Place {
  readonly text: string;
  readonly left: number;
  readonly right: number;
  readonly y: number;
  readonly fontSize: number;
}

/** It stands higher or lower than the larger text that it touches, which is the one at the position `base`. */
export interface SmallText {
  readonly place: SmallPlace;
  readonly base: number;
}

type SmallTexts = readonly (SmallText | null)[];

// In font sizes of the larger text.
const MAX_GAP = 0.15;
const MIN_SHIFT = 0.1;
const MAX_SIZE = 0.85;
/** Smaller words go on beside the large first letter of a paragraph. */
const MIN_SIZE_OF_WORDS = 0.45;
/** Enough of what stands before to tell a word from a sign. */
const WORD_LENGTH = 10;

/**
 * Null for those of `texts` that are not small, or stand in line with others. In line, the small ones of 10⁻³, aₙ and ¹²C would
 * make another number. `isApart` tells which ones belong to something else than the larger text beside them.
 */
export function smallTexts<Text extends Place>(
  texts: readonly Text[],
  isApart: (text: Text, beside: Place) => boolean = () => false,
): SmallTexts {
  const result: (SmallText | null)[] = [];
  let base = 0;
  let [end, start] = [0, 0];
  for (const [at, text] of texts.entries()) {
    const [level, last, small] = [texts[base], texts[at - 1], result.at(-1)];
    const isNear = (place: number) => Math.abs(text.left - place) <= MAX_GAP * (level?.fontSize ?? 0);
    // What stands above may begin where what stands below does, as in SO₄²⁻.
    const touches = isNear(end) || (small && isNear(start));
    const place = level && last && touches && /\S$/.test(last.text) ? placeBeside(text, level) : null;
    if (!level || !place || isApart(text, { ...level, right: end })) {
      result.push(null);
      [base, end] = [at, text.right];
      continue;
    }
    if (small?.place !== place) start = isNear(end) ? end : start;
    end = Math.max(end, text.right);
    result.push({ place, base });
  }
  for (const [at, text] of texts.entries())
    if (!result[at])
      for (const small of beforeIts(text, at)) result[small.at] = { place: small.place, base: at };
  return result;

  /** A word before a number, such as a currency, says the same in line with it. */
  function beforeIts(level: Text, at: number) {
    const own: { at: number; place: SmallPlace }[] = [];
    let { left } = level;
    for (let position = at - 1; position >= 0 && /^[\p{L}√]/u.test(level.text); position--) {
      const text = texts[position];
      const touches =
        text && /\S$/.test(text.text) && Math.abs(left - text.right) <= MAX_GAP * level.fontSize;
      const place = touches && !result[position] && !isApart(text, level) && placeBeside(text, level);
      if (!place) break;
      own.push({ at: position, place });
      left = text.left;
    }
    const isWord = /\p{L}{2}/u.test(own.map((small) => texts[small.at]?.text).join(""));
    return isWord ? [] : own;
  }
}

function placeBeside(text: Place, level: Place): SmallPlace | null {
  const size = text.fontSize / level.fontSize;
  const rise = (level.y - text.y) / level.fontSize;
  const isSmall = size <= MAX_SIZE && (size >= MIN_SIZE_OF_WORDS || !/\p{L}/u.test(text.text));
  // Brackets and signs of sums may be tall, and what stands beside them is no power of theirs.
  const isTall = /[\p{Ps}\p{Sm}]$/u.test(level.text) && !/^\d+$/.test(text.text) && level.text !== "√";
  if (!isSmall || isTall || !text.text.trim() || Math.abs(rise) < MIN_SHIFT || Math.abs(rise) >= 1)
    return null;
  return rise > 0 ? "sup" : "sub";
}

/** Whether the text at a position and the one before it are a small text and its larger one, or stand beside the same. */
export function isOfOneBefore(smalls: SmallTexts, at: number): boolean {
  const [before, base] = [smalls[at - 1], smalls[at]?.base ?? at];
  return base < at || before?.base === base;
}

/** Small texts of one place are written as one, in the place of the first. */
export function withSmallWritten(texts: readonly string[], smalls: SmallTexts): string[] {
  const result = [...texts];
  let before = "";
  for (let first = 0; first < texts.length; ) {
    const small = smalls[first];
    let end = first + 1;
    while (small && smalls[end]?.place === small.place && smalls[end]?.base === small.base) end++;
    if (small) {
      const written = writtenSmall(small.place, texts.slice(first, end).join(""), before);
      result.splice(first, end - first, written, ...Array<string>(end - first - 1).fill(""));
    }
    before = (before + result[first]).slice(-WORD_LENGTH);
    first = end;
  }
  return result;
}
