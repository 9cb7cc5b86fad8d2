import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { hasChinese } from "../look.ts";

/** What changes as one: a Chinese character, or a figure or a word with the raised digits behind it. */
const UNIT =
  /\p{Nd}+(?:[.,٫٬]\p{Nd}+)*(?:[%‰٪]|[⁺⁻]?\p{No}+)?|\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}])+(?:[⁺⁻]?\p{No}+)?|./gsu;

/** Fewer that both texts have in common may do so by chance, and would cut the new one into shreds. */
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

/** Wherever it stands, it may be any other, which "[1]" or "m2" is not. */
export const isNumberAlone = (words: string) => /^[\p{N}\s.,–-]*$/u.test(words);

export const unitsOf = (text: string): readonly string[] => text.match(UNIT) ?? [];

/** The 2 of "m2" is often raised, and no other 2. */
const asKnown = (units: readonly string[]): readonly string[] =>
  units.map((unit, index) =>
    /^\p{N}/u.test(unit) &&
    /[\p{L}\p{M}]$/u.test(units[index - 1] ?? "") &&
    !hasChinese(units[index - 1] ?? "")
      ? `\0${unit}`
      : unit,
  );

const lengthOf = (units: readonly string[]) => units.join("").length;

function differencesOf(before: readonly string[], after: readonly string[], at: number): Difference[] {
  const { start, end } = sameEnds(asKnown(before), asKnown(after));
  const [old, fresh] = [before.slice(start, before.length - end), after.slice(start, after.length - end)];
  return old.length || fresh.length ? changesBetween(old, fresh, at + lengthOf(before.slice(0, start))) : [];
}

function sameEnds(one: ArrayLike<string>, other: ArrayLike<string>): { start: number; end: number } {
  const most = Math.min(one.length, other.length);
  let [start, end] = [0, 0];
  while (start < most && one[start] === other[start]) start += 1;
  while (end < most - start && one[one.length - 1 - end] === other[other.length - 1 - end]) end += 1;
  return { start, end };
}

function changesBetween(old: readonly string[], fresh: readonly string[], at: number): Difference[] {
  const { inOld, inFresh, length } = mostInBoth(asKnown(old), asKnown(fresh));
  if (!length) return [{ at, removed: old.join(""), added: fresh.join("") }];
  const kept = old.slice(inOld, inOld + length).join("");
  const before = changesBetween(old.slice(0, inOld), fresh.slice(0, inFresh), at);
  const restAt = at + lengthOf(old.slice(0, inOld + length));
  const behind = changesBetween(old.slice(inOld + length), fresh.slice(inFresh + length), restAt);
  const [last, next] = [before.at(-1), behind[0]];
  if (!last || !next || isWorthKeeping(kept, last, next)) return [...before, ...behind];
  const joined = {
    at: last.at,
    removed: last.removed + kept + next.removed,
    added: last.added + kept + next.added,
  };
  return [...before.slice(0, -1), joined, ...behind.slice(1)];
}

export interface Kept {
  /** Its place in the old text, and in the new one. */
  readonly from: number;
  readonly to: number;
  readonly length: number;
}

/** What both texts share, also where it has moved. */
export function stretchesInBoth(before: string, after: string): Kept[] {
  const kept: Kept[] = [];
  const [gone, added]: [Unit[], Unit[]] = [[], []];
  let [from, to] = [0, 0];
  for (const one of [...differences(before, after), { at: before.length, removed: "", added: "" }]) {
    kept.push({ from, to, length: one.at - from });
    to += one.at - from;
    gone.push(...unitsAt(one.at, one.removed), GONE);
    added.push(...unitsAt(to, one.added), ADDED);
    [from, to] = [one.at + one.removed.length, to + one.added.length];
  }
  for (;;) {
    const [old, fresh] = [gone, added].map((all) => all.map(({ text }) => text)) as [string[], string[]];
    const { inOld, inFresh, length, letters } = mostInBoth(old, fresh);
    const [first, last, other] = [gone[inOld], gone[inOld + length - 1], added[inFresh]];
    if (letters < LEAST_KEPT_LETTERS || !first || !last || !other) return kept;
    kept.push({ from: first.start, to: other.start, length: last.end - first.start });
    gone.splice(inOld, length, GONE);
    added.splice(inFresh, length, ADDED);
  }
}

interface Unit {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

/** Between stretches that don't belong together. */
const [GONE, ADDED]: readonly [Unit, Unit] = [
  { text: "", start: 0, end: 0 },
  { text: "\n\n", start: 0, end: 0 },
];

export function unitsAt(place: number, text: string): Unit[] {
  const units = unitsOf(text);
  let end = place;
  return asKnown(units).map((known, index) => {
    const start = end;
    end += units[index]?.length ?? 0;
    return { text: known, start, end };
  });
}

/** Signs such as "=" say as much as a letter. */
export const lettersIn = (text: string) => text.match(/[\p{L}\p{N}\p{S}]/gu)?.length ?? 0;

const isOfBlanks = ({ removed, added }: Difference) => !(removed + added).trim();

/** A short stretch is by chance the same where much is new, but not between two figures. */
function isWorthKeeping(kept: string, before: Difference, next: Difference): boolean {
  const letters = lettersIn(kept);
  if (letters >= LEAST_KEPT_LETTERS) return true;
  // An address is read as a whole. A figure that only gets blanks around it has not changed.
  if (!/\s|\p{sc=Han}/u.test(kept) && ![before, next].some(isOfBlanks)) return false;
  const sizes = [before, next].map(sizeOf);
  return letters > Math.min(...sizes) && letters * 3 > Math.max(...sizes);
}

/** How much of it is new: of "colour" and "color" a letter. */
function sizeOf({ removed, added }: Difference): number {
  const { start, end } = sameEnds(removed, added);
  return Math.max(...[removed, added].map((text) => lettersIn(text.slice(start, text.length - end))));
}

/** The stretch with the most letters, since a formula has many signs between few of them, and the blanks around it. */
function mostInBoth(old: readonly string[], fresh: readonly string[]) {
  let most = { inOld: 0, inFresh: 0, length: 0, letters: 0 };
  const lettersUpTo = [0];
  for (const unit of old) lettersUpTo.push((lettersUpTo.at(-1) ?? 0) + lettersIn(unit));
  // For each place of the new text, how many units up to there also end at this place of the old one.
  let lengths: number[] = [];
  for (const [index, unit] of old.entries()) {
    const before = lengths;
    lengths = fresh.map((other, place) => (other === unit ? (before[place - 1] ?? 0) + 1 : 0));
    for (const [place, length] of lengths.entries()) {
      const letters = (lettersUpTo[index + 1] ?? 0) - (lettersUpTo[index + 1 - length] ?? 0);
      if (letters > most.letters || (letters === most.letters && letters && length > most.length))
        most = { inOld: index + 1 - length, inFresh: place + 1 - length, length, letters };
    }
  }
  return most;
}
