import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { placeOf } from "../templates/changed-places.ts";
import type { ClauseNumbers } from "./clause-numbers.ts";

/** A text before or after a change, without what fields show in it. */
export interface CountedText {
  readonly clauses: ClauseNumbers;
  readonly texts: ReadonlyMap<Element, string>;
}

/** Letters before it show that a text is meant to be the same. */
const WORDS_BEFORE = 12;
/** "§ 4 Abs. 2": how far the number of the article may stand before that of its clause. */
const MOST_BETWEEN = 20;

/**
 * Places of the text that seem to name a clause whose number has changed, with its number now, or "". Whether "clause 3"
 * is that of this text, or "for 3 months" is meant, only a reader can tell. The more likely ones come first.
 */
export function typedReferences(before: CountedText, after: CountedText): [place: string, now: string][] {
  const [likely, others]: [string, string][][] = [[], []];
  const withNumber = new Map<string, Element[]>();
  for (const [paragraph, text] of before.texts)
    for (const number of new Set(numbersIn(text))) {
      const known = withNumber.get(number);
      if (known) known.push(paragraph);
      else withNumber.set(number, [paragraph]);
    }
  const labels = new Set<string>();
  for (const [moved, { label, path }] of before.clauses) {
    const now = after.texts.has(moved) ? (after.clauses.get(moved)?.label ?? "") : "";
    const article = path.slice(0, -1);
    const key = [...article, label].join("\n");
    const pattern = path.length > 0 && now !== label && !labels.has(key) ? patternOf(label) : null;
    labels.add(key);
    if (!pattern) continue;
    const number = numbersIn(label).at(-1);
    for (const paragraph of number ? (withNumber.get(number) ?? []) : before.texts.keys()) {
      const text = before.texts.get(paragraph) ?? "";
      const isWithin = article.every((one, level) => before.clauses.get(paragraph)?.path[level] === one);
      for (const { 0: words, index } of text.matchAll(pattern)) {
        const start = numbersIn(text.slice(Math.max(0, index - MOST_BETWEEN), index));
        const isNamed = isWithin || numbersIn(article.at(-1)).some((one) => start.includes(one));
        const same = text.slice(Math.max(0, index - WORDS_BEFORE), index + words.length);
        if (!isNamed || !after.texts.get(paragraph)?.includes(same)) continue;
        const place = placeOf(text, index, index + words.length).replace(/…+/g, "…");
        (/^\p{N}+$/u.test(words) ? others : likely)?.push([place, now.replace(/\.+$/, "")]);
      }
    }
  }
  return [...(likely ?? []), ...(others ?? [])];
}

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
