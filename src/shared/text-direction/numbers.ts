/* Numbers in groups, which Arabic words around them would take apart: telephone numbers, codes, ranges and ratios. */
import { escapeRegExp } from "../values/index.ts";

/** Arabic digits and fractions too. With the digits of all scripts, long expressions take their time. */
const DIGIT = "[\\d٠-٩۰-۹¼-¾⅐-⅞]";
/** Also a date, a time or an amount, which keeps its order by itself. */
const NUMBER = `${DIGIT}+(?:[.,:/٫٬]${DIGIT}+)*`;
/** As in "+971 (0)50", "(04) 338" or "(21)4500". Other brackets are those of a sentence. */
const BEGINNING = `\\+${NUMBER} ?\\(${NUMBER}\\) ?|\\([+0٠]${NUMBER}\\) ?|\\(${NUMBER}\\)(?=${DIGIT})|\\+`;
const JOINT = "[%٪°]?(?:[ _\\u2011–-]| [\\u2011–:-] )";
/** In a file's name, words may be tied to a code, and the ending goes with it. Behind Latin letters, all keeps its order anyway. */
const GROUPS = new RegExp(
  `(?<![\\p{sc=Latin}\\p{N}][ _–-]?|\\p{N}[.,:]|(?<!\\p{sc=Arabic})[/_=?&–-])(?:${BEGINNING})?${NUMBER}(?:${JOINT}${NUMBER}|\\(${NUMBER}\\))*(?:\\.\\p{sc=Latin}+\\d?)?(?!\\p{N}|[/_–-](?!\\p{sc=Arabic})|[.,:/]\\p{N})`,
  "gu",
);
const BLANK = /(?<![\u2011–:-]) (?![\u2011–:-])/;
/** As in 04/224 5566. */
const AREA = /^[0٠]\p{Nd}{1,2}\/(?=\p{Nd}{3}$)/u;
const DATE_OR_TIME = /^\p{Nd}+(?::\p{Nd}+|([/.])\p{Nd}+\1\p{Nd}+)$/u;
const isPeriod = (text: string) => text.split(/ [\u2011–-] /).every((end) => DATE_OR_TIME.test(end));

/** Others with nothing but a blank between them are several, as in "في 2026 15 طالبًا". */
function isOneNumber(words: readonly string[]): boolean {
  const [first = "", second = ""] = words;
  const isOfGroups = words.every((word) =>
    /^[+()\p{Nd}\u2011– -]+(?:[.,]\p{Nd}{1,2})?(?:\.\p{L}+\d?)?$/u.test(word.replace(AREA, "")),
  );
  if (!isOfGroups || words.length !== 2) return isOfGroups;
  return second.length > 2 && (second.length >= first.length || /[^\p{Nd}]/u.test(first));
}
const IS_JOINED = /\p{N}[%٪°)]?(?:[ _(\u2011–-]| : )[ (\u2011–-]*\p{N}|\)\p{N}|[٠-٩][¼-¾⅐-⅞]/u;

/**
 * With the numbers that are written in groups at odd places. A range is understood from either side, but a turned number is
 * somebody else's, and nothing tells the two from each other. So all of them keep their order, and
 * those that are `named` whatever they look like.
 */
export function withGroupsApart(text: string, [named, ...others]: readonly string[] = []): string[] {
  if (named) {
    const around = text.split(new RegExp(`(?<!\\p{N})${escapeRegExp(named)}(?!\\p{N})`, "u"));
    return around.flatMap((part, index) => [...(index ? [named] : []), ...withGroupsApart(part, others)]);
  }
  const parts: string[] = [];
  const typed = text.replace(/[\u00a0\u202f]/g, " ");
  let end = 0;
  for (const { 0: groups, index } of typed.matchAll(GROUPS)) {
    const words = groups.split(BLANK);
    let start = index;
    for (const number of words.length > 1 && isOneNumber(words) ? [groups] : words) {
      if (IS_JOINED.test(number) && !isPeriod(number)) {
        parts.push(text.slice(end, start), text.slice(start, start + number.length));
        end = start + number.length;
      }
      start += number.length + 1;
    }
  }
  return [...parts, text.slice(end)];
}
