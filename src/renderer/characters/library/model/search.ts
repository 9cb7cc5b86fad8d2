import { forFinding } from "../../../../shared/values/index.ts";

/** For comparing. A Chinese input method may write Latin letters as wide as its own. */
export const folded = (text: string): string => forFinding(text.normalize("NFKC"));

const ARABIC_ARTICLE = /(?<= )ال(?=\p{L}{3})/gu;

/** Each word between two blanks, so that a word can be found from its start or as a whole. */
export const spaced = (text: string): string =>
  ` ${folded(text)
    .replace(/(?<=\p{L})-(?=\p{L})/gu, "")
    .replace(/[^\p{L}\p{N}+#]+/gu, " ")
    .trim()} `.replace(ARABIC_ARTICLE, "");

/** What may end a word of the same family, and how much of the word must stay. */
const ENDINGS: readonly (readonly [ending: RegExp, rest: number])[] = [
  [/(?:ing|ers?|ors?|ed|ies)$/, 4],
  [/(?:es|s)$/, 3],
  [/[ey]$/, 4],
  [/(?:ون|ين|ات|ه|ة|ي)$/, 3],
];

function stemOf(word: string): string {
  const [ending] =
    ENDINGS.find(([tried, rest]) => tried.test(word) && word.replace(tried, "").length >= rest) ?? [];
  return ending ? word.replace(ending, "") : word;
}

const HAN = /\p{Script=Han}/u;

/**
 * Chinese is written without blanks, so its words are told apart by the browser's dictionary. A single character
 * beside whole words is mostly "do" or "write", and would find anything.
 */
function wordsOf(query: string): string[] {
  const words = spaced(query).split(" ").filter(Boolean);
  if (!HAN.test(query)) return words;
  const segmenter = new Intl.Segmenter("zh", { granularity: "word" });
  const parts = words.flatMap((word) => [...segmenter.segment(word)].map(({ segment }) => segment));
  const whole = parts.filter(({ length }) => length > 1);
  return whole.length > 0 ? whole : parts;
}

export interface Searchable {
  /** The words that name it. */
  readonly searchWords: string;
  /** What it is about. */
  readonly searchText: string;
}

type Matches = (item: Searchable, word: string) => boolean;

const isIn = (text: string, word: string) => text.includes(HAN.test(word) ? word : ` ${stemOf(word)}`);

/** From the strictest on. The first by which anything has all words of the search decides. */
const GRADES: readonly Matches[] = [
  ({ searchWords }, word) => searchWords.includes(` ${word} `),
  ({ searchWords }, word) => isIn(searchWords, word),
  ({ searchWords, searchText }, word) => isIn(searchWords, word) || isIn(searchText, word),
];

/** Of a whole sentence the word counts that the fewest have: "write my resume" is about the resume. */
export function search<Item extends Searchable>(items: readonly Item[], query: string): Item[] {
  const words = wordsOf(query);
  for (const matches of GRADES) {
    const found = items.filter((item) => words.every((word) => matches(item, word)));
    if (found.length > 0) return found;
  }
  const [, named] = GRADES;
  const byWord = words.map((word) => items.filter((item) => named?.(item, word)));
  return byWord.filter(({ length }) => length > 0).sort((one, other) => one.length - other.length)[0] ?? [];
}
