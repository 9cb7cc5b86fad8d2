/* Clauses that are numbered by hand, such as "§ 5 Liability" and the "(2)" below it. */
import type { Document, Element } from "@xmldom/xmldom";
import type { ClauseNumber } from "../../../shared/word-numbering/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { besideIt } from "../templates/final-text.ts";
import { nearest } from "../templates/paragraphs.ts";
import { type ClauseNumbers, isThere, MAIN } from "./clause-numbers.ts";
import { headingLevels } from "./contents.ts";
import { numbersOf } from "./numbered-things.ts";
import { namesClauses } from "./numbers-in-words.ts";
import {
  arabicOf,
  countOn,
  HAN_NUMBER,
  isInOrder,
  ORDINAL_SIGN,
  ROMAN_NUMBER,
  romanOf,
  writtenLike,
} from "./typed-numbers.ts";

export interface TypedClause extends ClauseNumber {
  readonly number: number;
  /** "3." of "3.1". */
  readonly start: string;
  /** The label with another number, below the `article` with these numbers where one is given. */
  readonly as: (number: number, article?: readonly string[]) => string;
  readonly article: Element | undefined;
  /** What others of its row have, too. "第3条" and "第三条" are of one, but "一、" is above "1、". */
  readonly row: string;
}

const NUMBER = String.raw`(\p{N}{1,3}(?:\.\p{N}{1,3})*|${HAN_NUMBER}|${ROMAN_NUMBER}(?!\p{L}))`;
/** "Art. 5" is one, and "A. 5 Ω" a choice. Behind "（3）", a Chinese word begins the text. */
const NUMBERED = new RegExp(
  String.raw`^\s*((?:\p{L}+(?:(?<=\p{L}{2})\.)?\s+\p{Ps}?|\p{P}\s*|第)?)${NUMBER}((?:\.?${ORDINAL_SIGN})?(?:\p{P}|(?<!\p{P})\p{sc=Han}){0,2})(?=(\s|$))`,
  "u",
);
/** "第四条租金", "(二)每月", "[3]Olsen" and "6．（12分）". A sentence may begin with such a number as well. */
const WITHOUT_BLANK = new RegExp(
  String.raw`^\s*((?:\p{Ps}|第)?)${NUMBER}((?<=第[^\p{P}]+)\p{sc=Han}(?=[:：\p{L}])|[.．](?=[\p{L}\p{Ps}\p{Pi}])|[\p{Pe}、](?=[\p{L}\p{N}\p{Ps}\p{Pi}]))`,
  "u",
);
/** No clause is meant by "第三年", "第3页" and "第三方". */
export const OTHER_COUNT = /^\s*[年月日天周季期次页方人者名届位]/u;
/** In a table of contents that is typed as well. Word may not have filled in the page yet. */
const ENDS_WITH_PAGE = /(?:[\t.…]\s*\p{N}+|\t)\s*$/u;

function textWithTabs(paragraph: Element): string {
  const isShown = (one: Element) => isThere(one, "all accepted") && nearest(one, ["p"]) === paragraph;
  return elementsIn(paragraph, "*")
    .filter((one) => (one.localName === "t" || one.localName === "tab") && isShown(one))
    .map((one) => (one.localName === "t" ? one.textContent : one.parentNode?.localName === "r" ? "\t" : ""))
    .join("");
}

/** New lines of typed contents, which have no page yet. */
const newInContents = new WeakSet<Element>();

export const isInContents = (paragraph: Element): boolean =>
  newInContents.has(paragraph) || ENDS_WITH_PAGE.test(textWithTabs(paragraph));

/** A clause that is put in before a heading by its words comes into typed contents as well. */
export function noteNewLine(paragraph: Element, beside: Element): void {
  if (isInContents(beside) && endOfTyped(textWithTabs(beside))) newInContents.add(paragraph);
}

/** How far the number of a line goes that begins with one. */
export const endOfTyped = (line: string): number | undefined =>
  (NUMBERED.exec(line) ?? WITHOUT_BLANK.exec(line))?.[0].length;

/** Null for a line that is no clause. "4 Results" is one where it `isHeading`, and "4 plots" may begin a sentence. */
function numberOf(line: string, isHeading = false) {
  const [, sign = "", written = "", end = "", next] = NUMBERED.exec(line) ?? WITHOUT_BLANK.exec(line) ?? [];
  const [, start = "", last = ""] = /^(.*\.)?(.+)$/s.exec(written) ?? [];
  if (!(sign || start || end || next === "\t" || isHeading) || ENDS_WITH_PAGE.test(line)) return null;
  // "3号楼" is none either.
  if (OTHER_COUNT.test(end) || (sign !== "第" && /\p{sc=Han}/u.test(end))) return null;
  const number = arabicOf(last) || romanOf(last);
  const ordinal = new RegExp(String.raw`^\.?${ORDINAL_SIGN}`, "u").exec(end)?.[0] ?? "";
  const closing = ordinal + end.replace(/[^\p{Pe}\p{sc=Han}]/gu, "");
  const below = (article: readonly string[]) =>
    start.replace(/[^.]+/g, (part, at) => {
      const level = start.slice(0, at).split(".").length - 1;
      return writtenLike(part, Number(article[level]));
    });
  const as = (other: number, article?: readonly string[]) =>
    `${sign}${article ? below(article) : start}${writtenLike(last, other)}${closing}`.replace(/\s/g, " ");
  const first = romanOf(last) ? "I" : sign !== "第" && !Number(last) ? "一" : "…";
  const row = `${sign}${start}${first}${closing}`.replace(/\s/g, " ");
  // The text names "[6]" of a bibliography without its chapter.
  const isSource = sign.startsWith("[");
  return number
    ? {
        ...{ number, start, as, row, kind: `${row}${end}` },
        ...{ isWhole: start !== "" || isSource, isBare: !sign && !start },
        mayBeSentence: next === undefined,
      }
    : null;
}

/** Empty for a line that is no clause. */
export const kindOfTyped = (line: string): string =>
  (numberOf(line)?.kind ?? "").normalize("NFKC").replace(/\p{N}+/gu, "0");

type Lines = ReadonlyMap<Element, NonNullable<ReturnType<typeof numberOf>>>;

/**
 * "2.1" right below "2. Rent" or "SEGUNDA.- Renta", which may have no neighbour to count on. Where only one clause has such a
 * line, it may as well say "2.1 million".
 */
function firstSubClauses(text: Document, lines: Lines, counted: ClauseNumbers): ReadonlySet<Element> {
  const first = new Set<Element>();
  const isFirst = (paragraph: Element) =>
    Boolean(lines.get(paragraph)?.start) && lines.get(paragraph)?.number === 1;
  let above = "";
  for (const paragraph of [...lines.keys()].some(isFirst) ? elementsIn(text, "p") : []) {
    const own = isFirst(paragraph) ? numbersOf(lines.get(paragraph)?.start ?? "") : [];
    if (own.length && own.join() === numbersOf(above).slice(0, own.length).join()) first.add(paragraph);
    const line = counted.get(paragraph)?.label ?? textWithTabs(paragraph);
    above = line.trim().split(/\s+/, 2).join(" ") || above;
  }
  return first.size > 1 ? first : new Set();
}

/** The kinds of numbers that lists of points have, which stay such when a point between two others goes. */
const pointsOf = new WeakMap<Document, ReadonlySet<string>>();
/** Lines that begin with the name of a heading, as "Chapter 4 shows…" does, also when that has gone. */
const naming = new WeakSet<Element>();
/** For each row the clauses that it does and does not count on through, as they were before the first change. */
const passedIn = new WeakMap<Document, Map<string, Map<Element, boolean>>>();

interface Numbered {
  readonly paragraph: Element;
  readonly line: NonNullable<ReturnType<typeof numberOf>>;
  /** The clauses that it stands below, outermost first. */
  readonly around: readonly Element[];
}

/**
 * Articles may count on through the chapters or begin anew in each, and only their numbers tell. They are part of what all those
 * stand below that count on from each other. "Schedule 2" says all by itself where there is one such list.
 */
function passedBy(numbered: readonly Numbered[]): Map<string, Map<Element, boolean>> {
  const rows = new Map<string, Numbered[][]>();
  for (const one of numbered) {
    const lists = rows.get(one.line.row) ?? [];
    rows.set(one.line.row, lists);
    const last = lists.at(-1);
    const isAnew = one.line.number === 1 && last?.at(-1)?.around.at(-1) !== one.around.at(-1);
    if (last && !isAnew) last.push(one);
    else lists.push([one]);
  }
  return new Map(
    [...rows].map(([row, lists]) => {
      const isAlone = lists.length === 1 && /^\p{L}+[.\s]/u.test(row);
      const passed = new Map<Element, boolean>();
      for (const list of lists)
        for (const one of new Set(list.flatMap(({ around }) => around))) {
          const isPassed = isAlone || !list.every(({ around }) => around.includes(one));
          passed.set(one, isPassed || passed.get(one) === true);
        }
      return [row, passed];
    }),
  );
}

/**
 * `counted` are those that Word numbers itself. What was a clause `before` a change is one as long as it stands there, also
 * where the one beside it has gone.
 */
export async function typedClausesIn(
  file: OfficePackage,
  counted: ClauseNumbers,
  before: ReadonlyMap<Element, TypedClause> = new Map(),
): Promise<Map<Element, TypedClause>> {
  const [text, levelOf] = [await file.part(MAIN), await headingLevels(file)];
  const isHeading = (paragraph: Element) => levelOf(paragraph) !== null;
  const lines = new Map(
    elementsIn(text, "p").flatMap((paragraph) => {
      const line =
        counted.has(paragraph) || newInContents.has(paragraph) || nearest(paragraph, ["p", "tbl"])
          ? null
          : numberOf(textWithTabs(paragraph), isHeading(paragraph));
      return line ? [[paragraph, line] as const] : [];
    }),
  );
  const nameOf = ({ row, number }: { row: string; number: number }) => `${row}${number}`;
  const headings = new Set([...lines].flatMap(([one, line]) => (isHeading(one) ? nameOf(line) : [])));
  for (const [one, line] of lines) {
    if (isHeading(one)) continue;
    if (/^\p{L}/u.test(line.row) && headings.has(nameOf(line))) naming.add(one);
    if (naming.has(one)) lines.delete(one);
  }
  // The points of a letter, "1." right above "2.", and its "on 2 May" have nothing to do with each other.
  const paragraphs = [...lines.keys()];
  const points = new Set(pointsOf.get(text));
  for (const [index, paragraph] of paragraphs.entries()) {
    const [above, line] = [paragraphs[index - 1], lines.get(paragraph)];
    const isNext = above && besideIt(paragraph, "previousSibling") === above;
    if (line?.isBare && isNext && lines.get(above)?.kind === line.kind) points.add(line.kind);
  }
  // A short contract has its clauses like that, too.
  if (points.size && namesClauses(text.documentElement?.textContent ?? "")) points.clear();
  pointsOf.set(text, points);
  const all = new Set([...lines.values(), ...before.values()].map(nameOf));
  const countedByWord = new Set([...counted.values()].map(({ label }) => label));
  const firstBelow = firstSubClauses(text, lines, counted);
  const numbered: Numbered[] = [];
  const above: { readonly kind: string; readonly number: number; readonly paragraph: Element }[] = [];
  for (const paragraph of elementsIn(text, "p")) {
    if (counted.has(paragraph)) above.splice(0, above.length, { kind: "", number: 0, paragraph });
    const line = lines.get(paragraph);
    if (!line) continue;
    const { number, start, as, row, kind, mayBeSentence } = line;
    const same = above.findIndex((one) => one.kind === kind);
    // A sentence that begins with a number is no clause, but for others that count on.
    const countsOn =
      all.has(`${row}${number + 1}`) ||
      all.has(`${row}${number - 1}`) ||
      firstBelow.has(paragraph) ||
      (start !== "" && isHeading(paragraph));
    const last = above[same]?.number ?? 0;
    const isNext = number > last && (number === last + 1 || !all.has(`${row}${last + 1}`));
    const isClause =
      countsOn && !points.has(kind) && (!mayBeSentence || (isNext && !countedByWord.has(as(number))));
    if (!before.has(paragraph) && !isClause) continue;
    if (same >= 0) above.length = same;
    numbered.push({ paragraph, line, around: above.map((one) => one.paragraph) });
    above.push({ kind, number, paragraph });
  }
  const passed = passedBy(numbered);
  const passedBefore = passedIn.get(text) ?? passed;
  passedIn.set(text, passedBefore);
  const clauses = new Map<Element, TypedClause>();
  for (const { paragraph, line, around } of numbered) {
    const { number, start, as, row, isWhole } = line;
    const isPassed = (one: Element) => passedBefore.get(row)?.get(one) ?? passed.get(row)?.get(one);
    const article = around.findLast((one) => !isPassed(one));
    const pathAbove = article && (counted.get(article) ?? clauses.get(article))?.path;
    const label = as(number);
    const path = [...((!isWhole && pathAbove) || []), label];
    clauses.set(paragraph, {
      ...{ label, path, level: path.length - 1, list: "" },
      ...{ number, start, as, row, article },
    });
  }
  return clauses;
}

/** The same clauses, each for the paragraph that it was `before`. */
export const asBefore = (
  clauses: ReadonlyMap<Element, TypedClause>,
  before: (paragraph: Element) => Element,
): Map<Element, TypedClause> =>
  new Map(
    [...clauses].map(([one, clause]) => [
      before(one),
      { ...clause, article: clause.article && before(clause.article) },
    ]),
  );

type Clauses = readonly (readonly [Element, TypedClause])[];

/** Those of one article with the same sign and word. */
function rowsIn(clauses: ReadonlyMap<Element, TypedClause>): Map<Element | undefined, Map<string, Clauses>> {
  const rows = new Map<Element | undefined, Map<string, Clauses>>();
  for (const one of clauses) {
    const [, { article, row }] = one;
    const inArticle = rows.get(article) ?? new Map<string, Clauses>();
    rows.set(article, inArticle.set(row, [...(inArticle.get(row) ?? []), one]));
  }
  return rows;
}

/** Those that keep their numbers whatever comes or goes, since their row is in no order. */
export const inNoOrder = (clauses: ReadonlyMap<Element, TypedClause>): ReadonlySet<Element> =>
  new Set(
    [...rowsIn(clauses).values()]
      .flatMap((rows) => [...rows.values()])
      .flatMap((row) => (isInOrder(row.map(([, { number }]) => number)) ? [] : row.map(([one]) => one))),
  );

/**
 * The clauses that have the number of the one above them in their row, once all are `counted` on, where there are new numbers. Of a
 * text in two languages most have.
 */
export function numberedTwice(
  before: ReadonlyMap<Element, TypedClause>,
  now: ReadonlyMap<Element, TypedClause>,
  counted: ReadonlyMap<Element, ClauseNumber>,
): (readonly [above: Element, below: Element])[] {
  if (![...now].some(([one, { label }]) => before.get(one)?.label !== label)) return [];
  const labelOf = (one: Element) => counted.get(one)?.label;
  return [...rowsIn(now).values()]
    .flatMap((rows) => [...rows.values()])
    .flatMap((row) => {
      const pairs = row.slice(1).map(([below], place) => [row[place]?.[0] ?? below, below] as const);
      const same = pairs.filter(([above, below]) => labelOf(above) === labelOf(below));
      return 2 * same.length < row.length ? same : [];
    });
}

/** What they should be called `now` that others stand before them, or don't any more, unless somebody has renumbered them. */
export function countedOn(
  before: ReadonlyMap<Element, TypedClause>,
  now: ReadonlyMap<Element, TypedClause>,
): Map<Element, ClauseNumber> {
  const labels = new Map<Element, ClauseNumber>(now);
  const old = rowsIn(before);
  for (const [article, rows] of rowsIn(now))
    for (const [name, row] of rows) {
      const counts = countOn(
        (old.get(article)?.get(name) ?? []).map(([mark, { number }]) => ({ mark, count: number })),
        row.map(([mark, { number }]) => ({ mark, written: number })),
      );
      for (const [paragraph, clause] of row) {
        const [was, count] = [before.get(paragraph), counts.get(paragraph)];
        if (!count || was?.label !== clause.label || was.article !== article) continue;
        const label = clause.as(count);
        labels.set(paragraph, { ...clause, label, path: [...clause.path.slice(0, -1), label] });
      }
    }
  return labels;
}
