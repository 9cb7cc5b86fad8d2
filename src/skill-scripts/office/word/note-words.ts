/*
 * A text has its own word for a note, such as "n.", "Anm." or "见注", and no list has them all. What tells it is how the text goes
 * on: the number of a note says all, as in "see n. 7)", while "kept 24" goes on with what was kept. Where that is not certain,
 * whoever changes the text sees each word with its numbers, and knows at a glance which of them names notes.
 */
import type { Element } from "@xmldom/xmldom";
import type { ClauseNumbers } from "./clause-numbers.ts";
import { arabicText, nameOf, numbersOf, wordOf } from "./numbered-things.ts";
import { isSaid, type Line, type Match, OF_FIELD, type State, type Texts } from "./numbers-in-lines.ts";
import { isClauseWord } from "./numbers-in-words.ts";

/** One or several numbers behind one word, as in "notes 3, 5 and 7". "5.2", "5 %" and "5th" name none. */
const NUMBERS =
  /(?<![\p{Nd}−+]|\p{Nd}[.,:/])\p{Nd}+(?:(?:\s?[,;、，&/\p{Pd}]\s?|\s\p{L}{1,3}\s?|\p{sc=Han})\p{Nd}+)*(?!\p{Nd}|[.,:/]\p{Nd}|\s?[%‰]|(?!\p{sc=Han})\p{L})/gu;
/** Chinese has no blanks between its words. */
const WORD = String.raw`\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}])+`;
const WORD_BEFORE = new RegExp(String.raw`(${WORD})[.\s]*[\p{Ps}\p{Pi}#№]?\s*$`, "u");
const TWO_WORDS = /(?:[^\s\p{sc=Han}]+\s+){0,2}[^\s\p{sc=Han}]*$|\p{sc=Han}{1,3}[^\p{L}\p{N}]?$/u;
/** Longer than any two words are. */
const NEAR = 60;
const POINT_AND_WORD = new RegExp(String.raw`^\.?\s+(${WORD})`, "u");

interface Use {
  readonly word: string;
  /** With one more word before it, and the numbers. */
  readonly phrase: string;
  readonly written: string;
  /** Whether a mark or the end of the text follows, as behind no "O2" or "km2". */
  readonly isWhole: boolean;
  /** The word that follows, also behind a point, as in "5. März". */
  readonly next: string;
  readonly numbers: readonly { readonly value: string; readonly start: number; readonly end: number }[];
}

function usesIn({ shown, typed }: Line): Use[] {
  return Array.from(shown.matchAll(NUMBERS), ({ 0: written, index }) => {
    const lead = shown.slice(Math.max(0, index - NEAR), index);
    const rest = shown.slice(index + written.length);
    const [, word = ""] = WORD_BEFORE.exec(lead) ?? [];
    const [, next = ""] = POINT_AND_WORD.exec(rest) ?? [];
    const numbers = Array.from(written.matchAll(/\p{Nd}+/gu), ({ 0: digits, index: at }) => ({
      value: arabicText(digits),
      start: index + at,
      end: index + at + digits.length,
    }));
    return {
      word: word.toLowerCase(),
      phrase: (TWO_WORDS.exec(lead)?.[0] ?? "") + written,
      written,
      isWhole: /^\s*(?:$|\p{P})/u.test(rest) && !/(?!\p{sc=Han})\p{L}$/u.test(lead),
      next: next.toLowerCase(),
      numbers: numbers.filter(({ start, end }) => !typed.slice(start, end).includes(OF_FIELD)),
    };
  }).filter(({ word, numbers }) => word && numbers.length);
}

/** How a text uses its words beside numbers, of which notes have none above the `highest`. */
function habitsOf(texts: Texts, highest: number) {
  const words = new Map<
    string,
    { all: number; before: number; whole: number; higher: number; behind: number }
  >();
  const habitOf = (word: string) => {
    const known = words.get(word) ?? { all: 0, before: 0, whole: 0, higher: 0, behind: 0 };
    words.set(word, known);
    return known;
  };
  /** "5. März" and "6. März" end no sentence. */
  const isWhole = (use: Use) => {
    const { behind, all } = habitOf(use.next);
    return use.isWhole && !(use.next && behind > 1 && 2 * behind > all);
  };
  const uses = [...texts.values()].flatMap((line) => {
    for (const [word] of line.shown.toLowerCase().matchAll(new RegExp(WORD, "gu"))) habitOf(word).all += 1;
    return usesIn(line);
  });
  for (const { next } of uses) habitOf(next).behind += 1;
  for (const use of uses) {
    const habit = habitOf(use.word);
    habit.before += 1;
    if (isWhole(use)) habit.whole += 1;
    if (use.numbers.some(({ value }) => Number(value) > highest)) habit.higher += 1;
  }
  const namesNotes = (word: string) => {
    const { all, before, whole, higher } = habitOf(word);
    return whole > 0 && all <= 3 * before && 5 * higher <= before;
  };
  return { isWhole, namesNotes };
}

/** The marks of footnotes and endnotes with their names, such as "footnote 3". */
export function notesNamed(marks: readonly Element[], former: ClauseNumbers = new Map()): ClauseNumbers {
  const idOf = (mark: Element) => `${mark.localName} ${mark.getAttribute("w:id")}`;
  // A tracked change puts a copy in place of a mark.
  const known = new Map(Array.from(former.keys(), (mark) => [idOf(mark), mark]));
  const counts = new Map<string, number>();
  return new Map(
    marks.map((mark) => {
      const kind = `${mark.localName}`.replace("Reference", "");
      const count = (counts.get(kind) ?? 0) + 1;
      counts.set(kind, count);
      const label = `${kind} ${count}`;
      return [known.get(idOf(mark)) ?? mark, { label, path: [label], level: 0, list: kind }] as const;
    }),
  );
}

export interface NoteMatch extends Match {
  readonly use: Use;
}

export const isOfNote = (match: Match): match is NoteMatch => "use" in match;

/** Finds the numbers of a line that may name one of the notes whose number is another one now. */
export function noteNumbersIn(before: State, now: State): (line: Line) => NoteMatch[] {
  const changed = new Map(
    [...before.notes].flatMap(([mark, { label }]) =>
      now.notes.get(mark)?.label === label
        ? []
        : numbersOf(label).map((number) => [number, nameOf(wordOf(label), [number])] as const),
    ),
  );
  if (!changed.size) return () => [];
  const highest = Math.max(before.notes.size, now.notes.size);
  const captions = [...now.captions.values()].map(({ label }) => wordOf(label));
  const { isWhole, namesNotes } = habitsOf(now.texts, highest);
  const isOther = (word: string) => isClauseWord(word) || captions.some((label) => isSaid(label, word));
  return (line) =>
    usesIn(line).flatMap((found) => {
      const use = { ...found, isWhole: isWhole(found) };
      const isNamed = namesNotes(use.word) && !isOther(use.word);
      return use.numbers.flatMap((number) => {
        const name = changed.get(number.value);
        return name ? { ...number, names: [name], isNamed, isLikely: use.isWhole, use } : [];
      });
    });
}

const MOST_LISTED = 60;
const MOST_NUMBERS = 4;

/** Each word once, with its numbers, but each place where these say all. Of too many, the others are only counted. */
export function wordsBeforeNumbers(matches: readonly NoteMatch[]): string {
  const uses = [...new Set(matches.map(({ use }) => use))];
  const groups = new Map<string, Use[]>();
  for (const use of uses) {
    const id = use.isWhole ? use.phrase : `${use.word} …`;
    groups.set(id, [...(groups.get(id) ?? []), use]);
  }
  const ranked = [...groups.values()].toSorted(
    ([one], [other]) => Number(other?.isWhole) - Number(one?.isWhole),
  );
  const listed = new Set(ranked.slice(0, MOST_LISTED));
  const phrases = [...groups.values()].flatMap((group) => {
    if (!listed.has(group)) return [];
    const others = [...new Set(group.slice(1).map(({ written }) => written))];
    return [
      group[0]?.phrase,
      ...others.slice(0, MOST_NUMBERS),
      ...(others.length > MOST_NUMBERS ? ["…"] : []),
    ].join(", ");
  });
  const left = ranked.length - listed.size;
  return [...phrases, ...(left > 0 ? [`and ${left} more words`] : [])].join(" | ");
}
