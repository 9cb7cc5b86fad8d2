import { loopRounds } from "../../base/index.ts";
import { termsOf } from "./terms.ts";

/** A few sentences or rows. Bytes, since in every script they come nearer to a model's tokens than characters do. */
const PASSAGE_BYTES = 700;
const MAX_INDEXED_CHARS = 400_000;
/** A picture within a notebook or a page would leave no room for the words behind it. */
const EMBEDDED_DATA = /(?<![\w+/=])[\w+/=]{400,}/g;
/** What a search engine shows is cut at will, and often of another page than its link opens. */
const SNIPPET_WEIGHT = 0.7;
const NUMBER_WEIGHT = 2;
/** A term that so many passages have, and so large a part of all, leads to none. */
const MAX_HOLDERS = 50;
const MAX_SHARE_HELD = 0.25;
const ALREADY_SHOWN = 0.3;
const ASIDE_WEIGHT = 0.3;
/** Of a workbook, each begins with its place. */
const ROW = /^\s*(?:A\d+: )?\|/;
const TABLE_RULE = /^(?=.*\|)(?=.*-)[\s|:-]+$/;

export interface Page {
  /** Empty for what the user supplied. */
  readonly address: string;
  readonly text: string;
  readonly isSnippet: boolean;
}

export interface Passage {
  readonly page: Page;
  /** Its place among the passages of its page. */
  readonly place: number;
  readonly text: string;
  readonly terms: ReadonlySet<string>;
}

/** The sources of an answer in short pieces, found by the words and numbers that they hold. */
export class Passages {
  /** In the order of the pages. */
  readonly all: readonly Passage[];
  readonly #byTerm = new Map<string, Passage[]>();

  private constructor(all: readonly Passage[]) {
    this.all = all;
    for (const passage of all)
      for (const term of passage.terms) {
        const holders = this.#byTerm.get(term);
        if (holders) holders.push(passage);
        else this.#byTerm.set(term, [passage]);
      }
  }

  /** Pages come in order of their worth: what exceeds the bound is left out. */
  static async of(pages: readonly Page[]): Promise<Passages> {
    const all: Passage[] = [];
    // The same search result comes up in one search after the other.
    const seen = new Set<string>();
    let room = MAX_INDEXED_CHARS;
    for (const page of pages) {
      const words = page.text.replace(EMBEDDED_DATA, "");
      for (const [place, text] of piecesOf(words.slice(0, room)).entries()) {
        if (loopRounds.isFull) await loopRounds.giveWay();
        if (seen.has(text)) continue;
        seen.add(text);
        all.push({ page, place, text, terms: new Set(termsOf(text)) });
      }
      room -= Math.min(room, words.length);
    }
    return new Passages(all);
  }

  #holdersOf(term: string): readonly Passage[] {
    const holders = this.#byTerm.get(term) ?? [];
    return holders.length > MAX_HOLDERS && holders.length > this.all.length * MAX_SHARE_HELD ? [] : holders;
  }

  /** Rare words and numbers say more of what a sentence is about than those that every passage has. */
  #weightOf(term: string): number {
    const rarity = Math.log(1 + this.all.length / (1 + (this.#byTerm.get(term)?.length ?? 0)));
    return (/^\d/.test(term) ? NUMBER_WEIGHT : 1) * (0.2 + rarity);
  }

  /**
   * The passages that together hold most of the terms, the nearest first: a later one counts above all for what those
   * before it lack. The terms `aside` only tell what it is about: "It is 4%" holds no word that leads to a source.
   */
  nearestTo(terms: readonly string[], limit: number, aside: readonly string[] = []): Passage[] {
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
      let best: Passage | null = null;
      for (const [passage, score] of scores) if (!best || score > (scores.get(best) ?? 0)) best = passage;
      if (!best) break;
      chosen.push(best);
      for (const [term, weight] of weights)
        if (best.terms.has(term)) weights.set(term, weight * ALREADY_SHOWN);
    }
    return chosen;
  }
}

/** Whole lines as far as they fit; a longer paragraph is cut between sentences. A table that is cut keeps its head. */
function piecesOf(text: string): string[] {
  const pieces: string[] = [];
  let piece = "";
  let head = "";
  let last = "";
  for (const line of text.split(/(?<=\n)/)) {
    if (TABLE_RULE.test(line.trim())) head = last + line;
    else if (!ROW.test(line)) head = "";
    last = line;
    for (const part of partsOf(line)) {
      if (piece && Buffer.byteLength(piece + part) > PASSAGE_BYTES) {
        pieces.push(piece);
        piece = head.includes(line) ? "" : head;
      }
      piece += part;
    }
  }
  return [...pieces, piece].filter((words) => words.trim());
}

function partsOf(line: string): string[] {
  if (Buffer.byteLength(line) <= PASSAGE_BYTES) return [line];
  return line.split(/(?<=[。！？؟]|[.!?]\s)/).flatMap((sentence) => sentence.match(/.{1,600}/gs) ?? []);
}
