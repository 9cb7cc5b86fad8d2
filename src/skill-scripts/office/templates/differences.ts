import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";

/** What changes as one: a Chinese character, a figure, a word. */
const UNIT = /\d+(?:[.,]\d+)*[%‰]?|\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}])+|./gsu;

/** Fewer that both texts have in common stay so by chance, and would cut the new one into shreds. */
export const LEAST_KEPT_LETTERS = 8;

export interface Difference {
  readonly at: number;
  readonly removed: string;
  readonly added: string;
  /** What only adds words may have to stand behind a footnote or a comment, instead of before it. */
  readonly behind?: Element;
}

/** What becomes of the text that a pattern has found. */
export type ChangesOf = (match: RegExpMatchArray, replacement: string) => readonly Difference[];

export const plainChanges: ChangesOf = ([text], replacement) => differences(text, replacement);

/** No text has them. They stand around words of a new one that are to look different, until these are in the file. */
export const SIGNS = /[\u{10E000}-\u{10EFFF}]/gu;

/** Each is a thing of its own, which Word may keep apart from the words around it. */
const BOX = /([☐□☑☒])/;

/**
 * What became of a text, without what stays at its start, at its end and in long stretches between. What is `kept` stays
 * also where all around it is new, unless it stands there twice.
 */
export function differences(before: string, after: string, kept: readonly string[] = []): Difference[] {
  const plain = after.replace(SIGNS, "");
  if (plain !== after) return withSigns(differences(before, plain, kept), after);
  for (const words of kept) {
    const [old, fresh] = [before, after].map((text) => partsAround(words, text));
    if (!old || !fresh) continue;
    const others = kept.filter((one) => one !== words);
    const start = old[0].length + words.length;
    return [
      ...differences(old[0], fresh[0], others),
      ...differences(old[1], fresh[1], others).map((one) => ({ ...one, at: one.at + start })),
    ];
  }
  const [old, fresh] = [before.split(BOX), after.split(BOX)];
  if (old.length !== fresh.length) return differencesOf(unitsOf(before), unitsOf(after), 0);
  let at = 0;
  return old.flatMap((part, index) => {
    at += part.length;
    return differencesOf(unitsOf(part), unitsOf(fresh[index] ?? ""), at - part.length);
  });
}

/** Signs come in where they belong, and the words that stay do so between them too. */
function withSigns(changes: readonly Difference[], after: string): Difference[] {
  const places = Array.from(
    after.matchAll(SIGNS),
    ({ 0: sign, index }, count) => index - count * sign.length,
  );
  const lengthOfSigns = (isBefore: (place: number) => boolean) => 2 * places.filter(isBefore).length;
  const signed = (start: number, end: number) =>
    after.slice(
      start + lengthOfSigns((place) => place < start),
      end + lengthOfSigns((place) => place <= end),
    );
  let moved = 0;
  const written = changes.map((one) => {
    const start = one.at + moved;
    const end = start + one.added.length;
    moved += one.added.length - one.removed.length;
    return { start, end, moved, change: { ...one, added: signed(start, end) } };
  });
  const isKept = (place: number) => written.every(({ start, end }) => place < start || place > end);
  const alone = [...new Set(places.filter(isKept))].map((place) => {
    const before = written.findLast(({ end }) => end < place);
    return { at: place - (before?.moved ?? 0), removed: "", added: signed(place, place) };
  });
  return [...written.map(({ change }) => change), ...alone].sort((one, other) => one.at - other.at);
}

function partsAround(words: string, text: string): [string, string] | null {
  const places = text.matchAll(wholeWords(words));
  const [first, second] = [...places];
  return first && !second ? [text.slice(0, first.index), text.slice(first.index + words.length)] : null;
}

export const wholeWords = (words: string) =>
  new RegExp(`(?<![\\p{L}\\p{N}])${escapeRegExp(words)}(?![\\p{L}\\p{N}])`, "gu");

export const unitsOf = (text: string): readonly string[] => text.match(UNIT) ?? [];

const lengthOf = (units: readonly string[]) => units.join("").length;

function differencesOf(before: readonly string[], after: readonly string[], at: number): Difference[] {
  const most = Math.min(before.length, after.length);
  let [start, end] = [0, 0];
  while (start < most && before[start] === after[start]) start += 1;
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  const [old, fresh] = [before.slice(start, before.length - end), after.slice(start, after.length - end)];
  const from = at + lengthOf(before.slice(0, start));
  const { inOld, inFresh, length } = longestInBoth(old, fresh);
  const kept = old.slice(inOld, inOld + length).join("");
  if (kept.replace(/[^\p{L}\p{N}]/gu, "").length < LEAST_KEPT_LETTERS)
    return old.length || fresh.length ? [{ at: from, removed: old.join(""), added: fresh.join("") }] : [];
  const [oldRest, freshRest] = [old.slice(inOld + length), fresh.slice(inFresh + length)];
  return [
    ...differencesOf(old.slice(0, inOld), fresh.slice(0, inFresh), from),
    ...differencesOf(oldRest, freshRest, from + lengthOf(old) - lengthOf(oldRest)),
  ];
}

function longestInBoth(old: readonly string[], fresh: readonly string[]) {
  let longest = { inOld: 0, inFresh: 0, length: 0 };
  // For each place of the new text, how many units up to there also end at this place of the old one.
  let lengths: number[] = [];
  for (const [index, unit] of old.entries()) {
    const before = lengths;
    lengths = fresh.map((other, place) => (other === unit ? (before[place - 1] ?? 0) + 1 : 0));
    for (const [place, length] of lengths.entries())
      if (length > longest.length)
        longest = { inOld: index + 1 - length, inFresh: place + 1 - length, length };
  }
  return longest;
}
