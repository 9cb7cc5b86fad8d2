/*
 * Whoever names a phrase types ' and " and -, and plain blanks, where a finished text has ’ and “ and –, tabs, wide, thin and
 * protected blanks, and soft hyphens. What a new wording repeats keeps the letters that the file has for it.
 */
import { withUsualLetters } from "../../../shared/values/index.ts";
import { stretchesInBoth, unitsOf } from "./differences.ts";
import { SIGNS_OF_ORDER } from "./phrases.ts";

/** What a finished text has in place of each typed sign. */
const TYPED_FOR: readonly (readonly [typed: string, stored: RegExp])[] = [
  [" ", /[\p{Zs}\t]+/gu],
  ["'", /[\u2018-\u201b]/g],
  ['"', /[\u201c-\u201f«»]/g],
  ["-", /\p{Pd}/gu],
];

/** The text as people type it. */
export const asPlain = (text: string): string =>
  TYPED_FOR.reduce((plain, [typed, stored]) => plain.replace(stored, typed), withUsualLetters(text));

/** A row of blanks is one, and an accent belongs to its letter. */
const SEEN = String.raw`(?:[\p{Zs}\t]+|[^]\p{M}*)`;
const UNSEEN = String.raw`(?:(?!\p{Bidi_Control})\p{Default_Ignorable_Code_Point})*`;
const SIGN = new RegExp(SEEN + UNSEEN, "gu");
const UNSEEN_AT_END = new RegExp(`${UNSEEN}$`, "u");

interface Sign {
  readonly start: number;
  readonly stored: string;
  readonly plain: string;
}

const signsOf = (text: string): Sign[] =>
  Array.from(text.matchAll(SIGN), ({ 0: stored, index }) => ({
    start: index,
    stored,
    plain: asPlain(stored),
  }));

/** Each stretch of a line that reads as these `plain` words, by the letters that the line has for it. */
export function storedIn(line: string, plain: string): string[] {
  const signs = signsOf(line);
  const placeOf = new Map<number, number>();
  let length = 0;
  for (const [place, sign] of signs.entries()) {
    placeOf.set(length, place);
    length += sign.plain.length;
  }
  placeOf.set(length, signs.length);
  const read = signs.map((sign) => sign.plain).join("");
  const found: string[] = [];
  for (let at = read.indexOf(plain); at >= 0; at = read.indexOf(plain, at + plain.length)) {
    const [first, end] = [placeOf.get(at), placeOf.get(at + plain.length)];
    if (first === undefined || end === undefined) continue;
    const stored = signs.slice(first, end).map((sign) => sign.stored);
    found.push(stored.join("").replace(UNSEEN_AT_END, ""));
  }
  return found;
}

/** One of these keeps "25 °C" on a line. */
const GAP = /^[\p{Zs}\u2010\u2011-]/u;
const TYPED = /^['"-]$/;
const OPENS = /(?:^|[\s\p{Ps}\p{Pd}])$/u;

/** A dash between figures is another one than the hyphen of a word. */
function useOf(sign: string, before: string): string {
  if (OPENS.test(before)) return `${sign} opens`;
  return sign === "-" && /\p{Nd}$/u.test(before) ? "- of figures" : sign;
}

/** Of a word beside a sign. */
const MOST_LETTERS = 20;

/** "25 °C" is too short to be known again where it has moved, but for what stands on both sides. */
function wordsAround(text: string, { start, stored }: Sign): string {
  const end = start + stored.length;
  const [before, behind] = [
    text.slice(Math.max(0, start - MOST_LETTERS), start),
    text.slice(end, end + MOST_LETTERS),
  ];
  return [unitsOf(before).at(-1), stored, unitsOf(behind)[0]].join("");
}

/**
 * The wording for a phrase that was found in another form: what stays of it or moves within it has the letters that were found.
 * Its new words get the quotation marks and dashes that the others have.
 */
export function withLettersAsFound(wording: string, phrase: string, found: string): string {
  if (found === phrase) return wording;
  const [named, own] = [phrase, found.replace(SIGNS_OF_ORDER, "")].map(signsOf) as [Sign[], Sign[]];
  if (named.length !== own.length || named.some(({ plain }, place) => plain !== own[place]?.plain))
    return wording;
  const storedFor = new Map(named.map(({ start }, place) => [start, own[place]?.stored ?? ""]));
  const gaps = new Map<string, string>();
  const uses = new Map<string, string>();
  for (const sign of named) {
    const stored = storedFor.get(sign.start) ?? "";
    if (GAP.test(sign.stored)) gaps.set(wordsAround(phrase, sign), stored);
    const isWide = sign.stored.length > 1 && stored.length === sign.stored.length;
    if (isWide || (TYPED.test(sign.stored) && !GAP.test(stored)))
      uses.set(useOf(sign.stored, phrase.slice(0, sign.start)), stored);
  }
  const whole = wording.indexOf(phrase);
  const kept = whole < 0 ? stretchesInBoth(phrase, wording) : [{ from: 0, to: whole, length: phrase.length }];
  const letterFor = (sign: Sign): string => {
    const { start, stored } = sign;
    const end = start + stored.length;
    const stretch = kept.find(({ to, length }) => to <= start && end <= to + length);
    const same = stretch && storedFor.get(stretch.from + start - stretch.to);
    // The room that a form leaves is for the new words beside it.
    const isRoom = GAP.test(stored) && (same?.length ?? 0) > stored.length;
    const isWithin = stretch && stretch.to < start && end < stretch.to + stretch.length;
    if (same && (isWithin || !isRoom)) return same;
    if (!GAP.test(stored) && !TYPED.test(stored)) return stored;
    return gaps.get(wordsAround(wording, sign)) ?? uses.get(useOf(stored, wording.slice(0, start))) ?? stored;
  };
  return signsOf(wording).map(letterFor).join("");
}
