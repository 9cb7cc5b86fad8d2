/* Finds names word by word, whatever stands between the words, and in each way in which their letters are written. */
import {
  behindPreposition,
  distinct,
  forFinding,
  forSearch,
  usualLettersOf,
  withUsualLetters,
} from "../../../shared/values/index.ts";
import { shortList } from "../short-list.ts";

export interface Found {
  readonly phrase: string;
  readonly start: number;
  readonly end: number;
}

const WORD = /\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}\p{N}])+/gu;
const WITHIN_WORD = /^(?:(?!\p{sc=Han})[\p{L}\p{M}\p{N}]){2}$/u;
/** A shorter one begins too many others, as "Ann" does "annual". */
export const LEAST_LETTERS_OF_PART = 5;
/** Some parts hold a whole picture as one word. */
const MOST_LETTERS_OF_PART = 60;
/** Two letters stand in most words. */
const LEAST_LETTERS_WITHIN = 3;
const MAX_LONGER_WORDS = 12;

export const wordsOf = (text: string): string[] => withUsualLetters(text).toLowerCase().match(WORD) ?? [];
export const spelled = (text: string) => wordsOf(text).join(" ");
export const isWithinWord = (text: string, at: number) => WITHIN_WORD.test(text.slice(at - 1, at + 1));

/**
 * How words may hide in others: `words` with an ending at most, `joined` as in "FeeAnnLee", and `anywhere` as in
 * "feeannlee", which may as well be another's name.
 */
export type Hiding = "words" | "joined" | "anywhere";
export type Finder = (text: string, hiding?: Hiding) => Found[];

interface Phrase {
  readonly words: readonly string[];
  /** As `forFinding` gives them. */
  readonly letters: readonly string[];
}

/** "Ann" is not in "planned". A translation has thousands of phrases, too many for one pattern. */
export function finderOf(phrases: Iterable<string>): Finder {
  const byFirst = new Map<string, Phrase[]>();
  /** As they stand within one word. */
  const joined = new Map<string, string>();
  for (const phrase of phrases) {
    const words = wordsOf(phrase);
    const letters = words.map(forFinding);
    const [first] = letters;
    if (first) byFirst.set(first, [...(byFirst.get(first) ?? []), { words, letters }]);
    const asOne = letters.join("");
    if (asOne.length <= MOST_LETTERS_OF_PART) joined.set(asOne, words.join(" "));
  }
  for (const all of byFirst.values()) all.sort((one, other) => other.words.length - one.words.length);
  return (stored, hiding = "words") => {
    const { letters: text, placeOf } = usualLettersOf(stored);
    const words = Array.from(text.matchAll(WORD), ({ 0: word, index }) => ({
      ...{ word, start: index },
      letters: forFinding(word),
    }));
    const found: Found[] = [];
    for (let at = 0; at < words.length; at += 1) {
      const { word = "", start = 0, letters = "" } = words[at] ?? {};
      const isExact = (phrase: Phrase) =>
        phrase.words.every((one, index) => words[at + index]?.word.toLowerCase() === one);
      // "schon" is no "schön", while a name is the same with its accents and without.
      const isSame = (phrase: Phrase) =>
        phrase.letters.every((one, index) => words[at + index]?.letters === one) &&
        (!/^\p{Ll}/u.test(word) || isExact(phrase));
      const here = byFirst.get(letters)?.filter(isSame) ?? [];
      const longest = here.filter((phrase) => phrase.words.length === here[0]?.words.length);
      const whole = (longest.find(isExact) ?? longest[0])?.words;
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
    return found.map((one) => ({ ...one, ...placeOf(one) }));
  };
}

/** As before the "L" of "FeeLee", and between letters and figures. */
const isBoundary = (word: string, at: number) =>
  at === 0 ||
  at === word.length ||
  /[\p{Ll}\p{N}]\p{Lu}|\p{L}\p{N}|\p{N}\p{L}/u.test(word.slice(at - 1, at + 1));

/** The letters of a word as `forFinding` gives them, with their places in it, and its end. */
function lettersOf(word: string): { readonly letters: string; readonly places: readonly number[] } {
  const same = forSearch(word);
  const places = Array.from(same, (_, at) => at).filter((at) => forFinding(same.charAt(at)));
  return { letters: places.map((at) => same.charAt(at)).join(""), places: [...places, word.length] };
}

/** "Kesslers" has an ending, and a mail's address its names in one word. "ordered" is no "Order" with an ending. */
function partsOf(word: string, hiding: Hiding, phrases: ReadonlyMap<string, string>): Found[] {
  if (hiding === "words" && /^\p{Ll}/u.test(word)) return [];
  const { letters, places } = lettersOf(word);
  const found: Found[] = [];
  for (let at = 0; at <= (hiding === "words" ? 0 : letters.length - 1); at += 1)
    for (let to = Math.min(letters.length, at + MOST_LETTERS_OF_PART); to > at; to -= 1) {
      const phrase = phrases.get(letters.slice(at, to));
      if (!phrase) continue;
      const [start = 0, end = 0] = [places[at], places[to]];
      const isWhole = isBoundary(word, start) && isBoundary(word, end);
      const isLong = to - at >= LEAST_LETTERS_OF_PART;
      if (!(hiding === "joined" ? isBoundary(word, start) && (isWhole || isLong) : isLong || isWhole))
        continue;
      if (hiding === "words" && !isLong) continue;
      found.push({ phrase, start, end });
      at = to - 1;
      break;
    }
  return found;
}

/**
 * The words in which a name stands with more letters, as in "Salwas", or with another end, as in "Katarzyny", the closest first.
 * Whether "Annual" tells of Ann, only a reader knows. Those `known`, in small letters, are left out.
 */
export function longerWords(
  names: Iterable<string>,
  texts: Iterable<string>,
  known: ReadonlySet<string> = new Set(),
): string[] {
  /** With how many letters each form has beside the name. */
  const forms = new Map<string, number>();
  for (const name of names) {
    const letters = forFinding(wordsOf(name).join(""));
    if (letters.length >= LEAST_LETTERS_WITHIN) forms.set(behindPreposition(letters), 1).set(letters, 0);
  }
  const closestName = finderOfNamesLike([...names].filter((name) => wordsOf(name).length === 1));
  const found = new Map<string, number>();
  const seen = new Set<string>();
  for (const text of forms.size ? texts : [])
    for (const word of withUsualLetters(text.normalize("NFKC")).match(WORD) ?? []) {
      if (seen.has(word) || known.has(word.toLowerCase())) continue;
      seen.add(word);
      const more = lettersBeside(word, forms) || closestName(word);
      if (more) found.set(word, more);
    }
  const closest = [...found].sort(([, one], [, other]) => one - other).map(([word]) => word);
  return shortList(closest, MAX_LONGER_WORDS);
}

/** How many a word has beside the longest name in it; 0 where it has none. */
function lettersBeside(word: string, forms: ReadonlyMap<string, number>): number {
  const { letters, places } = lettersOf(word);
  for (let length = Math.min(letters.length, MOST_LETTERS_OF_PART); length > 0; length -= 1)
    for (let at = 0; at + length <= letters.length; at += 1) {
      const more = forms.get(letters.slice(at, at + length));
      if (more !== undefined && canBegin(word, places[at] ?? 0)) return letters.length - length + more;
    }
  return 0;
}

/**
 * Answers how many letters a word and the name most like it don't share; 0 where none is. They begin alike, and share at least
 * as many as they don't. Where a script has no capitals, too many words begin alike.
 */
function finderOfNamesLike(names: Iterable<string>): (word: string) => number {
  const byBeginning = new Map<string, string[]>();
  for (const name of [...names].map(forFinding)) {
    const beginning = name.slice(0, Math.floor(name.length / 2) + 1);
    byBeginning.set(beginning, [...(byBeginning.get(beginning) ?? []), name]);
  }
  return (word) => {
    if (!/^\p{Lu}/u.test(word)) return 0;
    const letters = forFinding(word);
    const different = Array.from(letters, (_, at) => byBeginning.get(letters.slice(0, at + 1)) ?? [])
      .flat()
      .map((name) => ({ shared: lettersShared(letters, name), all: letters.length + name.length }))
      .filter(({ shared, all }) => 3 * shared >= all)
      .map(({ shared, all }) => all - 2 * shared);
    return different.length ? Math.min(...different) : 0;
  };
}

/** How many letters stand in both, in the same order. */
function lettersShared(one: string, other: string): number {
  let counts: number[] = Array(other.length + 1).fill(0);
  for (const letter of one) {
    const next = [0];
    for (const [at, same] of [...other].entries())
      next.push(letter === same ? (counts[at] ?? 0) + 1 : Math.max(counts[at + 1] ?? 0, next[at] ?? 0));
    counts = next;
  }
  return counts.at(-1) ?? 0;
}

/** With a capital, where its script has any: "planned" has no Ann. */
const canBegin = (word: string, at: number) =>
  /^\p{Lo}/u.test(word.slice(at)) || (/^\p{Lu}/u.test(word.slice(at)) && isBoundary(word, at));

/** What has more capital letters is a sentence. */
const MOST_INITIALS = 6;
const FIRST_LETTER = /(?<![\p{L}\p{M}\p{N}])(?!\p{Ll}|\p{sc=Han})\p{L}/gu;

/** What may be the initials of these names, as "J. H.", "J.H." and "JH" are of "Juan Hernández". */
export function initialsOf(names: Iterable<string>, texts: Iterable<string>): string[] {
  const rows = [...names].flatMap((name) => {
    const letters = withUsualLetters(name).match(FIRST_LETTER) ?? [];
    if (letters.length > MOST_INITIALS) return [];
    return letters.slice(0, -1).map((letter, at) => {
      // Without capitals, letters that stand together are a word.
      const least = /\p{Lo}/u.test(letter) ? 1 : 0;
      return `${letter}(?:[.\\s\\p{Pd}]{${least},3}[${letters.slice(at + 1).join("")}])+`;
    });
  });
  if (!rows.length) return [];
  const initials = new RegExp(`(?<![\\p{L}\\p{M}])(?:${rows.join("|")})(?![\\p{L}\\p{M}])`, "gu");
  return distinct(Array.from(texts).flatMap((text) => withUsualLetters(text).match(initials) ?? []));
}
