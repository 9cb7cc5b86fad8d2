import { distinct, escapeRegExp, forSearch } from "../../../shared/values/index.ts";
import { givenNameOf, partsOfNames, placesOfParts } from "../templates/chinese-names.ts";
import { patternsOfNumbers } from "../templates/grouped-numbers.ts";
import { initialsOf, longerWords } from "../templates/word-finder.ts";
import { plain, sameLetters } from "./plain-text.ts";

const wordsOfNames = (phrases: readonly string[]): string[] =>
  phrases.flatMap((phrase) => {
    const words = phrase.match(/[\p{L}\p{M}]+/gu) ?? [];
    return words.length > 1
      ? words.filter((word) => (word.length > 2 ? /[\p{Lu}\p{Lo}]/u : /^\p{Lu}\p{L}$/u).test(word))
      : [];
  });

/**
 * Single words of a name that stand by themselves, such as the surname or a Chinese given name alone, and the digits of a
 * telephone or account number in another grouping: whoever hides the whole means them.
 */
function findersOfParts(phrases: readonly string[]): [part: string, finder: RegExp][] {
  const numbers = phrases.flatMap((phrase): [string, RegExp][] => {
    const patterns = patternsOfNumbers(phrase);
    return patterns.length ? [[phrase, new RegExp(patterns.join("|"), "gu")]] : [];
  });
  const given = phrases.flatMap((phrase) => givenNameOf(plain(phrase)) ?? []);
  return [
    ...distinct([...wordsOfNames(phrases), ...given]).map((word): [string, RegExp] => [
      word,
      finderOf(word, given.includes(word)),
    ]),
    ...numbers,
  ];
}

/** A line end may part the words, and marks may stand on their letters. No blanks part Chinese words: there they may be `within` others. */
function finderOf(words: string, within: boolean): RegExp {
  const letters = [...sameLetters(plain(words))]
    .map((letter) => `${escapeRegExp(letter)}[\\p{M}\u0640]*`)
    .join("[\\s_\\p{Pd}\u00ad]*");
  // The number of a footnote touches a name.
  const other = /\p{N}/u.test(words) ? "[\\p{L}\\p{N}]" : "\\p{L}";
  return new RegExp(within ? letters : `(?<!${other})${letters}(?!${other})`, "giu");
}

export function partsIn(text: string, phrases: readonly string[]): Record<string, number> {
  const same = sameLetters(text);
  const counts = findersOfParts(phrases).map(
    ([part, finder]) => [part, same.match(finder)?.length ?? 0] as const,
  );
  return Object.fromEntries(counts.filter(([, count]) => count));
}

export const longerWordsIn = (texts: readonly string[], phrases: readonly string[]): string[] => {
  const parts = phrases.flatMap((phrase) => partsOfNames(plain(phrase)));
  return [
    ...placesOfParts(parts, texts),
    ...longerWords(wordsOfNames(phrases), texts),
    ...initialsOf(phrases, texts),
  ];
};

/** Whoever gets the copy reads its file's name first. */
export function toldByName(fileName: string, phrases: readonly string[]): { fileName?: string } {
  const whole = phrases.map((phrase) => finderOf(phrase, /\p{sc=Han}/u.test(phrase)));
  const name = fileName.normalize("NFD");
  const found = [...whole, ...findersOfParts(phrases).map(([, finder]) => finder)].flatMap((finder) =>
    Array.from(forSearch(name).matchAll(finder), ({ 0: words, index }) =>
      name.slice(index, index + words.length).normalize("NFC"),
    ),
  );
  const telling = distinct(found).filter(
    (one) => !found.some((other) => other !== one && other.includes(one)),
  );
  if (!telling.length) return {};
  return {
    fileName: `"${fileName}" itself tells what is to be black: ${telling.map((one) => `"${one}"`).join(", ")}. Unless these are other words there, give the copy a name without them.`,
  };
}
