/*
 * People number their clauses in more ways than can be read here. A reader notices one all the same: it looks like its
 * neighbours, or they leave its number out. So such a place is named to whoever changes the text, and nothing is decided.
 */
import type { Element } from "@xmldom/xmldom";
import { nearest, piecesOf } from "../templates/paragraphs.ts";
import { facesIn, lookOfLine, wordsIn } from "./faces.ts";
import { mostOf } from "./headings-by-hand.ts";
import { numbersOf, TAKEN_OUT, wordOf } from "./numbered-things.ts";
import type { State } from "./numbers-in-lines.ts";
import { namesClauses } from "./numbers-in-words.ts";

/** Fewer may look alike by chance. */
const LEAST = 3;
/** Of a line that its text goes on behind. */
const LONGEST = 60;

export interface Looks {
  readonly before: ReadonlyMap<Element, string>;
  readonly now: () => ReadonlyMap<Element, string>;
}

const articlesIn = ({ clauses }: State) =>
  new Set([...clauses].flatMap(([one, { path }]) => (path.length === 1 ? one : [])));

/** The looks of those paragraphs that don't look as most of the text does, tables left out. */
export function looksIn(paragraphs: Iterable<Element>): ReadonlyMap<Element, string> {
  const faceOf = facesIn(null);
  const lines = [...paragraphs].flatMap((one) => {
    if (nearest(one, ["tbl"])) return [];
    const format = lookOfLine(one, () => "");
    const looks = new Map(piecesOf(one).map((piece) => [piece, `${format}${faceOf(piece)}`]));
    const [first] = wordsIn(one);
    return first ? { one, look: looks.get(first), looks: [...looks] } : [];
  });
  const usual = mostOf(
    lines.flatMap(({ looks }) => looks),
    ([, look]) => look,
    ([piece]) => piece.textContent?.length ?? 0,
  );
  return new Map(lines.flatMap(({ one, look }) => (look && look !== usual ? [[one, look] as const] : [])));
}

/** Lines without a number that look as the clauses around them do, or where none is known, as others that may be some. */
function linesLikeClauses(
  state: State,
  looks: ReadonlyMap<Element, string>,
  isMoved: (paragraph: Element) => boolean,
): Element[] {
  const { texts, clauses, captions } = state;
  const groupsIn = (some: readonly Element[]) => {
    const groups = new Map<string, Element[]>();
    for (const one of some) {
      const look = looks.get(one);
      if (look !== undefined) groups.set(look, [...(groups.get(look) ?? []), one]);
    }
    return [...groups.values()].filter((group) => group.length >= LEAST);
  };
  const lines = [...texts].flatMap(([one, { shown }]) => (shown.trim() ? one : []));
  const articles = articlesIn(state);
  const isArticle = (one: Element) => articles.has(one);
  if (articles.size < LEAST)
    return namesClauses(Array.from(texts.values(), ({ shown }) => shown).join("\n"))
      ? groupsIn(lines).flatMap((group) => (group.some(isMoved) ? group : []))
      : [];
  const numbered = new Set(
    [...clauses.keys(), ...captions.keys()].map((one) => (texts.has(one) ? one : nearest(one, ["p"]))),
  );
  const between = lines.slice(lines.findIndex(isArticle), lines.findLastIndex(isArticle));
  return groupsIn(between).flatMap((group) =>
    2 * group.filter(isArticle).length > group.length ? group.filter((one) => !numbered.has(one)) : [],
  );
}

interface Gap {
  readonly above: Element | undefined;
  readonly below: Element;
  readonly missing: number;
}

/** Clauses before which their row leaves out a number that no other clause has, as in "1, 2, 4, 5". */
function clausesBehindGap(state: State): Gap[] {
  const articles = articlesIn(state);
  const rows = new Map<string, { one: Element; number: number }[]>();
  const found = new Set<number>();
  for (const one of state.texts.keys()) {
    const { label = "", list = "" } = (articles.has(one) && state.clauses.get(one)) || {};
    const [number = 0, ...others] = numbersOf(label).map(Number);
    if (!(number > 0) || others.length) continue;
    const row = list || wordOf(label);
    rows.set(row, [...(rows.get(row) ?? []), { one, number }]);
    found.add(number);
  }
  return [...rows.values()].flatMap((row) => {
    const steps = row.map(({ number }, place) => number - (row[place - 1]?.number ?? 0));
    const isRow = row.length >= LEAST && steps.every((step) => step === 1 || step === 2);
    const gaps = row.flatMap(({ one: below, number }, place) =>
      steps[place] === 2 && !found.has(number - 1)
        ? { above: row[place - 1]?.one, below, missing: number - 1 }
        : [],
    );
    // "In plot 2" and "In plot 4" are no clauses.
    return isRow && 2 * gaps.length < row.length ? gaps : [];
  });
}

/**
 * What may be a clause among the others, where a line has come or gone: lines that look like clauses, and numbers that are
 * left out. `areMoved` tells whether the clauses that are counted have.
 */
export function clausesNotCounted(before: State, now: State, looks: Looks, areMoved: boolean): string[] {
  const isThere = ({ texts }: State, one: Element) => Boolean(texts.get(one)?.shown.trim());
  const isMoved = (one: Element) => isThere(before, one) !== isThere(now, one);
  if (!areMoved && ![...before.texts.keys(), ...now.texts.keys()].some(isMoved)) return [];
  const present = linesLikeClauses(now, looks.now(), isMoved);
  const gone = linesLikeClauses(before, looks.before, isMoved).filter((one) => !isThere(now, one));
  if (!areMoved && !gone.length && !present.some(isMoved)) return [];
  const lineOf = (one: Element, { texts } = now) => (texts.get(one)?.shown ?? "").trim().slice(0, LONGEST);
  const places = new Map([...now.texts.keys()].map((one, place) => [one, place]));
  const placeOf = (one: Element | undefined) => (one && places.get(one)) ?? -1;
  // One may only have got a number that can be read.
  const isRead = [...now.clauses.keys()].some((one) => before.texts.has(one) && !before.clauses.has(one));
  const numberOf = (one: Element | undefined) =>
    Number(numbersOf((one && now.clauses.get(one)?.label) ?? "").at(-1) ?? 0);
  /** Somebody may have counted on from the one above. */
  const isClosed = ({ above, below, missing }: Gap) =>
    numberOf(below) <= missing && numberOf(below) === numberOf(above) + 1;
  const gaps = (isRead || gone.length ? [] : clausesBehindGap(before)).filter(
    (gap) =>
      isThere(now, gap.below) &&
      !isClosed(gap) &&
      !present.some((one) => placeOf(gap.above) < placeOf(one) && placeOf(one) < placeOf(gap.below)),
  );
  return [
    ...gone.map((one) => `${lineOf(one, before)} (${TAKEN_OUT})`),
    ...present.map((one) => lineOf(one)),
    ...gaps.map(({ below }) => `no ${numberOf(below) - 1} was found above "${lineOf(below)}"`),
  ];
}
