/*
 * The agent reads "H₂O" and "10<sup>－5</sup>" where the file has a plain 2 that is lowered, and a plain －5 that is raised. It
 * names and writes such words as it reads them.
 */
import type { Element } from "@xmldom/xmldom";
import {
  type SmallPlace,
  withoutSmallSigns,
  withSmallTags,
  writtenSmall,
} from "../../../shared/small-signs/index.ts";
import { distinct, type Stretch } from "../../../shared/values/index.ts";
import { stretchesInBoth } from "./differences.ts";
import { childOf, piecesAndBreaksOf, textOfPiece } from "./paragraphs.ts";
import { phraseFinder } from "./phrases.ts";

interface Part {
  readonly place: SmallPlace | undefined;
  /** Where it begins in the file's text. */
  readonly start: number;
  stored: string;
}

const PLACES: Readonly<Record<string, SmallPlace>> = { superscript: "sup", subscript: "sub" };

function placeOf(piece: Element): SmallPlace | undefined {
  const format = childOf(piece.parentNode as Element, "rPr");
  return PLACES[(format && childOf(format, "vertAlign")?.getAttribute("w:val")) ?? ""];
}

function partsOf(paragraph: Element): Part[] {
  const parts: Part[] = [];
  let start = 0;
  for (const piece of piecesAndBreaksOf(paragraph)) {
    const [place, stored, last] = [placeOf(piece), textOfPiece(piece), parts.at(-1)];
    if (last && last.place === place) last.stored += stored;
    else parts.push({ place, start, stored });
    start += stored.length;
  }
  return parts;
}

/** What the agent reads, and the file's own letters for a stretch of that. */
function readingOf(paragraph: Element) {
  const parts = partsOf(paragraph);
  const hasSmall = parts.some(({ place }) => place);
  const stored = parts.map((part) => part.stored).join("");
  let read = "";
  /** With points for the digits that are raised or lowered, of which some are read as if they were in line. */
  let inLine = "";
  /** By the places in what is read. Within a tag there are none. */
  const places: (number | undefined)[] = [];
  for (const { place, start, stored: own } of parts) {
    const shown = place ? writtenSmall(place, own, read) : own;
    const isAlike = shown.length === own.length;
    for (let at = 0; at < shown.length; at += 1) places.push(isAlike ? start + at : at ? undefined : start);
    read += shown;
    inLine += place ? shown.replace(/\p{Nd}/gu, (digit) => "·".repeat(digit.length)) : shown;
  }
  places.push(stored.length);
  return {
    ...{ hasSmall, stored, read, inLine },
    /** Null for one that is only a part of a tag. */
    storedAt({ start, end }: Stretch): string | null {
      const [from, to] = [places[start], places[end]];
      return from === undefined || to === undefined ? null : stored.slice(from, to);
    },
  };
}

const hasSmallSigns = (text: string) => withSmallTags(text) !== text || /<su[bp]>/.test(text);

const SMALL_MINUS = /[⁻₋]/u;

/** Each "⁻" that a wording has from its phrase is the same sign as in the file, and a new one is the `usual` sign there. */
function minusesOf(phrase: string, stored: string, wording: string, usual: string) {
  const kept = SMALL_MINUS.test(phrase) ? stretchesInBoth(phrase, wording) : [];
  return (place: number): string => {
    const same = kept.find(({ to, length }) => to <= place && place < to + length);
    const before = same && withoutSmallSigns(phrase.slice(0, same.from + place - same.to));
    const sign = before === undefined ? "" : stored.charAt(before.length);
    return /[-−]/u.test(sign) ? sign : usual;
  };
}

/**
 * The changes by the file's own letters. A phrase stays as it is where these also stand for something else: 10² is no 102,
 * and x² no x₂.
 */
export function withLettersAsStored(
  changes: Readonly<Record<string, string>>,
  paragraphs: readonly Element[],
): Readonly<Record<string, string>> {
  if (!Object.entries(changes).flat().some(hasSmallSigns)) return changes;
  const readings = paragraphs.map(readingOf);
  const small = readings.filter((one) => one.hasSmall);
  const timesIn = (phrase: string) =>
    readings.reduce((sum, { stored }) => sum + stored.split(phrase).length - 1, 0);
  const [usual = "-"] = small.flatMap(({ read, storedAt }) => {
    const start = read.search(SMALL_MINUS);
    return (start >= 0 && storedAt({ start, end: start + 1 })) || [];
  });
  return Object.fromEntries(
    Object.entries(changes).flatMap(([phrase, wording]) => {
      const isStored = !hasSmallSigns(phrase) || timesIn(phrase) > 0;
      const isBesideSmall = hasSmallSigns(wording) && small.some(({ stored }) => stored.includes(phrase));
      if (isStored) return [[phrase, isBesideSmall ? withSmallTags(wording, () => usual) : wording]];
      const find = phraseFinder([phrase]);
      const found = small.flatMap(({ read, storedAt }) => find(read).map(storedAt));
      const own = distinct(found.flatMap((one) => one ?? []));
      const isClear = own.length > 0 && own.reduce((sum, one) => sum + timesIn(one), 0) === found.length;
      // A phrase that is named with itself stays as it is.
      const fresh = (one: string) =>
        wording === phrase ? one : withSmallTags(wording, minusesOf(phrase, one, wording, usual));
      return isClear ? own.map((one) => [one, fresh(one)]) : [[phrase, wording]];
    }),
  );
}

const WORD = /[^\s\p{sc=Han}，。；：、]+/gu;
/** A digit right behind a letter or a bracket, or a charge. Many belong there: only a reader can tell. */
const IN_LINE = /[\p{L})\]]\p{Nd}|[\p{L}\p{N}][+＋−－](?![\p{L}\p{N}])/u;

const TAGGED = /<(su[bp])>.*?<\/\1>/g;

const HINT =
  'These new words have digits or signs in line, beside others that are raised or lowered. Where they should be so too, write them as "H₂O" or "10<sup>3</sup>", and run it again from the old file.';

/** To be called before the wording changes, and its answer after that. */
export function watchSmallLetters(paragraphs: readonly Element[]) {
  const before = paragraphs.flatMap((one) => {
    const { hasSmall, read } = readingOf(one);
    return hasSmall ? [{ paragraph: one, read }] : [];
  });
  return () => {
    const words = before.flatMap(({ paragraph, read }) => {
      const old = new Set(read.match(WORD));
      const now = readingOf(paragraph);
      return [...now.read.matchAll(WORD)].flatMap(({ 0: word, index }) => {
        const inLine = now.inLine.slice(index, index + word.length).replace(TAGGED, "");
        return !old.has(word) && IN_LINE.test(inLine) ? word : [];
      });
    });
    return words.length ? { smallSignsToCheck: { hint: HINT, words: distinct(words) } } : {};
  };
}
