/*
 * A number that stays may lead elsewhere: where "2. Price and delivery" is "2. Price" now, the delivery of "clause 2" stands under
 * another one. So what names such a clause is looked at as well.
 */
import type { Element } from "@xmldom/xmldom";
import { articlesAround, type State } from "./numbers-in-lines.ts";
import { inFigures } from "./numbers-in-words.ts";

const SENTENCE_END = /[。！？；\n]|[.!?;:]["”»)\]]*\s+/u;
/** Shorter ones, such as "None.", may stand in two clauses by chance. */
const LEAST_WORDS = 4;
/** Of its first words, so many are gone that a clause may be about something else. */
const ANOTHER = 1 / 3;
/** The heading may stay above another text. */
const ANOTHER_TEXT = 3 / 5;

export interface Standing {
  readonly state: State;
  /** Where the text of each numbered line begins behind its number. */
  readonly starts: ReadonlyMap<Element, number>;
  /** Those of tables. 0 is outside. */
  readonly columns: ReadonlyMap<Element, number>;
}

interface Clause {
  /** Its number with the first words behind it, which may stand in another line or cell. */
  readonly line: string;
  /** What these are about. None where nothing stands behind the number. */
  readonly opening?: readonly string[];
  /** With all that follows. */
  readonly words: readonly string[];
}

interface Content {
  readonly clauses: ReadonlyMap<Element, Clause>;
  /** Each sentence with the clauses that have it: an item and its article. */
  readonly owners: ReadonlyMap<string, ReadonlySet<Element>>;
}

/** "[Name]" and "{{price}}" are filled. */
const IN_BRACKETS = /[\p{Ps}\p{Pi}<][^\p{Ps}\p{Pe}\p{Pf}>]*[\p{Pe}\p{Pf}>]/gu;
const wordsIn = (text: string) => text.match(/\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}]){2,}/gu) ?? [];
/** Without numbers: whoever changes a sum or a term writes about the same thing. */
const wordsAbout = (sentence = "") =>
  wordsIn(inFigures(sentence.replace(IN_BRACKETS, " "))).map((word) => word.toLowerCase());

function contentOf({ state, starts, columns }: Standing): Content {
  const articles = articlesAround(state);
  const clauses = new Map<Element, Clause>();
  const owners = new Map<string, Set<Element>>();
  let clause: Element | undefined;
  for (const [paragraph, { shown }] of state.texts) {
    const start = starts.get(paragraph);
    if (start !== undefined) {
      clause = paragraph;
      clauses.set(clause, { line: shown.trim(), words: [] });
    }
    // A clause in a table ends with that.
    if (clause && columns.get(clause) && !columns.get(paragraph)) clause = undefined;
    if (!clause) continue;
    const sentences = shown
      .slice(start)
      .split(SENTENCE_END)
      .filter((one) => wordsIn(one).length);
    const { line = "", opening, words = [] } = clauses.get(clause) ?? {};
    if (sentences.length)
      clauses.set(clause, {
        line: opening || clause === paragraph ? line : `${line} ${shown.trim()}`,
        opening: opening ?? wordsAbout(sentences[0]),
        words: [...words, ...sentences.flatMap(wordsAbout)],
      });
    for (const sentence of sentences) {
      if (wordsIn(sentence).length < LEAST_WORDS) continue;
      const letters = sentence.replace(/[^\p{L}\p{N}]+/gu, "").toLowerCase();
      const around = owners.get(letters) ?? new Set();
      owners.set(letters, around.add(clause).add(articles.get(clause) ?? clause));
    }
  }
  return { clauses, owners };
}

export interface OtherContent {
  /** Clauses that have other first words now or none, or mostly others, or from which a sentence has gone to another one. */
  readonly clauses: ReadonlySet<Element>;
  /** Those whose number stands there alone. */
  readonly emptied: ReadonlySet<Element>;
  /** How each clause begins now. */
  readonly lines: ReadonlyMap<Element, string>;
}

export function otherContentOf(before: Standing, now: Standing): OtherContent {
  const [was, is] = [before, now].map(contentOf) as [Content, Content];
  const emptied = [...was.clauses].flatMap(([one, { opening }]) =>
    opening && is.clauses.has(one) && !is.clauses.get(one)?.opening ? one : [],
  );
  const hasLost = (share: number, old: readonly string[] = [], fresh = old) => {
    const present = new Set(fresh);
    const gone = old.filter((word) => !present.has(word));
    return gone.length > 0 && gone.length >= share * old.length;
  };
  const isRenamed = ([clause, { opening, words }]: readonly [Element, Clause]) => {
    const present = is.clauses.get(clause);
    return hasLost(ANOTHER, opening, present?.opening) || hasLost(ANOTHER_TEXT, words, present?.words);
  };
  const left = [...was.owners].flatMap(([sentence, clauses]) => {
    const present = is.owners.get(sentence) ?? new Set();
    const hasMoved = [...present].some((one) => !clauses.has(one));
    return hasMoved ? [...clauses].filter((one) => !present.has(one)) : [];
  });
  const renamed = [...was.clauses].flatMap((one) => (isRenamed(one) ? one[0] : []));
  // A translation has other words everywhere, and each clause is about the same thing.
  const others = 2 * renamed.length > was.clauses.size ? [] : renamed;
  return {
    clauses: new Set([...others, ...left, ...emptied].filter((one) => is.clauses.has(one))),
    emptied: new Set(emptied),
    lines: new Map(Array.from(is.clauses, ([one, { line }]) => [one, line])),
  };
}
