import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { placeOf } from "../templates/changed-places.ts";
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
}

export const ADDED = "+";

/** Takes the place of each letter of a field. */
export const OF_FIELD = "…";

/** Letters before it show that a text is meant to be the same. */
const WORDS_BEFORE = 12;
/** "§ 4 Abs. 2": how far the number of the article may stand before that of its clause. */
const MOST_BETWEEN = 20;

/**
 * Places of the text that seem to name a clause whose number has changed, with its number now, or "". Whether "clause 3"
 * is that of this text, or "for 3 months" is meant, only a reader can tell. The more likely ones come first.
 */
export function typedReferences(
  before: CountedText,
  after: CountedText,
  isMeant: (line: Line, place: number) => boolean = () => true,
): [place: string, now: string][] {
  const [likely, others]: [string, string][][] = [[], []];
  const withNumber = new Map<string, Element[]>();
  for (const [paragraph, { typed }] of before.texts)
    for (const number of new Set(numbersIn(typed))) {
      const known = withNumber.get(number);
      if (known) known.push(paragraph);
      else withNumber.set(number, [paragraph]);
    }
  const labels = new Set<string>();
  const [articlesBefore, articles] = [articlesOf(before.clauses), articlesOf(after.clauses)];
  for (const [moved, { label, path }] of before.clauses) {
    const clause = after.texts.has(moved) ? after.clauses.get(moved) : undefined;
    const isElsewhere = clause !== undefined && articlesBefore.get(moved) !== articles.get(moved);
    const now = (isElsewhere ? clause.path.join(" ") : clause?.label) ?? "";
    const article = path.slice(0, -1);
    const key = [...article, label].join("\n");
    const pattern = path.length > 0 && now !== label && !labels.has(key) ? patternOf(label) : null;
    labels.add(key);
    if (!pattern) continue;
    const number = numbersIn(label).at(-1);
    for (const paragraph of number ? (withNumber.get(number) ?? []) : before.texts.keys()) {
      const line = before.texts.get(paragraph) ?? NO_LINE;
      const { typed: text, shown } = line;
      const own = before.clauses.get(paragraph)?.path ?? [];
      for (const { 0: words, index } of text.matchAll(pattern)) {
        if (!isMeant(line, index + words.length - 1)) continue;
        const isNamed = isOf(article, shown.slice(Math.max(0, index - LONGEST), index), own);
        const present = after.texts.get(paragraph) ?? NO_LINE;
        // The same words may stand there twice.
        const [whole, same] = [0, index - WORDS_BEFORE].map((from) =>
          text.slice(Math.max(0, from), index + words.length),
        ) as [string, string];
        const end = isNamed && (endOfSame(whole, present.typed) || endOfSame(same, present.typed));
        if (!end) continue;
        const start = end - words.length;
        const lead = article.length ? present.shown.slice(Math.max(0, start - LONGEST), start) : "";
        const [named] = ARTICLE.exec(lead) ?? [];
        const place = placeOf(present.shown, start, end);
        (/^\p{N}+$/u.test(words) ? others : likely)?.push([
          named ? named + place.slice(place.indexOf("[")) : place,
          now.replace(/\.+$/, ""),
        ]);
      }
    }
  }
  return [...(likely ?? []), ...(others ?? [])];
}

const LONGEST = 60;
/** "§ 3 Abs. " before the number of a clause. */
const ARTICLE = new RegExp(String.raw`\S*\s?\p{N}+\P{N}{0,${MOST_BETWEEN}}$`, "u");

const AND = /^\p{Pe}?(?:\s*[,;–-]|(?=\s+\p{L}))\s*(?:\p{L}{1,4}\s+)?\p{Ps}?$/u;
const NEXT_SENTENCE = /^\p{Pe}?\p{STerm}\s/u;
const MORE_WORDS = /\p{L}\P{L}*\s\P{L}*\p{L}/u;

/** Whether a number behind these words is one of this article: of that which they name, as "§ 5 Abs.", or else of its `own`. */
function isOf(article: readonly string[], words: string, own: readonly string[]): boolean {
  const last = article.at(-1);
  if (last === undefined) return true;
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
    if (!isSigned && MORE_WORDS.test(between)) break;
    return named === number && isOf(article.slice(0, -1), before, own);
  }
  return article.every((one, level) => own[level] === one);
}

const FIELDS = new RegExp(`${OF_FIELD}+`);
const NO_LINE: Line = { typed: "", shown: "", added: "" };

/** Where the same words end in a text whose fields may show longer numbers by now. */
function endOfSame(words: string, text: string): number {
  const place = text.indexOf(words);
  if (place >= 0 || !words.includes(OF_FIELD)) return place + 1 && place + words.length;
  const parts = words.split(FIELDS).map(escapeRegExp);
  const found = new RegExp(parts.join(FIELDS.source), "u").exec(text);
  return found ? found.index + found[0].length : 0;
}

const NUMBER = /\p{N}+(?:\.\p{N}+)*/gu;
/** The sign and the number of "§ 5" and "(2)". */
const LABEL = new RegExp(String.raw`^[\s\p{Ps}]*(.*?)(${NUMBER.source})`, "su");

const numbersIn = (text = ""): string[] => text.match(/\p{N}+/gu) ?? [];

/** Not the start of a longer number, as "§ 5" is of "§ 5a" and "§ 5.1". */
const END = String.raw`(?!\p{N}|[.,:]\p{N}|[a-z](?!\p{L}))`;
/** "§§ 2 and 3" and "Tables 2 and 3" name 3 as well. */
const OTHERS = String.raw`(?:\p{L}{0,2}|\p{P})\s*(?:[\p{N}.]+(?:\s*[,;–-]\s*|\s+(?:\p{L}{1,4}\s+)?)){0,4}`;

/** Null for a letter alone, which is a word elsewhere. */
function patternOf(label: string): RegExp | null {
  const text = label.replace(/\.+$/, "");
  const [, sign = "", number = ""] = /^[\s\p{Ps}]*(.*?)(\p{N}[\p{N}.]*)\p{Pe}*$/su.exec(text) ?? [];
  const written = escapeRegExp(number);
  // Chinese has no blanks around it.
  if (!number)
    return text.length > 1 ? new RegExp(`(?<![A-Za-z])${escapeRegExp(text)}(?![A-Za-z0-9])`, "gu") : null;
  if (sign.trim()) return new RegExp(`${escapeRegExp(sign.trim())}${OTHERS}${written}${END}`, "giu");
  return number.includes(".")
    ? new RegExp(String.raw`(?<![\p{N}.,])${written}${END}`, "gu")
    : new RegExp(String.raw`(?<=\p{L}[.)]?\s\(?)${written}${END}`, "gu");
}
