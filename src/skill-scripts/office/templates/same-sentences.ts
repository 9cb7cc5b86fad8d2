/* Which sentence of a new wording says what one of the old says, by the words that both have. */
import { hasChinese } from "../look.ts";
import { LEAST_KEPT_LETTERS, unitsOf } from "./differences.ts";

const SENTENCES = new Intl.Segmenter("en", { granularity: "sentence" });

export interface Sentence {
  readonly text: string;
  readonly start: number;
  /** Without the blanks behind it. */
  readonly end: number;
}

/** What points at a note right behind a sentence, or holds its place, would hide the end that a closing mark shows. */
const NOTE_MARKS = /\p{Co}|(?<=\S)\[\S{1,9}\]/gu;

/** As in "J. Ito", "z. B. Ulm", "ca. 1766" and "Fire! they cried", which end no sentence. */
const GOES_ON = /[!?]\P{L}*\s\p{Ll}$|(?<![\p{L}\p{M}])\p{L}\.\s+\S$|\.\s+\p{N}$/u;

/** Shortened as in "Dr. Ito", or whole as in "We left Ulm. It rained". */
const SHORT_WORD = /(?<![\p{L}\p{M}])(\p{Lu}\p{Ll}{1,3}|[b-df-hj-np-tv-xz]{2,4})\.\s+\S$/u;

const closed = (text: string) => text.replace(NOTE_MARKS, (mark) => "”".repeat(mark.length));

/** A shortened word always has its stop, and neither a note nor the end of the text behind that. */
const isWhole = (word: string, texts: readonly string[]) => {
  const alone = new RegExp(`(?<![\\p{L}\\p{M}])${word}(?:(?![\\p{L}\\p{M}.])|\\.(?:”|\\s*$))`, "u");
  return texts.some((text) => alone.test(closed(text)));
};

/** The texts, such as the old and the new wording, show which short words are whole. */
export function sentencesOf(whole: string, texts: readonly string[]): Sentence[] {
  const parts: { text: string; readonly index: number }[] = [];
  for (const { segment, index } of SENTENCES.segment(closed(whole))) {
    const before = parts.at(-1);
    const start = (before?.text ?? "") + segment.charAt(0);
    const [, word] = SHORT_WORD.exec(start) ?? [];
    if (before && (GOES_ON.test(start) || (word && !isWhole(word, texts)))) before.text += segment;
    else parts.push({ text: segment, index });
  }
  return parts.map(({ text: padded, index }) => {
    const text = padded.trimEnd();
    return { text, start: index + text.length - text.trimStart().length, end: index + text.length };
  });
}

export interface Twin {
  /** From the first to the last of those that it was parted into. */
  readonly sentence: Pick<Sentence, "start" | "end">;
  /** Else only its place among the others speaks for it. */
  readonly isCertain: boolean;
  /** Whether it says nothing of another old sentence. */
  readonly isAlone: boolean;
}

/** For each old sentence the new one, or null when it is gone and the others are as before. */
export function twinsOf(old: readonly Sentence[], fresh: readonly Sentence[]): (Twin | null)[] {
  const most = Math.min(old.length, fresh.length);
  let [start, end] = [0, 0];
  while (start < most && old[start]?.text === fresh[start]?.text) start += 1;
  while (end < most - start && old.at(-1 - end)?.text === fresh.at(-1 - end)?.text) end += 1;
  const [oldRest, freshRest] = [old.slice(start, old.length - end), fresh.slice(start, fresh.length - end)];
  const shared = lettersShared(oldRest, freshRest);
  const mostOf = (letters: readonly number[]) => {
    const best = Math.max(...letters);
    return best >= LEAST_KEPT_LETTERS && isMost(best, letters) ? letters.indexOf(best) : -1;
  };
  const whole = shared.map(mostOf);
  /** Which old sentence each new one says most of. */
  const sources = freshRest.map((_, place) =>
    whole.includes(place) ? whole.indexOf(place) : mostOf(shared.map((letters) => letters[place] ?? 0)),
  );
  /** From the first to the last of those that a sentence was parted into. */
  const partsFrom = (own: number, place: number, step: 1 | -1) => {
    let last = place;
    for (let next = place + step; [own, -1].includes(sources[next] ?? oldRest.length); next += step)
      if (sources[next] === own) last = next;
    return last;
  };
  const told = shared.map((letters, own) => {
    const place = whole[own] !== -1 ? (whole[own] ?? 0) : sources.indexOf(own);
    if (place < 0) return null;
    const [first, last] = [partsFrom(own, place, -1), partsFrom(own, place, 1)];
    return isMost(sumOf(letters.slice(first, last + 1)), letters) ? { first, last } : null;
  });
  // Those that share no words are paired in their order. Of one and one, that is certain.
  const [oldLeft, freshLeft] = [
    [...oldRest.keys()].filter((index) => !told[index]),
    [...freshRest.keys()].filter(
      (index) => !told.some((one) => one && one.first <= index && index <= one.last),
    ),
  ];
  const isPair = oldLeft.length === 1 && freshLeft.length === 1;
  return old.map((_, index) => {
    const same = index < start ? fresh[index] : fresh[index - old.length + fresh.length];
    if ((index < start || index >= old.length - end) && same)
      return { sentence: same, isCertain: true, isAlone: true };
    const own = index - start;
    const inOrder = own === oldRest.length - 1 ? freshLeft.at(-1) : freshLeft[oldLeft.indexOf(own)];
    const place = inOrder ?? Math.min(own, freshRest.length - 1);
    const { first, last } = told[own] ?? { first: place, last: place };
    const [from, to] = [freshRest[first], freshRest[last]];
    const inPlace = shared.map((letters) => sumOf(letters.slice(first, last + 1)));
    const isAlone = isPair && !told[own] ? true : isMost(inPlace[own] ?? 0, inPlace);
    const isCertain = Boolean(told[own]) || isPair;
    return from && to ? { sentence: { start: from.start, end: to.end }, isCertain, isAlone } : null;
  });
}

/** More than two thirds. */
const isMost = (one: number, all: readonly number[]) => one * 3 > sumOf(all) * 2;

const sumOf = (numbers: readonly number[]) => numbers.reduce((sum, one) => sum + one, 0);

/** Of the words that stand in one old and in one new sentence alone, since "the" and "was" are in many. */
function lettersShared(old: readonly Sentence[], fresh: readonly Sentence[]): number[][] {
  const [before, after] = [old, fresh].map((sentences) =>
    sentences.map(
      ({ text }) => new Set(unitsOf(text.toLowerCase()).filter((unit) => /[\p{L}\p{N}]/u.test(unit))),
    ),
  ) as [Set<string>[], Set<string>[]];
  const isInOne = (word: string, all: readonly Set<string>[]) =>
    all.filter((one) => one.has(word)).length === 1;
  return before.map((words) => {
    const telling = [...words].filter((word) => isInOne(word, before) && isInOne(word, after));
    return after.map((others) =>
      // A Chinese character says as much as three letters.
      sumOf(
        telling.filter((word) => others.has(word)).map((word) => word.length * (hasChinese(word) ? 3 : 1)),
      ),
    );
  });
}
