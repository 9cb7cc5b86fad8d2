/* Figures, clauses and sources with their numbers before and after a change. */
import type { Element } from "@xmldom/xmldom";
import { nearest } from "../templates/paragraphs.ts";
import { articlesOf, type ClauseNumbers } from "./clause-numbers.ts";
import { inFigures } from "./numbers-in-words.ts";
import { arabicOf, HAN_NUMBER, ORDINAL_SIGN, ROMAN_NUMBER, romanOf } from "./typed-numbers.ts";

export const TAKEN_OUT = "taken out";

/** The same things before and after a change. */
export interface Renumbered {
  readonly before: ClauseNumbers;
  readonly now: ClauseNumbers;
}

export interface Thing {
  readonly meant: Element;
  readonly was: string;
  /** "" where it is gone. */
  readonly now: string;
  readonly article: Element | undefined;
}

/** "3", "三", "iv" and "b", but not the "n" of "n.º 3". */
export const NUMBER = new RegExp(
  String.raw`\p{Nd}+|${HAN_NUMBER}|(?<![\p{sc=Latin}\p{M}'’])(?:[ivx]+|${ROMAN_NUMBER}|(?!${ORDINAL_SIGN})\p{sc=Latin}(?!\.${ORDINAL_SIGN}))(?![\p{sc=Latin}'’])`,
  "gu",
);
export const arabicText = (number: string) => {
  const plain = number.normalize("NFKC");
  return `${arabicOf(plain) || romanOf(plain) || plain}`;
};
export const numbersOf = (label: string): string[] => (inFigures(label).match(NUMBER) ?? []).map(arabicText);
/** "图" of "图 3-4", and "第条" of "第三条". */
export const wordOf = (label: string) =>
  inFigures(label)
    .replace(NUMBER, "")
    .replace(new RegExp(String.raw`${ORDINAL_SIGN}|[^\p{L}§]`, "gu"), "");

export function thingsIn(all: readonly Renumbered[]): Thing[] {
  return all.flatMap(({ before, now }) => {
    const [articles, articlesNow] = [articlesOf(before), articlesOf(now)];
    const things = [...before].flatMap(([meant, { label }]): Thing[] => {
      const present = now.get(meant);
      const article = articles.get(meant);
      const isElsewhere = present && articlesNow.get(meant) !== article;
      const name = (isElsewhere ? present.path.join(" ") : present?.label) ?? "";
      return numbersOf(label).length ? [{ meant, article, was: label.trim(), now: name.trim() }] : [];
    });
    const rows = new Map<Element | undefined, Map<string, Thing[]>>();
    for (const thing of things) {
      const row = rows.get(thing.article) ?? new Map<string, Thing[]>();
      const same = row.get(wordOf(thing.was)) ?? [];
      rows.set(thing.article, row.set(wordOf(thing.was), [...same, thing]));
    }
    return [...rows.values()].flatMap((row) => [...row.values()].flat());
  });
}

/** "图 3 – 图 6" are "图 2 – 图 5" now. */
export function numbersChanged(all: readonly Renumbered[]): [was: string, now: string][] {
  const things = thingsIn(all);
  const byElement = new Map(things.map((thing) => [thing.meant, thing]));
  const countOf = (label: string) => numbersOf(label).at(-1);
  const isNext = (one: string, next: string) => {
    const [numbers, after] = [numbersOf(one), numbersOf(next)];
    const isSameChapter = numbers.slice(0, -1).join() === after.slice(0, -1).join();
    return one === next || (isSameChapter && Number(numbers.at(-1)) + 1 === Number(after.at(-1)));
  };
  const runs: { first: Thing; last: Thing }[] = [];
  for (const thing of things) {
    const { was, now, article } = thing;
    const around = article && byElement.get(article);
    const isOnlyItsArticle = around && around.was !== around.now && countOf(was) === countOf(now);
    if (was === now || isOnlyItsArticle) continue;
    const run = runs.at(-1);
    const isOn = run && run.last.article === article && isNext(run.last.was, was);
    if (isOn && isNext(run.last.now, now)) run.last = thing;
    else runs.push({ first: thing, last: thing });
  }
  const written = (one: string, other: string) => (one === other ? one : `${one} – ${other}`);
  return runs.map(({ first, last }) => {
    const article = first.article && byElement.get(first.article)?.was;
    return [
      `${article ? `${article} ` : ""}${written(first.was, last.was)}`,
      written(first.now, last.now) || TAKEN_OUT,
    ];
  });
}

/** All that had one kind of number in one chapter or article, from the first to the last that has another now. */
export interface Row {
  readonly word: string;
  readonly chapter: readonly string[];
  readonly counts: ReadonlySet<string>;
  /** With those that keep their number. */
  readonly all: ReadonlySet<string>;
  readonly article: Thing | undefined;
  /** One of them as it stands there, such as "图3-4" or "[5]". None in a row that is looked for in its article alone. */
  readonly written?: string;
  /** Whether these clauses have their numbers still, and another text. */
  readonly isAboutOther?: boolean;
}

export function rowsIn(all: readonly Renumbered[]): Row[] {
  const things = thingsIn(all);
  const byElement = new Map(things.map((thing) => [thing.meant, thing]));
  const rows = new Map<string, Row & { counts: Set<string> }>();
  const articles = [...new Set(things.map(({ article }) => article))];
  const countsOf = new Map<string, Set<string>>();
  for (const { was, now, article } of things) {
    const numbers = numbersOf(was);
    const [word, chapter] = [wordOf(was), numbers.slice(0, -1)];
    const all = countsOf.get(word) ?? new Set();
    countsOf.set(word, all.add(numbers.at(-1) ?? ""));
    if (was === now) continue;
    // What holds the number of its article is known by that alone.
    const around = article && !chapter.length ? byElement.get(article) : undefined;
    const id = [word, chapter, around ? articles.indexOf(article) : ""].join("\n");
    const row = rows.get(id) ?? {
      word,
      chapter,
      article: around,
      counts: new Set<string>(),
      all,
      written: was,
    };
    rows.set(id, row);
    row.counts.add(numbers.at(-1) ?? "");
  }
  for (const { counts } of rows.values()) {
    const known = [...counts].map(Number).filter((count) => count > 0);
    // "图3-2至3-6" holds others when 3-3 and 3-5 change places.
    for (let count = Math.min(...known); count < Math.max(...known); count += 1) counts.add(`${count}`);
  }
  return [...rows.values()];
}

export const nameOf = (word: string, numbers: readonly string[]) => word + numbers.join(".");
/** "图 3-4" and "图3.4" name one thing. */
export const nameIn = (label: string) => nameOf(wordOf(label), numbersOf(label));

/**
 * The numbers as they stand there, however that came about: each row, such as that of "第…条", in which one is there
 * twice or out of place since the change. Gaps are none: a second language may lack some. Clauses may begin anew in an annex.
 */
export function brokenRows(
  before: ClauseNumbers,
  now: ClauseNumbers,
  paragraphs: readonly Element[],
): [row: string, numbers: string][] {
  const places = new Map(paragraphs.map((one, index) => [one, index]));
  const placeOf = (one: Element) => places.get(one) ?? places.get(nearest(one, ["p"]) ?? one) ?? 0;
  const rowsOf = (labels: ClauseNumbers) => {
    const rows = new Map<string, { name: string; counts: number[] }>();
    for (const [, { label }] of [...labels].sort(([one], [other]) => placeOf(one) - placeOf(other))) {
      const [written, numbers] = [label.replace(/\s/g, ""), numbersOf(label)];
      const last = [...written.matchAll(NUMBER)].at(-1);
      if (!wordOf(label) || !last) continue;
      const [start, end] = [written.slice(0, last.index), written.slice(last.index + last[0].length)];
      const id = nameOf(wordOf(label), numbers.slice(0, -1));
      const row = rows.get(id) ?? { name: end ? `${start}…${end}` : start, counts: [] };
      rows.set(id, row);
      row.counts.push(Number(numbers.at(-1)));
    }
    return rows;
  };
  const breaksIn = (row: readonly number[] = []) =>
    row.filter((count, index) => {
      const last = row[index - 1] ?? -1;
      return count <= last && !(count === 1 && last > 1);
    }).length;
  const old = rowsOf(before);
  return [...rowsOf(now)].flatMap(([id, { name, counts }]): [string, string][] =>
    breaksIn(counts) > breaksIn(old.get(id)?.counts) ? [[name, counts.join(", ")]] : [],
  );
}
