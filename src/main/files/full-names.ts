/*
 * People and firms mostly have two words for a name, and few other pairs of words stand in two papers. So these show that both may tell of
 * the same person, in any language.
 */
import { crc32 } from "node:zlib";
import { withoutPrefixes } from "./excerpts.ts";

const WORDS = /[\p{L}\p{M}\p{N}]+/gu;
/** Chinese writes a name as one word. */
const WHOLE = /^\p{sc=Han}{3,4}$/u;
const HAN = /\p{sc=Han}+/gu;
/** Most scripts have no capitals. Arabic words of two letters are those for "of" and "from". */
const MAY_BE_NAME = /^(?!\p{sc=Arab}{2}$)(?:\p{Lu}|\p{Lo})[\p{L}\p{M}]/u;

const wordsIn = (line: string): string[] => line.match(WORDS) ?? [];
/** A list may have the family's name first. */
const pairOf = (one: string, other: string): number =>
  crc32([one.toLowerCase(), other.toLowerCase()].sort().join(" "));
const markOf = (word: string): number => crc32(word.toLowerCase());

/** Whatever may be one: people write their own notes without capitals. */
export function namesIn(text: string): number[] {
  return text.split(/[\n\f]+/).flatMap((line) => {
    const words = wordsIn(line);
    return words.flatMap((word, at) => [
      ...(at > 0 ? [pairOf(words[at - 1] ?? "", word)] : []),
      ...(WHOLE.test(word) ? [markOf(word)] : []),
    ]);
  });
}

/** Of a file that is called after somebody, that may be a single word. */
export function namesInTitle(title: string): number[] {
  const words = wordsIn(title);
  return words.length === 1 ? words.map(markOf) : namesIn(title);
}

/** What a text that the assistant has written may say of these, each as it stands there. */
export function namesToldIn(text: string): ReadonlyMap<number, string> {
  const told = text.split(/[\n\f]+/).flatMap((line) => {
    const words = wordsIn(line);
    const isName = (word = "") => MAY_BE_NAME.test(word);
    return words.flatMap((word, at) => {
      if (!isName(word)) return [];
      const next = words[at + 1] ?? "";
      return withoutPrefixes(word).flatMap((one): [number, string][] => [
        [markOf(one), word],
        ...(isName(next) ? [[pairOf(one, next), `${word} ${next}`] as [number, string]] : []),
      ]);
    });
  });
  const han = (text.match(HAN) ?? []).flatMap((run) =>
    [...run].flatMap((_sign, at) =>
      [2, 3, 4].map((length): [number, string] => {
        const name = run.slice(at, at + length);
        return [markOf(name), name];
      }),
    ),
  );
  return new Map([...told, ...han]);
}
