/*
 * A text may name a paragraph by its place in a clause, as in "the third paragraph of clause 2" and "第七条第二款". Each language
 * has words of its own for that, but always a number beside the one of the clause. Only a reader can tell what it means.
 */
import type { Element } from "@xmldom/xmldom";
import { nearest } from "../templates/paragraphs.ts";
import { type Row, rowsIn } from "./numbered-things.ts";
import {
  articlesAround,
  type Line,
  type Match,
  matchesIn,
  NEAR,
  SENTENCE_END,
  type Search,
  type State,
} from "./numbers-in-lines.ts";

export interface ParagraphsMoved {
  readonly label: string;
  /** Finds the name of the clause. */
  readonly clause: readonly Row[];
  /** What its paragraphs may be called that stand elsewhere in it now. */
  readonly paragraphs: Row;
}

function paragraphsOf(state: State): Map<Element, Element[]> {
  const paragraphs = new Map<Element, Element[]>();
  for (const [one, article] of articlesAround(state))
    if (!state.clauses.has(one) && state.texts.get(one)?.shown.trim() && !nearest(one, ["tbl"]))
      paragraphs.set(article, [...(paragraphs.get(article) ?? []), one]);
  return paragraphs;
}

/** The clauses in which other paragraphs have another place than before. One more at the end moves none. */
export function paragraphsMoved(before: State, now: State): ParagraphsMoved[] {
  const present = paragraphsOf(now);
  return [...paragraphsOf(before)].flatMap(([meant, paragraphs]) => {
    const [old, clause] = [before.clauses.get(meant), now.clauses.get(meant)];
    const standing = present.get(meant) ?? [];
    // The line with the number of the clause may be its first paragraph.
    const counts = new Set(
      paragraphs.flatMap((one, place) => (one === standing[place] ? [] : [`${place + 1}`, `${place + 2}`])),
    );
    if (!old || !clause || !counts.size) return [];
    const article = { meant, article: undefined, was: old.label, now: clause.label };
    return {
      label: clause.label,
      clause: rowsIn([{ before: new Map([[meant, old]]), now: new Map() }]),
      paragraphs: { word: "", chapter: [], counts, all: counts, article },
    };
  });
}

/** "From 2 to 3 g" names no paragraph, however often a text has that. */
const isNoName = () => false;

/** The numbers of a line that may name one of these paragraphs. */
export function paragraphsNamedIn(
  line: Line,
  paragraph: Element,
  search: Search,
  { moved, isOwn }: { moved: readonly ParagraphsMoved[]; isOwn: (match: Match) => boolean },
): Match[] {
  return moved.flatMap(({ label, clause, paragraphs }) => {
    const numbers = matchesIn(line, paragraph, { ...search, rows: [paragraphs], isNaming: isNoName }).filter(
      (match) => !isOwn(match),
    );
    if (!numbers.length) return [];
    const names = matchesIn(line, paragraph, { ...search, rows: clause }).filter(({ isNamed }) => isNamed);
    const isBeside = (one: Match, other: Match) => {
      const [first, last] = one.start < other.start ? [one, other] : [other, one];
      const between = line.shown.slice(first.end, last.start);
      return one.start !== other.start && between.length <= NEAR && !SENTENCE_END.test(between);
    };
    const found = numbers.filter((number) => number.isNamed || names.some((name) => isBeside(name, number)));
    const starts = new Set(found.map(({ start }) => start));
    const besideThem = names.filter(
      (name) => !starts.has(name.start) && found.some((one) => isBeside(one, name)),
    );
    return [...found, ...besideThem].map((match) => ({ ...match, names: [], isNamed: true, article: label }));
  });
}
