/*
 * A typed "12.1" holds the number of the clause that it stands below, whatever that looks like: "12. Costs", "Article 12",
 * "DUODÉCIMA.- Gastos", or a heading that Word counts. So the numbers alone tell what belongs together.
 */
import type { Element } from "@xmldom/xmldom";
import type { ClauseNumber } from "../../../shared/word-numbering/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { type ClauseNumbers, MAIN } from "./clause-numbers.ts";
import { numbersOf } from "./numbered-things.ts";
import { type TypedClause, typedClausesIn } from "./typed-clauses.ts";
import { countOn } from "./typed-numbers.ts";

type TypedClauses = ReadonlyMap<Element, TypedClause>;

interface Standing {
  readonly order: readonly Element[];
  readonly clauses: ClauseNumbers;
}

interface Whole {
  readonly paragraph: Element;
  readonly numbers: readonly string[];
}

/**
 * Those that say their whole number, as "(2)" below "§ 3" does not. The "2." of a schedule does where "2.1" comes next, whatever
 * clause stands above it, and is one of the `articles` from then on.
 */
function wholeNumbersIn({ order, clauses }: Standing, articles: ReadonlySet<Element> = new Set()): Whole[] {
  const all = order.flatMap((paragraph) => {
    const { label, path } = clauses.get(paragraph) ?? { label: "", path: [] };
    const numbers = numbersOf(label);
    return numbers.length > 0 ? { paragraph, path, numbers } : [];
  });
  return all.filter(({ paragraph, path, numbers }, index) => {
    const isFirstBelow = all[index + 1]?.numbers.join(".") === [...numbers, 1].join(".");
    return numbers.length >= path.length || articles.has(paragraph) || isFirstBelow;
  });
}

/** For each the nearest clause above that has its number. "2.2" goes on from "2.1", whatever points stand between them. */
function articlesBy(all: readonly Whole[]): Map<Element, Element> {
  const last = new Map<string, Element>();
  const rows = new Map<string, { count: number; article: Element | undefined }>();
  const articles = new Map<Element, Element>();
  for (const { paragraph, numbers } of all) {
    const [start, count] = [numbers.slice(0, -1).join("."), Number(numbers.at(-1))];
    const row = rows.get(start);
    const article = row && count > row.count ? row.article : last.get(start);
    rows.set(start, { count, article });
    if (article) articles.set(paragraph, article);
    last.set(numbers.join("."), paragraph);
  }
  return articles;
}

/** Where each stands now, new ones too. A list of points within a clause has numbers of its own, and is no article. */
function articlesNow(
  all: readonly Whole[],
  articles: ReadonlyMap<Element, Element>,
  isOld: (paragraph: Element) => boolean,
): Map<Element, Element> {
  const known = new Set(articles.values());
  const last: Whole[] = [];
  const now = new Map<Element, Element>();
  for (const one of all) {
    const { paragraph, numbers } = one;
    const [article, before] = [last[numbers.length - 2], last[numbers.length - 1]];
    if (article) now.set(paragraph, article.paragraph);
    const isNext = Number(numbers.at(-1)) === Number(before?.numbers.at(-1) ?? 0) + 1;
    if (!known.has(paragraph) && (isOld(paragraph) || !isNext)) continue;
    last.length = Math.min(last.length, numbers.length - 1);
    last[numbers.length - 1] = one;
  }
  return now;
}

/** What typed sub-clauses should be called where their clause has another number `now`, unless somebody has renumbered them. */
export function subClausesDue(
  typed: { readonly before: TypedClauses; readonly now: TypedClauses },
  before: Standing,
  now: Standing,
): Map<Element, ClauseNumber> {
  const wholeBefore = wholeNumbersIn(before);
  const articles = articlesBy(wholeBefore);
  const above = articlesNow(wholeBefore, articles, () => true);
  const whole = wholeNumbersIn(now, new Set(articles.values()));
  const numbers = new Map(whole.map((one) => [one.paragraph, one.numbers]));
  const isAsBefore = (one: Element) => typed.before.get(one)?.label === typed.now.get(one)?.label;
  const rows = new Map<Element, [Element, TypedClause][]>();
  for (const [one, article] of articlesNow(whole, articles, (paragraph) => before.clauses.has(paragraph))) {
    const clause = typed.now.get(one);
    // The "1.1" of a schedule may stand below clause 20 without being a part of it.
    const isOfAnother = articles.get(one) !== above.get(one);
    if (clause?.start && !isOfAnother) rows.set(article, [...(rows.get(article) ?? []), [one, clause]]);
  }
  const due = new Map<Element, ClauseNumber>();
  for (const [article, row] of rows) {
    const old = [...typed.before].filter(([one]) => articles.get(one) === article);
    const counts = countOn(
      old.map(([mark, { number }]) => ({ mark, count: number })),
      row.map(([mark, { number }]) => {
        const hasCome = isAsBefore(mark) && articles.get(mark) !== article;
        return { mark, written: hasCome ? null : number };
      }),
    );
    for (const [one, clause] of row) {
      if (!articles.has(one) || !isAsBefore(one)) continue;
      const label = clause.as(counts.get(one) ?? clause.number, numbers.get(article));
      numbers.set(one, numbersOf(label));
      due.set(one, { ...clause, label, path: [...clause.path.slice(0, -1), label] });
    }
  }
  return due;
}

/** The numbers of all, such as "12.1", whether they are typed or counted by Word. */
export async function subClausesOf(
  file: OfficePackage,
  counted: ClauseNumbers,
): Promise<ReadonlySet<string>> {
  if (!file.has(MAIN)) return new Set();
  const typed = await typedClausesIn(file, counted);
  const numbers = [...counted.values(), ...typed.values()].map(
    ({ label }) => /\p{Nd}+(?:\.\p{Nd}+)+/u.exec(label)?.[0],
  );
  return new Set(numbers.flatMap((one) => one ?? []));
}
