import { distinct } from "../../../shared/values/index.ts";
import { loopRounds } from "../../base/index.ts";
import { valuesIn } from "./number-values.ts";
import { termsOf } from "./terms.ts";

/** A table with its head, or a paragraph with what stands around it. */
const PASSAGE_CHARS = 600;
const MAX_INDEXED_CHARS = 400_000;
/** What a search engine shows is cut at will, and often of another page than its link opens. */
const SNIPPET_WEIGHT = 0.7;
const NUMBER_WEIGHT = 2;
const MAX_HOLDERS = 50;
const ALREADY_SHOWN = 0.3;
const ASIDE_WEIGHT = 0.3;

export interface Page {
  /** Empty for what the user supplied. */
  readonly address: string;
  readonly text: string;
  readonly isSnippet: boolean;
}

export interface Passage {
  readonly page: Page;
  readonly text: string;
  readonly terms: ReadonlySet<string>;
}

/** The sources of an answer in pieces that a judge can read, found by the words and numbers that they hold. */
export class Passages {
  readonly #passages: Passage[] = [];
  readonly #byTerm = new Map<string, Passage[]>();
  /** All that their numbers may mean. */
  readonly values = new Set<number>();

  /** Pages come in order of their worth: what exceeds the bound is left out. */
  static async of(pages: readonly Page[]): Promise<Passages> {
    const passages = new Passages();
    let room = MAX_INDEXED_CHARS;
    for (const page of pages) {
      for (const text of piecesOf(page.text.slice(0, room))) {
        if (loopRounds.isFull) await loopRounds.giveWay();
        passages.#add({ page, text, terms: new Set(termsOf(text)) });
      }
      room -= Math.min(room, page.text.length);
    }
    return passages;
  }

  #add(passage: Passage): void {
    this.#passages.push(passage);
    for (const value of valuesIn(passage.text)) this.values.add(value);
    for (const term of passage.terms) {
      const holders = this.#byTerm.get(term);
      if (holders) holders.push(passage);
      else this.#byTerm.set(term, [passage]);
    }
  }

  /** A word that every other passage has leads to none. */
  #holdersOf(term: string): readonly Passage[] {
    const holders = this.#byTerm.get(term) ?? [];
    return holders.length > MAX_HOLDERS && holders.length * 4 > this.#passages.length ? [] : holders;
  }

  /** Rare words and numbers say more of what a sentence is about than those that every passage has. */
  #weightOf(term: string): number {
    const rarity = Math.log(1 + this.#passages.length / (1 + (this.#byTerm.get(term)?.length ?? 0)));
    return (/^\d/.test(term) ? NUMBER_WEIGHT : 1) * (0.2 + rarity);
  }

  /**
   * The passages that together hold most of the terms: a later one counts above all for what those before it lack.
   * Where nothing holds any, the first one tells at least what the sources are about. The terms `aside` only tell what it is about: "It is 4%" holds no word that leads to a source.
   */
  bestFor(terms: readonly string[], limit: number, aside: readonly string[] = []): Passage[] {
    const weights = new Map([
      ...aside.map((term) => [term, this.#weightOf(term) * ASIDE_WEIGHT] as const),
      ...terms.map((term) => [term, this.#weightOf(term)] as const),
    ]);
    const chosen: Passage[] = [];
    while (chosen.length < limit) {
      const scores = new Map<Passage, number>();
      for (const [term, weight] of weights)
        for (const passage of this.#holdersOf(term))
          if (!chosen.includes(passage))
            scores.set(
              passage,
              (scores.get(passage) ?? 0) + weight * (passage.page.isSnippet ? SNIPPET_WEIGHT : 1),
            );
      const best = [...scores].reduce<readonly [Passage | null, number]>(
        (leader, entry) => (entry[1] > leader[1] ? entry : leader),
        [null, 0],
      )[0];
      if (!best) break;
      chosen.push(best);
      for (const [term, weight] of weights)
        if (best.terms.has(term)) weights.set(term, weight * ALREADY_SHOWN);
    }
    return chosen.length > 0 ? chosen : this.#passages.slice(0, 1);
  }

  /** How many of the words stand together in the passage that has most of them, from 0 to 1. */
  shareTogether(words: readonly string[]): number {
    const wanted = distinct(words);
    const found = new Map<Passage, number>();
    for (const word of wanted)
      for (const passage of this.#byTerm.get(word) ?? []) found.set(passage, (found.get(passage) ?? 0) + 1);
    return wanted.length === 0 ? 1 : [...found.values()].reduce((a, b) => Math.max(a, b), 0) / wanted.length;
  }
}

/** Whole lines as far as they fit; a longer paragraph is cut between sentences. */
function piecesOf(text: string): string[] {
  const pieces: string[] = [];
  let piece = "";
  for (const part of text.split(/(?<=\n)|(?<=[。！？؟]|[.!?]\s)/)) {
    for (let at = 0; at < part.length; at += PASSAGE_CHARS) {
      const next = part.slice(at, at + PASSAGE_CHARS);
      if (piece.length + next.length > PASSAGE_CHARS) {
        pieces.push(piece);
        piece = "";
      }
      piece += next;
    }
  }
  return [...pieces, piece].map((words) => words.trim()).filter(Boolean);
}
