/*
 * A Chinese name may go on as its surname beside another word, as in "老周", or as one sign of the given name, as in "强哥". Only a
 * reader tells these from "四周" and "加强".
 */
import { distinct, withUsualLetters } from "../../../shared/values/index.ts";
import { shortList } from "../short-list.ts";
import { arabicOf } from "../word/typed-numbers.ts";
import { differences } from "./differences.ts";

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
const MAX_LISTED = 200;
/** They may as well be no names. */
const MAX_LISTED_OF_PHRASES = 5;

/** Of two signs: one alone stands in many words. */
export const givenNameOf = (name: string): string | undefined =>
  NAME.test(name) && name.length > 2 ? name.slice(-2) : undefined;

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

/** Signs of a text, with a part of a name from `at` on, and the signs that it has `beside` it. */
interface Place {
  readonly signs: string;
  readonly at: number;
  readonly beside: readonly string[];
}

function findParts(parts: readonly string[], texts: Iterable<string>): ReadonlyMap<string, Place[]> {
  const found = new Map(parts.map((part): [string, Place[]] => [part, []]));
  const longest = Math.max(0, ...parts.map(({ length }) => length));
  for (const text of longest ? texts : [])
    for (const [clause] of withUsualLetters(text).replace(BLANK_BETWEEN_SIGNS, "").matchAll(CLAUSE))
      for (let at = 0; at < clause.length; at += 1) {
        let end = Math.min(clause.length, at + longest);
        while (end > at && !found.has(clause.slice(at, end))) end -= 1;
        const places = found.get(clause.slice(at, end));
        if (!places) continue;
        const start = Math.max(0, at - MOST_SHOWN_BESIDE);
        const signs = clause.slice(start, end + MOST_SHOWN_BESIDE);
        places.push({
          signs,
          at: at - start,
          beside: [`${clause.charAt(at - 1)}-`, `-${clause.charAt(end)}`],
        });
        at = end - 1;
      }
  return found;
}

/**
 * Where these parts stand, with the signs around them: those with the fewest places first, and each sign that stands before or
 * behind one once.
 */
export function placesOfParts(parts: readonly string[], texts: Iterable<string>): string[] {
  const places = Array.from(findParts(parts, texts).values(), (all) => {
    const seen = new Set<string>();
    return all.filter(({ beside }) => {
      const isNew = beside.some((sign) => !seen.has(sign));
      for (const sign of beside) seen.add(sign);
      return isNew;
    });
  });
  const rarestFirst = places.sort((one, other) => one.length - other.length).flat();
  return shortList(distinct(rarestFirst.map(({ signs }) => signs)), MAX_LISTED);
}

/**
 * The most telling places of short phrases that were replaced, which may be names. Where a word changed, such as "合同" or
 * "高峰", nothing is told unless its signs also stand outside of other words.
 */
export function placesOfPhrases(
  changes: Readonly<Record<string, string>>,
  texts: Iterable<string>,
): string[] {
  const phrases = Object.entries(changes)
    .filter(([old]) => NAME.test(old))
    .map(([old, fresh]) => ({
      isWord: isWord(old) || differences(old, fresh).every(({ removed }) => isWord(removed)),
      parts: partsOfNames(old).filter((part) => !fresh.includes(part) && !arabicOf(part)),
    }));
  const found = findParts(distinct(phrases.flatMap(({ parts }) => parts)), texts);
  const places = phrases.flatMap(({ isWord, parts }) => {
    const own = parts
      .map((part) => mostFrequent(found.get(part) ?? [], part.length > 1 ? 1 : MAX_LISTED_OF_PHRASES))
      .sort((one, other) => one.length - other.length)
      .flat();
    return isWord && own.every(isInWord) ? [] : own;
  });
  const tellingFirst = [...places.filter((one) => !isInWord(one)), ...places.filter(isInWord)];
  return distinct(tellingFirst.map(({ signs }) => signs)).slice(0, MAX_LISTED_OF_PHRASES);
}

const wordAt = (signs: string, at: number): string => DICTIONARY.segment(signs).containing(at)?.segment ?? "";
const isWord = (signs: string): boolean => signs.length > 1 && wordAt(signs, 0) === signs;
const isInWord = ({ signs, at }: Place): boolean => wordAt(signs, at).length > 1;

/** One for each sign that stands beside a part most often: "老刘" is the same in all its places. */
function mostFrequent(places: readonly Place[], most: number): Place[] {
  const counts = new Map<string, number>();
  for (const sign of places.flatMap(({ beside }) => beside))
    if (sign !== "-") counts.set(sign, (counts.get(sign) ?? 0) + 1);
  const [sign] = [...counts].reduce((one, other) => (other[1] > one[1] ? other : one), ["-", 0]);
  const first = places.find(({ beside }) => beside.includes(sign));
  if (!first || !most) return [];
  return [
    first,
    ...mostFrequent(
      places.filter(({ beside }) => !beside.includes(sign)),
      most - 1,
    ),
  ];
}
