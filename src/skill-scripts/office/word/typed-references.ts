import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { articlesOf, type ClauseNumbers } from "./clause-numbers.ts";

/** The text of a paragraph. What fields show in it is left out of `typed`, in which all else has the same place. */
export interface Line {
  readonly typed: string;
  readonly shown: string;
  /** `ADDED` in place of each letter that a tracked change has put in. */
  readonly added: string;
}

export interface CountedText {
  readonly clauses: ClauseNumbers;
  readonly texts: ReadonlyMap<Element, Line>;
  /** The clauses without the tracked changes that wait there. */
  readonly rejected?: ClauseNumbers | undefined;
}

export interface TypedReference {
  /** "§ 3 Abs. " before the number of a clause. */
  readonly article: string;
  /** Its number now, or "". */
  readonly now: string;
  /** Where it stands. */
  readonly paragraph: Element;
  readonly start: number;
  readonly end: number;
  /** What it names. */
  readonly meant: Element;
}

export const ADDED = "+";

/** Whoever has changed one number of "§§ 4 and 7" has looked at both. */
export const isAdded = ({ added }: Line, start: number, end: number): boolean =>
  added.slice(start, end).includes(ADDED);

/** As in "2–4" and "2~4", within a class of letters. */
export const DASH = String.raw`\p{Pd}~～`;

/** Takes the place of each letter of a field. */
export const OF_FIELD = "…";

/** "§ 4 Abs. 2": how far the number of the article may stand before that of its clause. */
const MOST_BETWEEN = 20;

/**
 * Places of the text that seem to name a clause whose number has changed. Whether "clause 3"
 * is that of this text, or "for 3 months" is meant, only a reader can tell. The more likely ones come first. Where there are
 * `former` texts, those are left out that surely stood in them already.
 */
export function typedReferences(
  before: CountedText,
  after: CountedText,
  isMeant: (line: Line, start: number, end: number) => boolean = () => true,
  former?: ReadonlyMap<Element, Line>,
): TypedReference[] {
  const [likely, others]: TypedReference[][] = [[], []];
  const withNumber = new Map<string, Element[]>();
  for (const [paragraph, { typed }] of before.texts)
    for (const number of new Set(numbersIn(typed))) {
      const known = withNumber.get(number);
      if (known) known.push(paragraph);
      else withNumber.set(number, [paragraph]);
    }
  const labels = new Set<string>();
  const [articlesBefore, articles] = [articlesOf(before.clauses), articlesOf(after.clauses)];
  const isElsewhere = (one: Element) =>
    after.clauses.has(one) && articlesBefore.has(one) && articlesBefore.get(one) !== articles.get(one);
  const movedAway = new Set([...before.clauses.keys()].filter(isElsewhere));
  const articlesRejected = articlesOf(before.rejected ?? new Map());
  const isBack = (one: Element) =>
    movedAway.has(one) && articlesRejected.has(one) && articlesRejected.get(one) === articles.get(one);
  const meantRejected = new Map([...(after.rejected ?? [])].map(([one, { path }]) => [path.join("\n"), one]));
  const usage = usageIn(before.texts.values());
  const counts = new Set(
    [before, after].flatMap(({ clauses }) => [...clauses.values()].flatMap(({ label }) => countsIn(label))),
  );
  for (const [meant, { label, path }] of before.clauses) {
    const clause = after.texts.has(meant) ? after.clauses.get(meant) : undefined;
    const whole = clause?.path.join(" ") ?? "";
    const now = (movedAway.has(meant) ? whole : clause?.label) ?? "";
    const article = path.slice(0, -1);
    const key = [...article, label].join("\n");
    const isSame = now === label;
    // What was written before somebody's tracked changes may have been right then, and be so again.
    const rejected = meantRejected.get(key);
    const isRightAgain =
      rejected !== undefined && rejected !== meant && after.clauses.get(rejected)?.path.join("\n") === key;
    const isSought = path.length > 0 && !(isSame && !(article.length && movedAway.size)) && !labels.has(key);
    const pattern = isSought ? patternOf(label, usage) : null;
    labels.add(key);
    if (!pattern) continue;
    const number = numbersIn(label).at(-1);
    for (const paragraph of number ? (withNumber.get(number) ?? []) : before.texts.keys()) {
      if (isSame && !movedAway.has(paragraph)) continue;
      const line = before.texts.get(paragraph) ?? NO_LINE;
      const { typed: text, shown } = line;
      const own = before.clauses.get(paragraph)?.path ?? [];
      for (const { 0: words, index } of text.matchAll(pattern)) {
        const range = [index, index + words.length] as const;
        if (!isMeant(line, ...range) || (isRightAgain && !isAdded(line, ...range))) continue;
        const lead = shown.slice(Math.max(0, index - LONGEST), index);
        const of = articleMeant(article, LETTER.test(words) ? lead.replace(BEHIND_NUMBER, "") : lead, own);
        const isNumber = /^\p{N}+$/u.test(words);
        if (!of || (of === "own" && isNumber && !usage.isSign(lead, text.slice(index + words.length))))
          continue;
        // No clause names itself, and one that is back where it stood means what it meant there.
        if (of === "own" && (meant === paragraph || isBack(paragraph))) continue;
        // "Under paragraph 1" goes along with its own paragraph, and would mean another one there.
        const isLeft =
          of === "own" && movedAway.has(paragraph) && articles.get(meant) !== articles.get(paragraph);
        if (isSame && !isLeft) continue;
        const present = after.texts.get(paragraph) ?? NO_LINE;
        const same = { pattern, text, range, counts };
        if (former && follow({ ...same, now: former.get(paragraph)?.typed ?? "" })) continue;
        const [start, end] = follow({ ...same, now: present.typed }) ?? [];
        if (start === undefined || end === undefined) continue;
        const leadNow = article.length ? present.shown.slice(Math.max(0, start - LONGEST), start) : "";
        (isNumber ? others : likely)?.push({
          article: ARTICLE.exec(leadNow)?.[0] ?? "",
          now: (isLeft ? whole : now).replace(/\.+$/, ""),
          ...{ paragraph, start, end, meant },
        });
      }
    }
  }
  return [...(likely ?? []), ...(others ?? [])];
}

/**
 * What somebody has written in the same change, by a number that is another's now. Only they know whether they counted as
 * before or as after the change.
 */
export function writtenAnew(
  references: readonly TypedReference[],
  before: CountedText,
  after: CountedText,
  areCaptions = false,
): TypedReference[] {
  const owners = new Map([...after.clauses].map(([one, { path }]) => [path.join("\n"), one]));
  const isSign = signsOf(before);
  const isMoreOften = (label: string, one: Element, texts: CountedText["texts"], others: typeof texts) => {
    const [number] = countsIn(label).slice(-1);
    const [times, ofOthers] = [texts, others].map(
      (all) => countsIn(all.get(one)?.typed ?? "").filter((count) => count === number).length,
    ) as [number, number];
    return times > ofOthers;
  };
  return references.flatMap((one) => {
    const { paragraph, start, end, meant, now } = one;
    const { label = "", path = [] } = before.clauses.get(meant) ?? {};
    const text = after.texts.get(paragraph)?.typed ?? "";
    // The second one on a line or below it, which has followed.
    if (areCaptions && after.clauses.has(paragraph) && /(?:\n|\s{2})\s*$/.test(text.slice(0, start)))
      return [];
    const isBare = !areCaptions && /^\p{N}+$/u.test(text.slice(start, end)) && !label.startsWith("[");
    if (isBare && !isSign(text.slice(0, start))) return [];
    const hint = { ...one, now: `the former ${label.replace(/\.+$/, "")} is ${now || "taken out"} now` };
    const owner = owners.get(path.join("\n"));
    if (!owner) return hint;
    const former = before.clauses.get(owner);
    // Whoever writes a caption gives it its number, and whoever writes the new number over the old one has counted anew.
    const isCountedAnew = former
      ? isMoreOften(former.label, paragraph, before.texts, after.texts) &&
        isMoreOften(label, paragraph, after.texts, before.texts)
      : areCaptions;
    if (isCountedAnew || owner === paragraph) return [];
    return hint;
  });
}

/** Whether a text ends with a word such as "clause", behind which there are numbers of clauses only. */
function signsOf({ clauses, texts }: CountedText): (text: string) => boolean {
  const numbers = new Set([...clauses.values()].flatMap(({ label }) => countsIn(label)));
  const [signs, others] = [new Set<string>(), new Set<string>()];
  for (const { typed } of texts.values())
    for (const [, word = "", number = ""] of typed.matchAll(/(\p{L}+)[.)]?\s\(?(\p{N}+|…)/gu))
      (number === OF_FIELD || numbers.has(number) ? signs : others).add(word.toLowerCase());
  return (text) => {
    const word = /(\p{L}+)[.)]?\s\(?$/u.exec(text.slice(-LONGEST))?.[1]?.toLowerCase() ?? "";
    return signs.has(word) && !others.has(word);
  };
}

const LONGEST = 60;
/** "§ 3 Abs. " before the number of a clause. */
const ARTICLE = new RegExp(String.raw`\S*\s?\p{N}+\P{N}{0,${MOST_BETWEEN}}$`, "u");

/** A short word is written small: "2 Satz 1" names a sentence. */
const AND = /^\p{Pe}?(?:\s*[,;\p{Pd}~～]|(?=\s+\p{L}))\s*(?:[\p{Ll}\p{Lo}]{1,4}\s+)?\p{Ps}?$/u;
const NEXT_SENTENCE = /^\p{Pe}?\p{STerm}\s/u;
const MORE_WORDS = /\p{L}\P{L}*\s\P{L}*\p{L}/u;

/** Whether a number behind these words is one of this article: of that which they name, as "§ 5 Abs.", or else of its `own`. */
function articleMeant(
  article: readonly string[],
  words: string,
  own: readonly string[],
): "named" | "own" | null {
  const last = article.at(-1);
  if (last === undefined) return "named";
  const [, sign = "", number] = LABEL.exec(last) ?? [];
  let end = words.length;
  for (const { 0: named, index } of [...words.matchAll(NUMBER)].reverse()) {
    const between = words.slice(index + named.length, end);
    const before = words.slice(0, index).trimEnd();
    const isSigned = sign.trim() && before.toLowerCase().endsWith(sign.trim().toLowerCase());
    end = index;
    if (between.length > MOST_BETWEEN || NEXT_SENTENCE.test(between)) break;
    // "Abs. 1 und 2" is of one article.
    if (!isSigned && AND.test(between)) continue;
    if (MORE_WORDS.test(between)) break;
    return named === number && articleMeant(article.slice(0, -1), before, own) ? "named" : null;
  }
  return article.every((one, level) => own[level] === one) ? "own" : null;
}

interface Usage {
  /** Whether the last word before a number may say that this is a clause, as "paragraph" does, and "for" does not. */
  isSign(before: string, behind: string): boolean;
  /** As "a" is in English. */
  isWord(letter: string): boolean;
}

const LONE_LETTER = /^\p{L}$/u;

/** What a text itself tells of its words, in any language. */
function usageIn(lines: Iterable<Line>): Usage {
  const followers = new Map<string, { numbers: number; words: number }>();
  const beforeLetters = new Map<string, Set<string>>();
  for (const { typed } of lines) {
    const words = typed.split(/\s+/).map((word) => word.replace(/^\p{P}+(?!$)|[.,;:]$/gu, ""));
    for (const [index, word] of words.entries()) {
      const [next = "", sign] = [words[index + 1], word.toLowerCase()];
      const known = followers.get(sign) ?? { numbers: 0, words: 0 };
      followers.set(sign, known);
      if (/^[\p{N}…]/u.test(next)) known.numbers += 1;
      else if (/^\p{L}{2}/u.test(next)) known.words += 1;
      // "b and c" tells nothing.
      else if (LONE_LETTER.test(next) && !/^(?:\p{L}\p{Pe}?$|[\p{N}…])/u.test(words[index - 1] ?? ""))
        beforeLetters.set(next, (beforeLetters.get(next) ?? new Set()).add(sign));
    }
  }
  return {
    isSign(before, behind) {
      const [, last = ""] = /(\p{L}+)\P{L}*$/u.exec(before) ?? [];
      const { numbers, words } = followers.get(last.toLowerCase()) ?? { numbers: 1, words: 0 };
      // "On 1. May" may be a day, or the end of a sentence.
      return words <= (/^\.\s+\p{L}/u.test(behind) ? 0 : 2 * numbers);
    },
    isWord: (letter) =>
      [...(beforeLetters.get(letter) ?? [])].filter((sign) => followers.get(sign)?.words).length > 1,
  };
}

const NO_LINE: Line = { typed: "", shown: "", added: "" };

/** What clauses, figures and sources are counted with. */
const COUNT = /\p{N}+|[一二三四五六七八九十百]+|(?<!\p{L})(?:[ivxlc]+|[IVXLC]+|\p{sc=Latin})(?!\p{L})/gu;
export const countsIn = (text: string): string[] => text.match(COUNT) ?? [];

const WORD = String.raw`(?:${OF_FIELD}+|\p{sc=Han}|[^\P{L}\p{sc=Han}]+|[^\p{L}\s])`;
const WORDS_BEFORE = new RegExp(String.raw`(?:${WORD}\s*){0,2}$`, "u");
const WORD_BEHIND = new RegExp(String.raw`^\s*${WORD}?`, "u");
const wordsAround = (text: string, start: number, end: number) =>
  [WORDS_BEFORE.exec(text.slice(Math.max(0, start - LONGEST), start)), WORD_BEHIND.exec(text.slice(end))]
    .join("\n")
    .replace(/…+/g, OF_FIELD);

/**
 * Where a reference stands in what its text is `now`, however that is worded: it is found by the numbers before it or behind
 * it. Whoever has written other ones there may have counted anew, and mean another figure by the same number, so the words
 * around it have to be the same then.
 */
export function follow({
  pattern,
  text,
  range: [start, end],
  now,
  counts,
}: {
  readonly pattern: RegExp;
  readonly text: string;
  readonly range: readonly [start: number, end: number];
  readonly now: string;
  /** Those that there are: no figure is meant by the 130 of "130 samples". */
  readonly counts: ReadonlySet<string>;
}): readonly [start: number, end: number] | null {
  if (text === now) return [start, end];
  const [old, fresh] = [text, now].map((one) =>
    [...one.matchAll(COUNT)].filter(([count]) => counts.has(count)),
  ) as [RegExpMatchArray[], RegExpMatchArray[]];
  const lastBefore = (all: readonly RegExpMatchArray[], place: number) =>
    all.findLastIndex(({ index = 0 }) => index < place);
  const isSame = (from: number, to: number, ofFresh: number) =>
    old.slice(from, to).join() === fresh.slice(from + ofFresh, to + ofFresh).join();
  const [at, more] = [lastBefore(old, end), fresh.length - old.length];
  const areAllSame = !more && isSame(0, old.length, 0) && !/^\p{N}+$/u.test(text.slice(start, end));
  const around = wordsAround(text, start, end);
  for (const { 0: words, index } of at < 0 ? [] : now.matchAll(pattern)) {
    const place = [index, index + words.length] as const;
    const to = lastBefore(fresh, place[1]);
    const isThere = (to === at && isSame(0, at + 1, 0)) || (to === at + more && isSame(at, old.length, more));
    if (isThere && (areAllSame || wordsAround(now, ...place) === around)) return place;
  }
  return null;
}

const NUMBER = /\p{N}+(?:\.\p{N}+)*/gu;
/** The sign and the number of "§ 5" and "(2)". */
const LABEL = new RegExp(String.raw`^[\s\p{Ps}]*(.*?)(${NUMBER.source})`, "su");

const numbersIn = (text = ""): string[] => text.match(/\p{N}+/gu) ?? [];

/** Not the start of a longer number, as "§ 5" is of "§ 5a" and "§ 5.1". */
const END = String.raw`(?!\p{N}|[.,:]\p{N}|[a-z](?!\p{L}))`;
const LETTER = /^\p{L}$/u;
const BEHIND_NUMBER = /(?<=\p{N})\P{N}*$/u;
/** "§ 2 Abs. 1 lit. a und c": what may stand between the number and the letter. */
const LETTERS_BEFORE = String.raw`[\p{N}${OF_FIELD}]\p{Pe}?,?\s+(?:\p{L}+\.?\s+)?(?:\p{L}\p{Pe}?(?:\s*[,;${DASH}]\s*|\s+\p{L}{1,4}\s+)){0,4}`;

/** Any case, where the rest of a pattern minds it. */
export const inAnyCase = (text: string) =>
  [...text]
    .map((one) => (/\p{L}/u.test(one) ? `[${one.toLowerCase()}${one.toUpperCase()}]` : escapeRegExp(one)))
    .join("");

/** A letter without its bracket is a word elsewhere, so the number of its clause has to stand right before it. */
function patternOf(label: string, usage: Usage): RegExp | null {
  const text = label.replace(/\.+$/, "");
  const [, sign = "", number = ""] = /^[\s\p{Ps}]*(.*?)(\p{N}[\p{N}.]*)\p{Pe}*$/su.exec(text) ?? [];
  const written = escapeRegExp(number);
  if (/^\[\p{N}+\]$|\p{sc=Han}/u.test(text) || sign.trim()) return null;
  // Chinese has no blanks around it.
  if (!number) {
    const [letter] = /^\p{P}*(\p{L})\p{P}*$/u.exec(text)?.slice(1) ?? [];
    const alone =
      letter && !usage.isWord(letter)
        ? [String.raw`(?<!\p{L})${letter}(?![\p{L}\p{N}\p{Pe}])(?<=${LETTERS_BEFORE}${letter})`]
        : [];
    const marked = text.length > 1 ? [`(?<![A-Za-z])${escapeRegExp(text)}(?![A-Za-z0-9])`] : [];
    const all = [...marked, ...alone];
    return all.length ? new RegExp(all.join("|"), "gu") : null;
  }
  return number.includes(".")
    ? new RegExp(String.raw`(?<![\p{N}.,])${written}${END}`, "gu")
    : new RegExp(String.raw`(?<=\p{L}[.)]?\s\(?)${written}${END}`, "gu");
}
