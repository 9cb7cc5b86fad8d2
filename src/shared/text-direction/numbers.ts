/* Numbers in groups, which Arabic words around them would take apart: telephone numbers, codes and ratios. */

/** With the digits of all scripts, a long expression held up the first Arabic answer on the page until it was compiled. */
function withOwnDigits({ source, flags }: RegExp): RegExp {
  return new RegExp(source.replaceAll("\\p{Nd}", "[\\d٠-٩۰-۹]"), flags);
}

/**
 * Digits in groups, as telephone, card and policy numbers, codes such as 2026-031, 10 000 and the ratio 1 : 10 have them. In
 * a file's name, words may be tied to a code, and the ending goes with it. Behind Latin letters, all keeps its order anyway.
 */
const GROUPS = withOwnDigits(
  /(?<!\p{N}[.,:]?)\p{Nd}+(?: : \p{Nd}+)+(?![.,:]?\p{N})|(?<![\p{sc=Latin}\p{N}][ _–-]?|[\p{N}][.,:]|(?<!\p{sc=Arabic})[/_=?&–-])(?:(?:\+\p{Nd}+ ?\(\p{Nd}+\) ?|\([+0]\p{Nd}+\) ?|0\p{Nd}{1,2} ?[/-] ?(?=\p{Nd}{3} )|\+?\p{Nd}+[ _\u2011-])\p{Nd}+(?:[ _\u2011-]\p{Nd}+)*(?:[.,]\p{Nd}{1,2}(?![\p{N}.,:/–]))?|\p{Nd}+(?:[/.]\p{Nd}+)*[\u2011–-]\p{Nd}+(?:[/._\u2011–-]\p{Nd}+)*)(?:\.\p{sc=Latin}+\d?)?(?!\p{N}|[/_–-](?!\p{sc=Arabic})|[.,:]\p{N})/gu,
);
/** It keeps its order together with its unit. */
const QUANTITY = withOwnDigits(/^\p{Nd}{1,3}(?: \p{Nd}{3})+ ?\p{sc=Latin}/u);
const FIRST_ZERO = /^[0٠]\p{Nd}/u;

/** Of Arabic digits too. */
export const numberOf = (digits: string): number =>
  [...digits].reduce((value, digit) => 10 * value + (digit.charCodeAt(0) & 15), 0);

const MONTH = "(?:0?[1-9]|1[0-2])";
const DAY = "(?:0?[1-9]|[12]\\d|3[01])";
const DAY_OF_YEAR = `(?:${DAY}-${MONTH}|${MONTH}-${DAY})`;
const YEAR = "(?:19|20)\\d\\d";
const DATE = new RegExp(`^(?:${YEAR}-${DAY_OF_YEAR}|${DAY_OF_YEAR}-${YEAR})$`);
const END_OF_PERIOD = new RegExp(
  `^(?:${YEAR}(?:-${DAY_OF_YEAR})?|${DAY_OF_YEAR}(?:-(?:${YEAR}|\\d\\d))?|${MONTH}-${YEAR})$`,
);
const MOST_OF_SMALL = 99;

/**
 * As 05/01/2027-04/01/2028, 9-17 or 1.5-2.5. A range of larger numbers is understood from either side, where 800-4488 may be
 * somebody's telephone.
 */
function isRange(from: string, to: string): boolean {
  const ends = [from, to];
  if (ends.every((end) => END_OF_PERIOD.test(end.replace(/[/.]/g, "-")))) return true;
  return from.includes(".") === to.includes(".") && ends.every((end) => Number(end) <= MOST_OF_SMALL);
}

/**
 * Arabic text around groups of digits would put the last one first, which makes another number of them. Only what tells the
 * same from either side is left to it: dates, periods such as 2025-2026, and small numbers in a row.
 */
function isOneNumber(text: string): boolean {
  if (text.includes(":")) return true;
  const groups = text.match(/\p{Nd}+/gu) ?? [];
  const [first = "", second = ""] = groups;
  const isLong = groups.some(({ length }) => length > 2);
  if (text.startsWith("+")) return isLong;
  if (text.includes(" ")) {
    if (groups.length > 2) return isLong || /[-\u2011]/.test(text) || FIRST_ZERO.test(first);
    // "في 2026 15 طالبًا" has two numbers.
    return second.length > 2 && second.length >= first.length;
  }
  const digits = text.replace(/\.\p{L}.*/u, "").replace(/\p{Nd}/gu, (digit) => String(numberOf(digit)));
  const [from = "", to, ...others] = digits.split(/[_\u2011–-]/);
  if (others.length > 0) return !DATE.test(digits);
  return to === undefined || !isRange(from, to);
}

/** With the numbers that are written in groups at odd places. */
export function withGroupsApart(text: string): string[] {
  const parts: string[] = [];
  const typed = text.replace(/[\u00a0\u202f]/g, " ");
  let end = 0;
  for (const { 0: number, index } of typed.matchAll(GROUPS)) {
    if (!isOneNumber(number) || QUANTITY.test(typed.slice(index))) continue;
    parts.push(text.slice(end, index), text.slice(index, index + number.length));
    end = index + number.length;
  }
  return [...parts, text.slice(end)];
}
