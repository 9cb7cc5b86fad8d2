/*
 * A Chinese name may go on as its surname beside another word, as in "老周", or as one sign of the given name, as in "强哥". Only a
 * reader tells these from "四周" and "加强".
 */
import { distinct, withUsualLetters } from "../../../shared/values/index.ts";
import { shortList } from "../short-list.ts";

const DICTIONARY = new Intl.Segmenter("zh", { granularity: "word" });
const NAME = /^\p{sc=Han}{2,4}$/u;
/** A longer row of signs is a sentence. */
const NAMES = /(?<!\p{sc=Han})\p{sc=Han}{1,16}(?!\p{sc=Han})/gu;
/** With a title, as in "周建国先生". Of a company's name, two signs are known, and one stands in many words. */
const MOST_SIGNS_OF_PERSON = 6;
/** Recognised signs may stand apart. */
const BLANK_BETWEEN_SIGNS = /(?<=\p{sc=Han}) (?=\p{sc=Han})/gu;
const CLAUSE = /[\p{L}\p{M}\p{N}]+/gu;
const MOST_SHOWN_BESIDE = 3;
/** An ordinary word, such as "大", stands beside more. */
const MOST_BESIDE = 12;
const MAX_LISTED = 200;

/** Of two signs: one alone stands in many words. */
export const givenNameOf = (name: string): string | undefined =>
  NAME.test(name) && name.length > 2 ? name.slice(-2) : undefined;

/** Most words that are no names stand in the dictionary, or begin with one that does. */
export const looksLikeName = (text: string): boolean =>
  NAME.test(text) && Array.from(DICTIONARY.segment(text))[0]?.segment.length === 1;

/** All that may still tell of the names in a text. */
export const partsOfNames = (text: string): string[] =>
  distinct(
    (text.match(NAMES) ?? []).flatMap((name) => {
      const least = name.length > MOST_SIGNS_OF_PERSON ? 2 : 1;
      const signs = [...name];
      return signs.flatMap((_, start) =>
        signs.slice(start + least - 1).map((_, more) => signs.slice(start, start + least + more).join("")),
      );
    }),
  );

/**
 * Where these parts stand, with the signs around them: those with the fewest places first, and each sign that stands before or
 * behind one once. Those that stand beside many are left out, unless `isSecret`.
 */
export function placesOfParts(
  parts: readonly string[],
  texts: Iterable<string>,
  isSecret: boolean,
): string[] {
  const found = new Map(parts.map((part) => [part, { beside: new Set<string>(), shown: [] as string[] }]));
  const longest = Math.max(0, ...parts.map(({ length }) => length));
  for (const text of longest ? texts : [])
    for (const [signs] of withUsualLetters(text).replace(BLANK_BETWEEN_SIGNS, "").matchAll(CLAUSE))
      for (let at = 0; at < signs.length; at += 1) {
        let end = Math.min(signs.length, at + longest);
        while (end > at && !found.has(signs.slice(at, end))) end -= 1;
        const places = found.get(signs.slice(at, end));
        if (!places) continue;
        const sides = [`${signs.charAt(at - 1)}-`, `-${signs.charAt(end)}`];
        if (sides.some((side) => !places.beside.has(side)))
          places.shown.push(signs.slice(Math.max(0, at - MOST_SHOWN_BESIDE), end + MOST_SHOWN_BESIDE));
        for (const side of sides) places.beside.add(side);
        at = end - 1;
      }
  const shown = Array.from(found.values(), (places) => places.shown)
    .filter(({ length }) => isSecret || length <= MOST_BESIDE)
    .sort((one, other) => one.length - other.length);
  return shortList(distinct(shown.flat()), isSecret ? MAX_LISTED : MOST_BESIDE);
}
