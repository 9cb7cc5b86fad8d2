/* Finds a phrase as a reader would, however the letters, blanks and hyphens are stored that they see. */
import type { Element } from "@xmldom/xmldom";
import {
  escapeRegExp,
  type Stretch,
  usualLettersOf,
  withUsualLetters,
} from "../../../shared/values/index.ts";
import { SIGNS } from "./differences.ts";
import { linesOfParagraph, replaceInParagraph } from "./paragraphs.ts";
import { isWithinWord } from "./word-finder.ts";

/** Forms leave room by several blanks, of which a reader sees one. Those at a phrase's ends are meant as they are. */
const ROOM = /(?<=\S)\p{Zs}+(?=\S)/gu;

/** Nobody sees them, and they keep a number in order among Arabic words, with its sign and unit. */
export const SIGNS_OF_ORDER =
  /[\u202b\u202c]|[\u200e\u200f]{1,2}(?=\p{Nd}|[^\s\p{sc=Arabic}\p{sc=Hebrew}])|(?<=[^\p{L}\p{N}\s]|[٠-٩])\u200e/gu;
/** Within a phrase, whose escapes end in none. */
const MAY_HAVE_SIGNS =
  /(?<=[^\p{L}\p{N}\\]|\p{sc=Arabic}|\p{sc=Hebrew})(?=\p{Nd}|\\?[^\s\\\p{sc=Arabic}\p{sc=Hebrew}])|(?<=[^\p{L}\p{N}\s\\]|[٠-٩])(?=\s)/gu;
/** Within a phrase, an Arabic quotation may begin or end that is set from the right. */
const MARKS_WITHIN = /(?<=.)["«»„“”](?=.)/gsu;

/** The last one keeps the hours of a slide on one line. */
const HYPHENS = /[-\u2010\u2011]/g;

export const asRead = (text: string) =>
  text.replace(SIGNS_OF_ORDER, "").replace(ROOM, " ").replace(HYPHENS, "-");

/** For a regular expression with the flag "u", and for texts whose letters are those of the phrase. */
export const phrasePattern = (phrase: string): string =>
  escapeRegExp(phrase.replace(SIGNS_OF_ORDER, ""))
    .replace(MAY_HAVE_SIGNS, "[\\u200e\\u200f]{0,2}")
    .replace(MARKS_WITHIN, "[\\u202c\\u200e]{0,2}$&\\u202b?")
    .replace(ROOM, "\\p{Zs}+")
    .replace(HYPHENS, "[-\\u2010\\u2011]");

/** Behind a phrase: it is no part of the name in `{{name}}`. */
export const OUTSIDE_NAMES = String.raw`(?<!\{\{[^{}]*)`;

/** Finds where one of the phrases stands, whichever letters a text has for it. */
export function phraseFinder(phrases: readonly string[], flags = "gu"): (text: string) => Stretch[] {
  const usual = phrases.map(withUsualLetters).sort((one, other) => other.length - one.length);
  const pattern = new RegExp(`(?:${usual.map(phrasePattern).join("|")})(?!\\p{M})`, flags);
  return (text) => {
    const { letters, placeOf } = usualLettersOf(text);
    return Array.from(letters.matchAll(pattern), ({ 0: found, index }) =>
      placeOf({ start: index, end: index + found.length }),
    );
  };
}

const LETTERS_BEFORE = /[\p{L}\p{M}]*$/u;
const LETTERS_BEHIND = /^[\p{L}\p{M}]*/u;
const lengthOf = (letters: RegExp, text: string) => letters.exec(text)?.[0].length ?? 0;

/**
 * Whether the phrase at this place is a part of its new wording already, as "Ann Lee" is in "Ann Lee-Roe" once a list of changes
 * runs again. "Annex A" is not in "Annex Attached", but "Lee-Roe" is in "Lee-Roes": an ending is shorter than its word.
 */
export function isInNewWording(text: string, place: Stretch, wording: string, flags?: string): boolean {
  const fresh = wording.replace(SIGNS, "");
  const [old, whole] = [text.slice(place.start, place.end), fresh].map((one) =>
    asRead(withUsualLetters(one)).toLowerCase(),
  ) as [string, string];
  if (old === whole || !whole.includes(old)) return false;
  return phraseFinder(
    [fresh],
    flags,
  )(text).some(({ start, end }) => {
    if (start > place.start || end < place.end) return false;
    const [before, behind] = [text.slice(0, start), text.slice(end)];
    const isBegun =
      start === place.start ||
      !isWithinWord(text, start) ||
      lengthOf(LETTERS_BEFORE, before) < lengthOf(LETTERS_BEHIND, fresh);
    const isEnded =
      end === place.end ||
      !isWithinWord(text, end) ||
      lengthOf(LETTERS_BEHIND, behind) < lengthOf(LETTERS_BEFORE, fresh);
    return isBegun && isEnded;
  });
}

/** Between these, a phrase may go over lines and cells, or have marks of its own. */
const ENDS_OF_TEXTS = /[\t\n]|<\/?\d+>|^#+ /m;

/**
 * Writes the phrases with the letters that they are given with, where the file has others for them: all that looks for them
 * then finds them as they are. The text around them stays as it is stored.
 */
export function writeAsGiven(paragraphs: readonly Element[], phrases: readonly string[]): void {
  const lines = new Set(
    phrases.flatMap((phrase) => phrase.split(ENDS_OF_TEXTS)).filter((line) => line.trim()),
  );
  const given = new Map(Array.from(lines, (line) => [withUsualLetters(line), line]));
  const isUsual = [...given].every(([usual, line]) => usual === line);
  const find = phraseFinder([...lines]);
  for (const paragraph of lines.size ? paragraphs : []) {
    const text = linesOfParagraph(paragraph);
    if (isUsual && withUsualLetters(text) === text) continue;
    const stored = new Map<string, string>();
    for (const { start, end } of find(text)) {
      const found = text.slice(start, end);
      const usual = withUsualLetters(found);
      const fresh = given.get(usual) ?? usual;
      if (fresh !== found && !lines.has(found)) stored.set(found, fresh);
    }
    if (!stored.size) continue;
    const pattern = new RegExp([...stored.keys()].map(escapeRegExp).join("|"), "gu");
    replaceInParagraph(paragraph, pattern, ([found]) => stored.get(found) ?? null);
  }
}
