/*
 * Clauses whose numbers are words, such as "CUARTA.- Renta" and "Article the Fourth". No list could hold these words for all
 * languages. But they stand in a row of lines that begin alike but for that one word, and a reader of the row can count on.
 */
import type { Element } from "@xmldom/xmldom";
import { nearest } from "../templates/paragraphs.ts";
import { phraseOf } from "./lines-to-check.ts";
import type { Texts } from "./numbers-in-lines.ts";

const WORD = String.raw`[\p{L}\p{M}]+`;
const HEADING = new RegExp(String.raw`^\s*((?:${WORD}\s+){0,2}?)(${WORD})(\s?[.:\p{Pd}]+(?=\s|$)|\s*$)`, "u");
const PAIR = new RegExp(String.raw`(?<![\p{L}\p{M}])(${WORD})\s+(?=(${WORD}))`, "gu");
/** Two lines may begin alike by chance. */
const LEAST = 3;
/** Of a heading that its text goes on behind. */
const LONGEST = 60;

interface Heading {
  readonly paragraph: Element;
  readonly line: string;
  readonly word: string;
}

/** Whether two lines are the same but for their first word, as "CUARTA.- Renta" and "QUINTA.- Renta" are. */
export function isSameHeading(one: string, other: string): boolean {
  const [first, second] = [one, other].map((line) => {
    const [start = "", lead = "", , sign = ""] = HEADING.exec(line) ?? [];
    const rest = line.slice(start.length).trim();
    return start && /\p{L}/u.test(rest) ? [lead, sign, rest].join("\n") : null;
  });
  return Boolean(first) && first === second;
}

function rowsIn(texts: Texts, isNumbered: (paragraph: Element) => boolean): Heading[][] {
  const rows = new Map<string, Heading[]>();
  for (const [paragraph, { shown }] of texts) {
    const [, lead = "", word = "", sign = ""] = HEADING.exec(shown) ?? [];
    if (!(lead || sign) || isNumbered(paragraph) || nearest(paragraph, ["tbl"])) continue;
    const id = [lead, sign]
      .join("\n")
      .replace(/[^\S\n]+/g, " ")
      .toLowerCase();
    const heading = {
      paragraph,
      line: shown.trim().slice(0, LONGEST),
      word: word.toLowerCase(),
    };
    rows.set(id, [...(rows.get(id) ?? []), heading]);
  }
  return [...rows.values()];
}

interface Moved {
  readonly old: readonly Heading[];
  readonly row: readonly Heading[];
  /** Those of the `old` row that have another place in it now. */
  readonly moved: readonly Heading[];
  /** Whether a word that one had stands with another now. The titles of "Rent. …" and "Term. …" don't pass on. */
  readonly isPassedOn: boolean;
}

/** Each place with one of these words behind another that mostly has a number there, as "clause" has, and "the" has not. */
function placesNaming({ old, row, moved, isPassedOn }: Moved, texts: Texts): string[] {
  const [numbers, words] = [old, moved].map((some) => new Set(some.map(({ word }) => word)));
  const headings = new Set([...old, ...row].map(({ paragraph }) => paragraph));
  const pairs = [...texts].flatMap(([one, line]) =>
    Array.from(
      headings.has(one) ? [] : line.shown.matchAll(PAIR),
      ({ 0: { length }, 1: name = "", 2: next = "", index }) => ({
        ...{ line, name: name.toLowerCase(), next: next.toLowerCase() },
        ...{ start: index, end: index + length + next.length },
      }),
    ),
  );
  const followers = new Map<string, string[]>();
  for (const { name, next } of pairs) followers.set(name, [...(followers.get(name) ?? []), next]);
  const isNaming = (name: string) => {
    const behind = followers.get(name) ?? [];
    const known = behind.filter((next) => numbers?.has(next));
    // "Monthly rent" alone tells nothing.
    return 3 * known.length >= behind.length && new Set(known).size >= (isPassedOn ? 1 : 2);
  };
  const all = [...texts.values()].map(({ shown }) => shown).join("\n\n");
  return pairs.flatMap(({ line, name, next, start, end }) =>
    words?.has(next) && isNaming(name) ? phraseOf(line, [start, end], all) : [],
  );
}

/**
 * The headings of each row in which some have another place `now` that one came or went, and the places of the text that may
 * name these.
 */
export function numbersInWords(
  before: Texts,
  now: Texts,
  isNumbered: (paragraph: Element) => boolean,
): { readonly headings: readonly string[]; readonly places: readonly string[] } {
  const present = rowsIn(now, isNumbered);
  const rows = rowsIn(before, isNumbered).flatMap((old) => {
    const known = new Set(old.map(({ paragraph }) => paragraph));
    const row = present.find((one) => one.some(({ paragraph }) => known.has(paragraph))) ?? [];
    const moved = old.filter(({ paragraph }, place) => row[place]?.paragraph !== paragraph);
    const isRow = new Set(old.map(({ word }) => word)).size >= LEAST;
    if (!isRow || row.length === old.length || !moved.length) return [];
    const isPassedOn = row.some(({ word, paragraph }) =>
      old.some((one) => one.word === word && one.paragraph !== paragraph),
    );
    const places = placesNaming({ old, row, moved, isPassedOn }, now);
    return isPassedOn || places.length ? [{ row, places }] : [];
  });
  return {
    headings: rows.flatMap(({ row }) => row.map(({ line }) => line)),
    places: [...new Set(rows.flatMap(({ places }) => places))],
  };
}
