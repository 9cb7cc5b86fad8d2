import { setImmediate as nextRound } from "node:timers/promises";
import { termPattern } from "./term-pattern.ts";

/**
 * One way to say a thing, in a form that a JSON file can hold. Case never counts.
 *
 * - `"fix"`: a term in Latin letters matches whole words with the usual endings ("fixes", "fixing", but not
 *   "prefix"). Chinese and Arabic terms match anywhere. A blank stands for any white space.
 * - `"=not"`: exactly this word, touching no letter, digit or underscore.
 * - `["remove", 12, ["background", "logo"]]`: parts in this order. A list is a choice, and a number allows that
 *   many characters of the same line in between; without one, only white space may stand there.
 * - A regular expression, alone or as a part, for what words cannot say.
 */
export type Entry = Term | readonly (Term | number | readonly Term[])[];
type Term = string | RegExp;

const NOTHING = "(?!)";

function anyOf(entries: readonly Entry[]): string {
  const patterns = entries.filter((entry) => typeof entry !== "string" || entry.trim()).map(entryPattern);
  return patterns.length ? `(?:${patterns.join("|")})` : NOTHING;
}

function entryPattern(entry: Entry): string {
  if (typeof entry === "string") return termPattern(entry);
  if (entry instanceof RegExp) return `(?:${entry.source})`;
  return entry
    .map((part, index) => {
      if (typeof part === "number") return `.{0,${part}}?`;
      const followsPart = index > 0 && typeof entry[index - 1] !== "number";
      const choices = typeof part === "string" || part instanceof RegExp ? [part] : part;
      return (followsPart ? "\\s*" : "") + anyOf(choices);
    })
    .join("");
}

/** Until `compileVocabularies` takes them. Later ones are compiled when they are needed, and may go. */
let uncompiled: Vocabulary[] | null = [];

/** A word list to match against a request. It is compiled at its first use, so it may be built at load time. */
export class Vocabulary {
  readonly #entries: readonly Entry[];
  #compiled: RegExp | undefined;

  /** Several lists, as those of several languages, count as one. */
  constructor(...lists: readonly (readonly Entry[])[]) {
    this.#entries = lists.flat();
    uncompiled?.push(this);
  }

  get #pattern(): RegExp {
    this.#compiled ??= new RegExp(anyOf(this.#entries), "gi");
    return this.#compiled;
  }

  occursIn(text: string): boolean {
    return text.search(this.#pattern) >= 0;
  }

  /** The leftmost match. Of entries that match at the same place, the first listed wins. */
  firstIn(text: string): { readonly start: number; readonly end: number } | null {
    for (const { index, 0: found } of text.matchAll(this.#pattern))
      return { start: index, end: index + found.length };
    return null;
  }

  /** Of the entry that the text begins with; 0 when it begins with none. */
  lengthAtStartOf(text: string): number {
    const found = this.firstIn(text);
    return found?.start === 0 ? found.end : 0;
  }

  replaceIn(text: string, replacement: string): string {
    return text.replace(this.#pattern, () => replacement);
  }
}

/** For a text this long, a pattern becomes fast code at its first use, and need not be compiled twice. */
const LONG = 1000;
/** Each kind of text has code of its own. */
const WARM_UP_TEXTS = ["a".repeat(LONG), "字".repeat(LONG)];

/**
 * Compiles all word lists, and what else `matchers` look for, so that the first messages need not wait for that. One a
 * round, since some take long.
 */
export async function compileVocabularies(...matchers: ((text: string) => unknown)[]): Promise<void> {
  const lists = uncompiled ?? [];
  uncompiled = null;
  // The matchers use most of the lists, and would compile them all in one round.
  for (const match of [...lists.map((list) => (text: string) => list.occursIn(text)), ...matchers]) {
    for (const text of WARM_UP_TEXTS) match(text);
    await nextRound();
  }
}

/** One vocabulary for each name of the first table, with what the tables of the other languages have under it. */
export function vocabulariesOf<Name extends string>(
  first: Readonly<Record<Name, readonly Entry[]>>,
  ...others: readonly Readonly<Partial<Record<NoInfer<Name>, readonly Entry[]>>>[]
): Record<Name, Vocabulary> {
  const names = Object.keys(first) as Name[];
  const vocabularyOf = (name: Name) =>
    new Vocabulary(first[name], ...others.map((table) => table[name] ?? []));
  return Object.fromEntries(names.map((name) => [name, vocabularyOf(name)])) as Record<Name, Vocabulary>;
}
