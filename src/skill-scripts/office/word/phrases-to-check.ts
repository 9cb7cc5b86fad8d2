/*
 * A text may name its clauses in words of any language, such as "la cláusula decimoprimera" and "the thirty-fourth clause", which
 * nobody here can read. Whoever changes the text can. So they get each phrase that stands where such a number would stand.
 */
import type { CountedInWords } from "./headings-in-words.ts";
import { type Row, wordOf } from "./numbered-things.ts";
import { isInSquareBrackets, LONGEST_PREPOSITION, type State, wordsForNames } from "./numbers-in-lines.ts";
import { inFigures, isClauseWord, isInWords, isSameWord } from "./numbers-in-words.ts";
import { arabicOf, romanOf } from "./typed-numbers.ts";

interface Word {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

const WORD = /[\p{L}\p{M}\p{N}]+(?:[-’'.][\p{L}\p{M}\p{N}]+)*/gu;
/** Between words that belong together. */
const WITHIN_PHRASE = /^(?:[^\S\n]|[,\p{Pd}\p{Pi}\p{Pf}"„])+$/u;
/** Such as "and" between two numbers, and "Art." in front of one. */
const LONGEST_JOINT = 4;
/** Words that stand behind so many others, as "the" and "is" do, are no numbers. */
const COMMON = 12;
const MOST_BEHIND = 4;

const isNumber = ({ text }: Word) => /^\p{N}/u.test(text) || romanOf(text) > 0 || arabicOf(text) > 0;

function commonWords(lines: readonly (readonly Word[])[]): (word: Word) => boolean {
  const before = new Map<string, Set<string>>();
  for (const words of lines)
    for (const [place, { text }] of words.entries()) {
      const others = before.get(text.toLowerCase()) ?? new Set();
      before.set(text.toLowerCase(), others.add(words[place - 1]?.text.toLowerCase() ?? ""));
    }
  return ({ text }) => (before.get(text.toLowerCase())?.size ?? 0) >= COMMON;
}

interface Texts {
  readonly before: State;
  readonly now: State;
  readonly inWords: CountedInWords;
}

/** Words before a number that is written as lines begin, as in "la clàusula 2a" where one begins with "2a.-". */
function wordsBeforeLabels(lines: readonly { readonly shown: string }[]): string[] {
  const words = lines.map(({ shown }) => shown.match(WORD) ?? []);
  const starts = new Set(words.flatMap(([first = ""]) => (/^\p{Nd}+\p{L}/u.test(first) ? first : [])));
  return words.flatMap((line) =>
    line.filter(
      (word, place) =>
        word.length > LONGEST_PREPOSITION && starts.has(line[place + 1] ?? "") && /^\p{L}/u.test(word),
    ),
  );
}

/** Whether a word stands where this text has its word for a clause. */
function namingIn({ before, now }: Texts, numbers: ReadonlySet<string>): (word: Word) => boolean {
  const labels = new Set([...before.clauses.values()].map(({ label }) => wordOf(label)).filter(Boolean));
  // "Octava" makes a clause of "condición octava".
  const lines = [...now.texts.values()].map((line) => ({ ...line, shown: inFigures(line.shown) }));
  const isNaming = wordsForNames(lines);
  for (const noun of wordsBeforeLabels(lines)) labels.add(noun);
  return remembered(
    (text) =>
      isClauseWord(text) ||
      (text.length > LONGEST_PREPOSITION && isNaming(text, numbers)) ||
      [...labels].some((label) => isSameWord(label, text)),
  );
}

/** A long text has each of its words many times. */
function remembered(decide: (text: string) => boolean): (word: Word) => boolean {
  const answers = new Map<string, boolean>();
  return ({ text }) => {
    const answer = answers.get(text) ?? decide(text);
    answers.set(text, answer);
    return answer;
  };
}

interface Line {
  readonly shown: string;
  readonly words: readonly Word[];
}

interface Signs {
  /** Whether the text calls its clauses by this word. */
  readonly isNoun: (word: Word) => boolean;
  readonly isCommon: (word: Word) => boolean;
  /** Whether this is a word for a number whose clause has another one now. */
  readonly isMoved: (word: Word) => boolean;
}

/** The words of each line, without the number that it begins with. */
function linesOf({ now, inWords }: Texts): Line[] {
  return Array.from(now.texts, ([paragraph, { shown }]) => {
    const { lead = "", word = "" } = inWords.now.get(paragraph) ?? {};
    const own = lead.length + word.length;
    const found = Array.from(inFigures(shown).matchAll(WORD), ({ 0: text, index: start }) => ({
      ...{ text, start, end: start + text.length },
    }));
    return { shown, words: found.filter(({ start }) => start >= own) };
  });
}

function phrasesIn({ shown, words }: Line, { isNoun, isCommon, isMoved }: Signs): string[] {
  /** The word at this place, if it belongs together with its neighbour at the other. */
  const at = (place: number, neighbour: number): Word | undefined => {
    const [first, last] = [words[Math.min(place, neighbour)], words[Math.max(place, neighbour)]];
    if (!first || !last) return undefined;
    const between = shown.slice(first.end, last.start);
    const isShortened = between === ". " && first.text.length <= LONGEST_JOINT && isNoun(first);
    return isShortened || WITHIN_PHRASE.test(between) ? words[place] : undefined;
  };
  const isUnread = (word: Word | undefined): word is Word =>
    word !== undefined && !isNumber(word) && !isCommon(word);
  /** Up to the last that may be a number, or null where all are read. */
  const endBehind = (noun: number): number | null => {
    let [end, hasUnread] = [noun, false];
    for (let place = noun + 1; place <= noun + MOST_BEHIND; place += 1) {
      const [word, next] = [at(place, place - 1), at(place + 1, place)];
      if (!word || isNoun(word)) break;
      const isJoint = place > noun + 1 && word.text.length <= LONGEST_JOINT && !isNumber(word);
      if (isJoint && next && (isNumber(next) || isUnread(next))) continue;
      if (!isNumber(word) && !isUnread(word)) break;
      // "Clause no. 5" is in figures.
      hasUnread ||= !isNumber(word) && !(next && /^\p{Nd}/u.test(next.text));
      end = place;
    }
    return hasUnread ? end : null;
  };
  let done = -1;
  return words.flatMap((word, place) => {
    if (place <= done) return [];
    const [above, next] = [at(place - 1, place), at(place + 1, place)];
    const phrase = (from: Word | undefined, to: Word | undefined) =>
      shown.slice((from ?? word).start, (to ?? word).end);
    if (!isNoun(word)) return isMoved(word) ? phrase(above, next) : [];
    if (next && isNumber(next) && !isInWords(next.text)) return [];
    const end = endBehind(place);
    done = end ?? done;
    if (end === null && ((next && isNumber(next)) || !isUnread(above))) return [];
    return phrase(isUnread(above) ? above : word, words[end ?? place]);
  });
}

/** Each once, however often it stands there. `rows` are those of the clauses that have another number now. */
export function phrasesToCheck(rows: readonly Row[], texts: Texts): string[] {
  const counts = new Set(
    rows.flatMap((row) =>
      row.chapter.length || row.article || isInSquareBrackets(row) ? [] : [...row.counts],
    ),
  );
  if (!counts.size) return [];
  const unread = [...texts.inWords.before.values()].flatMap(({ word, known, number }) =>
    !known && counts.has(`${number}`) ? word : [],
  );
  const lines = linesOf(texts);
  const signs: Signs = {
    isNoun: namingIn(texts, new Set(rows.flatMap(({ all }) => [...all]))),
    isCommon: commonWords(lines.map(({ words }) => words)),
    isMoved: remembered((text) => unread.some((one) => isSameWord(one, text))),
  };
  return [...new Set(lines.flatMap((line) => phrasesIn(line, signs)))];
}
