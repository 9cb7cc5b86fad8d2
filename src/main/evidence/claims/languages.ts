import { withoutLinks } from "./source-urls.ts";

const SCRIPTS = [/\p{Script=Han}/gu, /\p{Script=Arabic}/gu, /\p{Script=Latin}/gu];
const MAX_READ_CHARS = 20_000;
const MAX_SHORT_WORD = 3;

/**
 * Whether a text is written in other letters than its source. Then it translates it, and that the source lacks its words
 * and names says nothing.
 */
export function isInOtherScript(text: string, source: string): boolean {
  const countOf = (letters: RegExp, words: string) => words.match(letters)?.length ?? 0;
  const [script] = SCRIPTS.toSorted((a, b) => countOf(b, text) - countOf(a, text));
  if (!script || !source || countOf(script, text) === 0) return false;
  const words = wordsOfPage(source);
  return countOf(script, words) * 5 < countOf(/\p{L}/gu, words);
}

/** The same for languages that share their letters: the short words of one stand in every longer text of it. */
export function isInOtherLanguage(text: string, source: string): boolean {
  if (isInOtherScript(text, source)) return true;
  const shortWords = (words: string) =>
    (words.toLowerCase().match(/\p{Script=Latin}+/gu) ?? []).filter((word) => word.length <= MAX_SHORT_WORD);
  const known = new Set(shortWords(wordsOfPage(source)));
  const used = shortWords(text);
  return used.filter((word) => known.has(word)).length * 3 < used.length;
}

const wordsOfPage = (source: string) =>
  withoutLinks(source.slice(0, MAX_READ_CHARS)).replace(/<[^<>]*>/g, " ");
