/*
 * Clauses that begin with a number in words, such as "CUARTA.- Renta". They are found by the row in which they stand, since no list
 * has the numbers of every language. Whoever changes the text counts on in these words.
 */
import type { Element } from "@xmldom/xmldom";
import type { ClauseNumber } from "../../../shared/word-numbering/index.ts";
import { nearest } from "../templates/paragraphs.ts";
import { inFigures, isInWords, isSameWord, numberIn, plain } from "./numbers-in-words.ts";
import { countOn, isInOrder } from "./typed-numbers.ts";

const WORD = String.raw`[\p{L}\p{M}]+(?:-[\p{L}\p{M}]+)*`;
const SIGN = String.raw`(\s?[^\p{L}\p{N}\s,;]+(?=\s|$)|\s*$)`;
const HEADING = new RegExp(String.raw`^\s*((?:${WORD}\s+){0,2}?)(${WORD})${SIGN}`, "u");
const NUMBERED = new RegExp(String.raw`^\s*((?:${WORD}\s+){0,2}?)(０[０-９]+)${SIGN}`, "u");
/** Two lines may begin alike by chance. */
const LEAST = 3;
/** Of a heading that its text goes on behind. */
const LONGEST = 60;

/** Whether two lines are the same but for their first word, as "CUARTA.- Renta" and "QUINTA.- Renta" are. */
export function isSameHeading(one: string, other: string): boolean {
  const [first, second] = [one, other].map((line) => {
    const [start = "", lead = "", , sign = ""] = HEADING.exec(line) ?? [];
    const rest = line.slice(start.length).trim();
    return start && /\p{L}/u.test(rest) ? [lead, sign, rest].join("\n") : null;
  });
  return Boolean(first) && first === second;
}

/** A line that begins like others but for one word, which may be its number. */
interface Heading {
  readonly paragraph: Element;
  readonly lead: string;
  readonly label: string;
  readonly word: string;
  /** 0 for a word that nobody here can read. */
  readonly known: number;
  readonly line: string;
}

export interface ClauseInWords extends ClauseNumber, Omit<Heading, "paragraph"> {
  readonly number: number;
}

type Texts = ReadonlyMap<Element, { readonly shown: string }>;
export type Clauses = ReadonlyMap<Element, ClauseInWords>;

function rowsIn(texts: Texts, isNumbered: (paragraph: Element) => boolean): Map<string, Heading[]> {
  const all = [...texts].flatMap(([paragraph, { shown }]) => {
    const found = NUMBERED.exec(inFigures(shown)) ?? HEADING.exec(shown);
    const [start = "", lead = "", written = "", sign = ""] = found ?? [];
    // "A." is a number as well.
    if (!(lead || sign) || written.length < 2 || isNumbered(paragraph) || nearest(paragraph, ["tbl"]))
      return [];
    const end = start.length - sign.length;
    const known = isInWords(written) ? numberIn(written) : 0;
    const word = shown.slice(end - written.length, end);
    return { paragraph, lead, word, known, sign, label: shown.slice(0, end).trim(), line: shown.trim() };
  });
  const idOf = (...parts: string[]) =>
    parts
      .join("\n")
      .replace(/[^\S\n]+/g, " ")
      .toLowerCase();
  const words = new Map<string, string[]>();
  for (const { lead, sign, word } of all)
    words.set(idOf(lead, sign), [...(words.get(idOf(lead, sign)) ?? []), word]);
  const rows = new Map<string, Heading[]>();
  for (const { sign, line, ...heading } of all) {
    // "TRIGÉSIMA PRIMERA" goes on from "TRIGÉSIMA".
    const [, lead = "", tens = ""] = /^(.*?)(\S+\s+)$/s.exec(heading.lead) ?? [];
    const isOn = tens && words.get(idOf(lead, sign))?.some((word) => isSameWord(word, tens.trim()));
    const whole = isOn ? { ...heading, lead, word: tens + heading.word, known: 0 } : heading;
    const id = idOf(whole.lead, sign);
    rows.set(id, [...(rows.get(id) ?? []), { ...whole, line: line.slice(0, LONGEST) }]);
  }
  return rows;
}

const wordsOf = (row: readonly Heading[]) => [...new Set(row.map(({ word }) => plain(word)))];

/** Finds the one of these words that a text has with another ending. */
function finderOf(words: readonly string[]): (word: string) => string | undefined {
  const startOf = (word: string) => plain(word).slice(0, LEAST);
  const byStart = new Map<string, string[]>();
  for (const word of words) byStart.set(startOf(word), [...(byStart.get(startOf(word)) ?? []), word]);
  return (word) => byStart.get(startOf(word))?.find((one) => isSameWord(one, word));
}

const PAIR = new RegExp(String.raw`(?<![\p{L}\p{M}])(${WORD})\s+(?=(${WORD}))`, "gu");

/** What stands behind each word of the text, headings left out. */
function followersIn(texts: Texts, rows: ReadonlyMap<string, readonly Heading[]>): Map<string, string[]> {
  const headings = new Set(
    [...rows.values()].flatMap((row) => (row.length < LEAST ? [] : row.map(({ paragraph }) => paragraph))),
  );
  const followers = new Map<string, string[]>();
  for (const [paragraph, { shown }] of texts)
    for (const [, name = "", next = ""] of headings.has(paragraph) ? [] : shown.matchAll(PAIR)) {
      const behind = followers.get(name.toLowerCase()) ?? [];
      followers.set(name.toLowerCase(), behind);
      behind.push(next);
    }
  return followers;
}

/** Whether the text has these words behind one that has few others there, as "clause" has, and "the" has not. */
function areNamed(row: readonly Heading[], followers: ReadonlyMap<string, readonly string[]>): boolean {
  const find = finderOf(wordsOf(row));
  const isLead = finderOf([...new Set(row.map(({ lead }) => lead.trim().split(/\s+/).at(-1) ?? ""))]);
  return [...followers].some(([name, behind]) => {
    const named = behind.flatMap((next) => find(next) ?? []);
    // "Monthly rent" alone tells nothing.
    const least = isLead(name) ? 1 : 2;
    return 3 * named.length >= behind.length && new Set(named).size >= least;
  });
}

/**
 * Whether a word that one had stands with another now. The titles of "Rent. …" and "Term. …" don't pass on, nor do "Date:" and
 * "Subject:" in each copy of a letter.
 */
function isPassedOn(old: readonly Heading[], row: readonly Heading[]): boolean {
  const [before, now] = [old, row].map(
    (all) => new Map(all.map(({ paragraph, word }) => [paragraph, plain(word)])),
  ) as [Map<Element, string>, Map<Element, string>];
  const words = [...before.values()];
  const given = new Set([...before].flatMap(([one, word]) => (now.get(one) === word ? [] : word)));
  const isTaken = ([one, word]: [Element, string]) => before.get(one) !== word && given.has(word);
  const isTwice = ([one, word]: [Element, string]) =>
    !before.has(one) && words.indexOf(word) >= 0 && words.indexOf(word) === words.lastIndexOf(word);
  const twice = [...now].filter(isTwice).length;
  // One more copy has all of them again.
  return [...now].some(isTaken) || (twice > 0 && twice < new Set(words).size);
}

/** A word that can't be read has the number of its place, unless that is the next one's. */
function numbered(
  id: string,
  row: readonly Heading[],
  before: ReadonlyMap<string, number> = new Map(),
): [Element, ClauseInWords][] {
  let last = 0;
  return row.flatMap(({ paragraph, ...heading }, place): [Element, ClauseInWords][] => {
    const next = row.slice(place).find(({ known }) => known > 0)?.known ?? 0;
    const number = heading.known || before.get(plain(heading.word)) || last + 1;
    if (!heading.known && !before.size && next > 1 && number >= next) return [];
    last = number;
    const label = heading.known ? heading.label : `${heading.lead}${number}`;
    return [[paragraph, { ...heading, label, level: 0, list: id, path: [label], number }]];
  });
}

export interface CountedInWords {
  readonly before: Clauses;
  readonly now: Clauses;
  /** What they should be called now that others have come or gone. */
  readonly counted: ReadonlyMap<Element, ClauseNumber>;
}

/** Those of rows that are in no order, where none has got another number. */
export function wordsInNoOrder({ before, now, counted }: CountedInWords): Element[] {
  const renewed = new Set(
    [...now].flatMap(([one, { label, list }]) => (counted.get(one)?.label === label ? [] : list)),
  );
  const rows = new Map<string, number[]>();
  for (const { list, number } of before.values()) rows.set(list, [...(rows.get(list) ?? []), number]);
  return [...before].flatMap(([one, { list }]) =>
    renewed.has(list) || isInOrder(rows.get(list) ?? []) ? [] : one,
  );
}

/**
 * Those that stand in a row of lines that begin alike but for their numbers, in any language. `isNumbered` are those with other
 * ones.
 */
export function clausesInWords(
  textsBefore: Texts,
  textsNow: Texts,
  isNumbered: (paragraph: Element) => boolean,
): CountedInWords {
  const present = rowsIn(textsNow, isNumbered);
  const [before, now, counted] = [new Map(), new Map(), new Map()] as [
    Map<Element, ClauseInWords>,
    Map<Element, ClauseInWords>,
    Map<Element, ClauseNumber>,
  ];
  const rows = rowsIn(textsBefore, isNumbered);
  const followers = followersIn(textsBefore, rows);
  for (const [id, old] of rows) {
    const row = present.get(id) ?? [];
    const isRead = new Set(old.flatMap(({ known }) => known || [])).size >= LEAST;
    if (wordsOf(old).length < LEAST || !(isRead || isPassedOn(old, row) || areNamed(old, followers)))
      continue;
    const clauses = numbered(id, old);
    const numbers = new Map(clauses.map(([, { word, number }]) => [plain(word), number]));
    const clausesNow = numbered(id, row, numbers);
    const due = new Map(
      countOn(
        clauses.map(([mark, { number }]) => ({ mark, count: number })),
        clausesNow.map(([mark, { number }]) => ({ mark, written: number })),
      ),
    );
    for (const [paragraph, clause] of clauses) before.set(paragraph, clause);
    for (const [paragraph, clause] of clausesNow) {
      now.set(paragraph, clause);
      const count = due.get(paragraph) ?? clause.number;
      const label = count === clause.number ? clause.label : `${clause.lead}${count}`.trim();
      counted.set(paragraph, { ...clause, label, path: [label] });
    }
  }
  return { before, now, counted };
}
