/* Finds names word by word, whatever stands between the words. */

export interface Found {
  readonly phrase: string;
  readonly start: number;
  readonly end: number;
}

const WORD = /\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}\p{N}])+/gu;
/** A shorter one begins too many others, as "Ann" does "annual". */
export const LEAST_LETTERS_OF_PART = 5;
/** Some parts hold a whole picture as one word. */
const MOST_LETTERS_OF_PART = 60;

export const wordsOf = (text: string): string[] => text.toLowerCase().match(WORD) ?? [];
export const spelled = (text: string) => wordsOf(text).join(" ");

/**
 * How words may hide in others: `words` with an ending at most, `joined` as in "FeeAnnLee", and `anywhere` as in
 * "feeannlee", which may as well be another's name.
 */
export type Hiding = "words" | "joined" | "anywhere";
export type Finder = (text: string, hiding?: Hiding) => Found[];

/** "Ann" is not in "planned". A translation has thousands of phrases, too many for one pattern. */
export function finderOf(phrases: Iterable<string>): Finder {
  const byFirst = new Map<string, string[][]>();
  /** As they stand within one word. */
  const joined = new Map<string, string>();
  for (const phrase of phrases) {
    const words = wordsOf(phrase);
    const [first] = words;
    if (first) byFirst.set(first, [...(byFirst.get(first) ?? []), words]);
    const asOne = words.join("");
    if (asOne.length <= MOST_LETTERS_OF_PART) joined.set(asOne, words.join(" "));
  }
  for (const all of byFirst.values()) all.sort((one, other) => other.length - one.length);
  return (text, hiding = "words") => {
    const words = Array.from(text.matchAll(WORD), ({ 0: word, index }) => ({ word, start: index }));
    const found: Found[] = [];
    for (let at = 0; at < words.length; at += 1) {
      const { word = "", start = 0 } = words[at] ?? {};
      const isSame = (one: string, index: number) => words[at + index]?.word.toLowerCase() === one;
      const whole = byFirst.get(word.toLowerCase())?.find((phrase) => phrase.every(isSame));
      if (whole) {
        const last = words[at + whole.length - 1];
        found.push({ phrase: whole.join(" "), start, end: last ? last.start + last.word.length : start });
        at += whole.length - 1;
        continue;
      }
      const isAddress = /^\S*@/.test(text.slice(start, start + 80));
      for (const part of partsOf(word, isAddress ? "anywhere" : hiding, joined))
        found.push({ ...part, start: start + part.start, end: start + part.end });
    }
    return found;
  };
}

/** As before the "L" of "FeeLee", and between letters and figures. */
const isBoundary = (word: string, at: number) =>
  at === 0 ||
  at === word.length ||
  /[\p{Ll}\p{N}]\p{Lu}|\p{L}\p{N}|\p{N}\p{L}/u.test(word.slice(at - 1, at + 1));

/** "Kesslers" has an ending, and a mail's address its names in one word. "ordered" is no "Order" with an ending. */
function partsOf(word: string, hiding: Hiding, phrases: ReadonlyMap<string, string>): Found[] {
  if (hiding === "words" && /^\p{Ll}/u.test(word)) return [];
  const lower = word.toLowerCase();
  const found: Found[] = [];
  for (let at = 0; at <= (hiding === "words" ? 0 : lower.length - 1); at += 1)
    for (let end = Math.min(lower.length, at + MOST_LETTERS_OF_PART); end > at; end -= 1) {
      const phrase = phrases.get(lower.slice(at, end));
      if (!phrase) continue;
      const isWhole = isBoundary(word, at) && isBoundary(word, end);
      const isLong = end - at >= LEAST_LETTERS_OF_PART;
      if (!(hiding === "joined" ? isBoundary(word, at) && (isWhole || isLong) : isLong || isWhole)) continue;
      if (hiding === "words" && !isLong) continue;
      found.push({ phrase, start: at, end });
      at = end - 1;
      break;
    }
  return found;
}
