import type { EvidenceCorpus } from "./evidence-corpus.ts";
import { isInOtherLanguage } from "./languages.ts";
import type { Passage } from "./passages.ts";
import { termsOf } from "./terms.ts";

export const QUOTATION =
  /"([^"\n]{8,600})"|“([^”\n]{8,600})”|«([^»\n]{8,600})»|„([^“”\n]{8,600})[“”]|[「『]([^」』\n]{4,600})[」』]|“([^”\n]{4,600})”/g;
const OMISSION = /\.{3}|…+|\[[^\]]*\]|\([^)]*\)/;
/** Fewer words are a term, a title or a distance that the writer keeps. */
const MIN_WORDS = 4;
const MIN_HAN = 7;

const wordsOf = (text: string) => text.match(/(?:(?!\p{Script=Han})[\p{L}\p{N}’'])+/gu) ?? [];
const isLong = (text: string) =>
  wordsOf(text).length >= MIN_WORDS || (text.match(/\p{Script=Han}/gu) ?? []).length >= MIN_HAN;

/** Sources differ in signs and blanks, and a passage may end within the quotation. */
const SAME_WORDS = 0.8;

/** The quotations of a text that no source holds word for word. A source in another language can hold none of them. */
export function openQuotations(text: string, nearest: readonly Passage[], corpus: EvidenceCorpus): string[] {
  const pairs = new Set(nearest.flatMap((passage) => pairsOf(termsOf(passage.text))));
  const isHeld = (part: string) => {
    const wanted = pairsOf(termsOf(part));
    return wanted.filter((pair) => pairs.has(pair)).length >= wanted.length * SAME_WORDS;
  };
  return [...text.matchAll(QUOTATION)]
    .map((found) => found.slice(1).find(Boolean) ?? "")
    .filter((quotation) => isLong(quotation) && !isInOtherLanguage(quotation, corpus.observed))
    .filter((quotation) => !corpus.supplied.includes(quotation) && !quotation.split(OMISSION).every(isHeld));
}

const pairsOf = (terms: readonly string[]) => terms.slice(1).map((term, index) => `${terms[index]} ${term}`);
