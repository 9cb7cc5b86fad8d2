/* Numbers in groups, which Arabic words around them would take apart: telephone numbers, codes, ranges and ratios. */
import { distinct, escapeRegExp } from "../values/index.ts";

/** Arabic digits and fractions too. With the digits of all scripts, long expressions take their time. */
const DIGIT = "[\\d٠-٩۰-۹¼-¾⅐-⅞]";
/** Also a date, a time or an amount, which keeps its order by itself. */
const NUMBER = `${DIGIT}+(?:[.,:/٫٬]${DIGIT}+)*`;
/** As in "+971 (0)50", "(04) 338" or "(21)4500". Other brackets are those of a sentence. */
const BEGINNING = `\\+${NUMBER} ?\\(${NUMBER}\\) ?|\\([+0٠]${NUMBER}\\) ?|\\(${NUMBER}\\)(?=${DIGIT})|\\+`;
const JOINT = "[%٪°]?(?:[ _\\u2011–-]| [\\u2011–:/-] )";
/**
 * Before what is no number of its own. Behind Latin letters, all but Arabic digits keeps its order anyway, and a sign within
 * "Fax (011) 465 2200" would take it apart.
 */
const GOES_ON =
  `(?:(?:\\p{N}|\\p{sc=Latin}(?![ _–-]?[+(]?[٠-٩]))[ _–-]?|\\p{N}[.,:]|(?<!\\p{sc=Arabic})(?:[_=?&–-]|/(?!\\+)))\\+?|` +
  `\\p{sc=Latin}[\\p{N} ()+/–-]{0,30}\\(${NUMBER}\\) ?`;
/** In a file's name, words may be tied to a code, and the ending goes with it. */
const GROUPS = new RegExp(
  `(?<!${GOES_ON})(?:${BEGINNING})?${NUMBER}(?:${JOINT}${NUMBER}|\\(${NUMBER}\\))*(?:\\.\\p{sc=Latin}+\\d?)?(?!\\p{N}|[/_–-](?![\\p{sc=Arabic}+])|[.,:/]\\p{N})`,
  "gu",
);
/** Small, unlike those of a date or a telephone number. */
const FIGURE = "[\\d۰-۹¼-¾]{1,2}(?:[.,]\\d{1,2}|/\\d)?";
/**
 * As the dose "1 - 0 - 2", which is read from the left with blanks and without: from the other side, what is for the morning
 * would be taken in the evening.
 */
const SERIES = new RegExp(
  `(?<![\\p{N}.,:/\\u2011–-])(${FIGURE}(?:(?:[\\u2011–-]${FIGURE}){2,}|(?: [\\u2011–-] ${FIGURE}){2,}|(?: / ${FIGURE}){2,}))(?!\\p{N}|[.,:/\\u2011–-]\\p{N}| [/\\u2011–-] \\p{N})`,
  "u",
);
/** As before "ذكور - إناث - المجموع: 9 - 8 - 17", which is read from their side. */
const NAMES_IN_ROW = /\p{L} [\u2011–/-] \p{L}[^\p{N}\n]* [\u2011–/-] \p{L}[^\p{N}\n]*$/u;
const LONGEST_ROW = 100;
/** A blank that doesn't break joins what is one number, and " : " a ratio. */
const BETWEEN = /((?<!:) (?:[\u2011–/-] )?(?!:))/u;
const STROKE_BETWEEN = /( [\u2011–/-] )/u;
/** As in 04/224 5566. */
const AREA = /^[0٠]\p{Nd}{1,2}\/(?=\p{Nd}{3}$)/u;
const FEWEST_DIGITS = 7;
/** Only in one number, a group begins so: "05" is no amount. */
const IS_PART = /^(?:[+(]|[0٠۰]\p{Nd})/u;
const IS_YEAR = /^(?:1[34]|19|20)\d\d$/;

const digitsOf = (text: string): string => text.replace(/\P{Nd}/gu, "");

/** The digits of each script stand at a multiple of 16. */
const amountOf = (digits: string): number =>
  Number(digits.replace(/\p{Nd}/gu, (digit) => String(digit.charCodeAt(0) % 16)).replace(",", "."));

/**
 * Whether each of them tells something by itself, as marks, rooms, salaries, and counts with their sum do. The groups of one
 * number are hardly ever all small, all round, or all close to each other.
 */
function areAmounts(groups: readonly string[]): boolean {
  const values = groups.map(amountOf);
  const [least, most] = [Math.min(...values), Math.max(...values)];
  const sum = values.reduce((all, value) => all + value, 0);
  if (most <= 100 || sum === 2 * most) return true;
  return most - least < 20 || (most < 10 * least && values.every((value) => value % 10 === 0));
}

/**
 * Whether numbers with nothing but a blank or a dash between them are the groups of one. These are read in the order in which
 * they were written, and whoever reads them turned calls somebody else.
 */
function isOneNumber(written: string): boolean {
  const groups = written.split(BETWEEN).filter((_, place) => place % 2 === 0);
  const words = groups.map((group) => group.replace(/[\u00a0\u202f]/g, " "));
  const [first = "", second = ""] = words;
  // "1500 - 2000" are two, unlike "04 - 224 5566".
  if (STROKE_BETWEEN.test(written) && !/^[+(0٠۰]\P{Zs}{0,5} [\u2011–-]/u.test(written)) return false;
  const isOfGroups = words.every((word) =>
    /^[+()\p{Nd}\u2011– -]+(?:[.,]\p{Nd}{1,2})?(?:\.\p{L}+\d?)?$/u.test(word.replace(AREA, "")),
  );
  // Only a whole number has decimals: "1250.50 980.25" are two.
  if (!isOfGroups || words.slice(0, -1).some((word) => /[.,]/.test(word))) return false;
  // A whole number ends there, but for a file's name such as "2026-09-04 05.44.txt".
  if (digitsOf(first).length >= FEWEST_DIGITS && !/\p{L}\d?$/u.test(written)) return false;
  // As in "9912 3456" or "12 500", but not in "في 2026 15 طالبًا".
  const isPair = words.length === 2;
  if (isPair && digitsOf(second).length < 3) return false;
  if (isPair && (second.length >= first.length || /^[0٠۰]|[^\p{Nd} ]/u.test(first))) return true;
  if (digitsOf(written).length < FEWEST_DIGITS || (isPair && IS_YEAR.test(String(amountOf(first)))))
    return false;
  if (words.some((word) => IS_PART.test(word))) return true;
  // Each of "101-2 102-3 103-1" is a code.
  if (words.every((word) => /[\u2011–-]/.test(word))) return false;
  return !areAmounts(written.match(/\p{Nd}+(?:[.,]\p{Nd}+)?/gu) ?? []);
}

/**
 * Whether blanks alone part them, and no sign tells the groups of a telephone number from three fees: only who has written them
 * knows. They are kept as one, since a turned telephone number is somebody else's.
 */
const mayBeSeveral = (written: string): boolean =>
  /^\p{Nd}+(?: \p{Nd}+)+$/u.test(written) && !written.split(" ").some((group) => IS_PART.test(group));

/**
 * As the 25-3 in "25-3=22" and the 36 : 4 in "36 : 4 = 9", unlike the invoice in "2027-001 = 500 دينار" and the class in
 * "3-2 = 25 طالبًا": nothing leaves more than there was.
 */
export function isOfSum(written: string, before: string, behind: string): boolean {
  const [first = "", ...others] = written.split(/ ?[\u2011–:-] ?/);
  const [, result = ""] = /^ ?= ?(\p{Nd}+)/u.exec(behind) ?? [];
  const isCode =
    [first, ...others].some((group) => IS_PART.test(group)) ||
    /^20\d\d$/.test(String(amountOf(first))) ||
    amountOf(result) > amountOf(first);
  const goesOn = /^[ \p{N}()+×÷*.-]{0,30}[=≈](?! ?\p{L})|^[()]? ?[×÷]/u.test(behind);
  return others.length > 0 && !isCode && (goesOn || /\p{N} ?[=≈×÷] ?$/u.test(before));
}

/** With what stands between them. */
function numbersIn(written: string, before: string): string[] {
  if (isOneNumber(written)) return [written];
  const series = written.split(SERIES);
  return (series.length > 1 && NAMES_IN_ROW.test(before) ? [written] : series)
    .flatMap((part, place) => (place % 2 ? part : part.split(STROKE_BETWEEN)))
    .flatMap((part) => (isOneNumber(part) || isSeries(part) ? part : part.split(BETWEEN)));
}

const IS_JOINED = /\p{N}[%٪°)]?(?:[ _(\u2011–-]| : )[ (\u2011–/-]*\p{N}|\)\p{N}|[٠-٩][¼-¾⅐-⅞]/u;

/**
 * With the numbers that are written in groups at odd places. A range is understood from either side, but a turned number is
 * somebody else's, and nothing tells the two from each other. So all of them keep their order, and
 * those that are `named` whatever they look like. Beside these, what may as well be several numbers stays as it stands.
 */
export function withGroupsApart(text: string, named?: readonly string[]): string[] {
  const [first, ...others] = named ?? [];
  if (first) {
    const around = text.split(new RegExp(`(?<!\\p{N})${escapeRegExp(first)}(?!\\p{N})`, "u"));
    return around.flatMap((part, index) => [...(index ? [first] : []), ...withGroupsApart(part, others)]);
  }
  const parts: string[] = [];
  const typed = text.replace(/[\u00a0\u202f]/g, " ");
  let end = 0;
  for (const { 0: groups, index } of typed.matchAll(GROUPS)) {
    let start = index;
    const before = text.slice(Math.max(0, index - LONGEST_ROW), index);
    const behind = typed.slice(index + groups.length, index + groups.length + LONGEST_ROW);
    if (isOfSum(groups, before, behind)) continue;
    for (const { length } of numbersIn(text.slice(index, index + groups.length), before)) {
      const number = typed.slice(start, start + length);
      if (IS_JOINED.test(number) && !(named && mayBeSeveral(number))) {
        parts.push(text.slice(end, start), text.slice(start, start + length));
        end = start + length;
      }
      start += length;
    }
  }
  return [...parts, text.slice(end)];
}

/** As 2150 2875 3640: one number or several. */
export const unclearRowsIn = (text: string): string[] =>
  distinct(withGroupsApart(text).filter((part, index) => index % 2 === 1 && mayBeSeveral(part)));

export const isSeries = (text: string): boolean => SERIES.exec(text)?.[0] === text;

/**
 * Whether one that stands in a picture or on paper may have been typed the other way round: other programs turn it behind an
 * Arabic word, and with blanks also alone in its cell. Behind a Latin name, all show it as it was typed.
 */
export const hasUncertainSeries = (text: string): boolean =>
  text
    .split("\n")
    .some((line) => /[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(line) && line.split("|").some(mayBeTurned));

const mayBeTurned = (cell: string): boolean =>
  cell.split(SERIES).some((series, place, parts) => {
    const figures = series.split(/ ?[\u2011–-] ?| \/ /);
    if (place % 2 === 0 || figures.join() === figures.toReversed().join()) return false;
    const [letter] = /\p{L}(?=\P{L}*$)/u.exec(parts.slice(0, place).join("")) ?? [];
    return letter ? !/\p{sc=Latin}/u.test(letter) : series.includes(" ");
  });

/** With its unit, if it has one. */
const PART_OF_SIZE = new RegExp(`^[\\s(]*${NUMBER} ?(?:\\p{L}{1,3}|["″])?[\\s).]*$`, "u");

/**
 * Numbers with nothing but a sign of multiplication between them, as 160 × 85 × 74 cm. A product says the same from either side,
 * so they are read from that of the words around them: a heading such as "العرض × العمق × الارتفاع" names them in that order.
 */
export function isSize(text: string): boolean {
  const parts = text.split(/[×*·]/);
  return parts.length > 1 && parts.every((part) => PART_OF_SIZE.test(part));
}

/** With the place for what is to be found. A power of ten belongs to one number, as in 3 × 10⁸. */
const IS_OF_SUM =
  /^(?=\P{N}*\p{N})(?!.*[×·*] ?10[⁻^⁰¹²³⁴-⁹])[-−–+×÷*/·=≈≠<>≤≥√^\p{N}.,:٫٬%٪()[\]\p{Sc}\s_…□؟?]+$/u;
/** The plus in "2 +962" is that of a telephone number. */
const CALCULATES = /[=≈≠÷]|(?:[\p{N})%٪_…□]|\.\.)( ?)[+−×*<>≤≥]\1(?:[-−+(√_…□\p{N}]|\.\.)/u;
const DIFFERENCE = /^\s*([1-9]\d*(?:\.\d+)?) - ([1-9]\d*(?:\.\d+)?)\s*$/;

/** As "36 ÷ 4 = ......". Unlike a range such as "15 - 20", a difference falls. */
export function isSum(text: string): boolean {
  const [, first, second] = DIFFERENCE.exec(text) ?? [];
  return (IS_OF_SUM.test(text) && CALCULATES.test(text)) || Number(first) > Number(second);
}

/**
 * What has no Arabic letter, but is read from the right in an Arabic text: a size, a sum, and parts with an Arabic comma between them, since
 * whoever writes one writes Arabic.
 */
export const isReadFromRight = (text: string): boolean =>
  isSize(text) || isSum(text) || (/\S\s*،\s*\S/.test(text) && !/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(text));

/** Read one after the other, as marks are. */
export const isRowOfNumbers = (text: string): boolean =>
  isSize(text) ||
  /\p{Nd} (?:[\u2011–-] )?\p{Nd}/u.test(
    withGroupsApart(text)
      .map((part, index) => (index % 2 ? "0" : part))
      .join(""),
  );
