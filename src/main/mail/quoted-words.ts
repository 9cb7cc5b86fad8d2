/* What one mail has from another: each program puts other signs before what it quotes, and breaks its lines elsewhere. */

import { WORD } from "../base/mail-words.ts";

/** Fewer words in a row may be anybody's own. */
const FEWEST_WORDS = 4;
/** Of what a mail tells, in a copy of it that somebody passes on. */
const MOST_OF_MAIL = 0.8;

/** Each few words that follow each other. */
function runsOf(words: readonly string[]): string[] {
  const count = Math.max(0, words.length - FEWEST_WORDS + 1);
  return words.slice(0, count).map((_word, at) => words.slice(at, at + FEWEST_WORDS).join(" "));
}

const wordsOf = (text: string): string[] => text.toLowerCase().match(WORD) ?? [];

/** What a mail says itself, with "…" for the words that it has from the other. */
export function withoutQuoted(text: string, other: string): string {
  const quoted = new Set(runsOf(wordsOf(other)));
  const words = [...text.matchAll(WORD)];
  const isQuoted = runsOf(words.map(([word]) => word.toLowerCase())).map((run) => quoted.has(run));
  let own = "";
  let end = 0;
  for (const [at, { 0: word, index }] of words.entries()) {
    if (!isQuoted.slice(Math.max(0, at - FEWEST_WORDS + 1), at + 1).includes(true)) continue;
    own += `${text.slice(end, index)}…`;
    end = index + word.length;
  }
  return (own + text.slice(end)).replace(/…(?:[^\p{L}\p{M}\p{N}…]*…)+/gu, "…").trim();
}

/** Whether a mail passes the other one on, nearly as it is. */
export function passesOn(text: string): (other: string) => boolean {
  const runs = new Set(runsOf(wordsOf(text)));
  return (other) => {
    // Most mails are shorter, and need not be compared.
    if (text.length < other.length * MOST_OF_MAIL) return false;
    const all = runsOf(wordsOf(other));
    return all.length > 0 && all.filter((run) => runs.has(run)).length >= all.length * MOST_OF_MAIL;
  };
}
