import { distinct, forSearch, withoutVowelMarks } from "../../shared/values/index.ts";

/** From the first digit to the last Arabic letter, and the Latin ones with several accents. */
const ALPHABETS = [
  [0x30, 0x6ff],
  [0x1e00, 0x1eff],
] as const;

/** A search tells capitals, as `forSearch` doesn't. */
const keyOf = (letter: string) => `${letter === letter.toLowerCase()} ${forSearch(letter)}`;

/** By what they are compared as: the letters that people write for one another. */
const alike = new Map<string, string>();
function lettersLike(letter: string): string {
  if (alike.size === 0)
    for (const [first, last] of ALPHABETS)
      for (let code = first; code <= last; code++) {
        const one = String.fromCharCode(code);
        if (/[\p{L}\p{Nd}]/u.test(one)) alike.set(keyOf(one), (alike.get(keyOf(one)) ?? "") + one);
      }
  return alike.get(keyOf(letter)) ?? letter;
}

/** Whoever looks for one letter alone, or names several in brackets, means just these. */
const WORD = /\[(?:\\.|[^\]\\])*\]|\\.|[\p{L}\p{N}][\p{L}\p{M}\p{N}]+/gsu;

const inWords = (pattern: string, change: (word: string) => string): string =>
  pattern.replace(WORD, (part) => (/^[[\\]/.test(part) ? part : change(part.normalize("NFC"))));

/** A Mac may store "é" and "한" as several signs. */
const inBothForms = (letters: string): string[] =>
  distinct([...letters].flatMap((letter) => [letter, letter.normalize("NFD")]));

/** Any of its spellings, with or without the signs for vowels. */
function anyLike(letter: string): string {
  if (letter === "ss" || letter === "ß") return "(?:ss|ß)";
  const letters = lettersLike(letter);
  if (letters.length > 1 || /\p{sc=Arabic}/u.test(letter)) return `(?:[${letters}]\\p{M}*)`;
  const forms = inBothForms(letter);
  return forms.length > 1 ? `(?:${forms.join("|")})` : letter;
}

/**
 * A pattern that also finds a word as others write it: "احمد" for "أحمد", and "Jose" for "José". Letters of ASCII stay as they are,
 * since most searches are for code, and would take ten times as long.
 */
export const inOtherSpellings = (pattern: string): string =>
  inWords(pattern, (word) => withoutVowelMarks(word).replace(/[^\0-\x7f]/gu, anyLike));

/** The same for the names of files. */
export const namesInOtherSpellings = (pattern: string): string =>
  inWords(pattern, (word) =>
    word.replace(/[^\0-\x7f]/gu, (letter) => {
      const forms = inBothForms(lettersLike(letter));
      return forms.length > 1 ? `{${forms.join()}}` : letter;
    }),
  );

/** The same with all letters. Null for what is more than words, and where nothing else would be found. */
export function inAllSpellings(pattern: string): string | null {
  if (!/^[\p{L}\p{M}\p{N}\s.,:'’|@/_-]+$/u.test(pattern)) return null;
  const inAll = inWords(pattern, (word) => withoutVowelMarks(word).replace(/ss|./gsu, anyLike));
  return inAll === inOtherSpellings(pattern) ? null : inAll;
}
