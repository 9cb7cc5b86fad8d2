/* Days by their value, since "15 de enero de 2027" may stand elsewhere as "15/01/2027" or "January 15, 2027". */
import { distinct, withPlainDigits } from "../../../shared/values/index.ts";
import { monthsNamed } from "../sheets/names-of-times.ts";
import { wholeWords } from "./differences.ts";

export interface WrittenDate {
  /** All that it can mean: "03/04/2027" is a day in March to some, and one in April to others. */
  readonly days: readonly string[];
  readonly start: number;
  readonly end: number;
}

const NUMBER = /\p{Nd}+/gu;
const WORD = /[\p{L}\p{M}]+/gu;
/** Such as "." and " / ", alike in a whole date. */
const BETWEEN_NUMBERS = /^[^\p{L}]{1,4}$/u;
/** Letters from one number to the next, as in "15th day of January in the year 2027". */
const MOST_BETWEEN = 40;
const WORDS_BEFORE_DAY = /(?:[\p{L}\p{M}]+[\s.]+)?[\p{L}\p{M}]+[\s.]*$/u;

/** Without those that stand word for word in the `other` text, which cost no look at the names of months. */
export function datesIn(text: string, other = ""): WrittenDate[] {
  const numbers = Array.from(text.matchAll(NUMBER), ({ 0: digits, index }) => ({
    ...{ digits: withPlainDigits(digits), start: index, end: index + digits.length },
  }));
  return numbers.flatMap((first, index): WrittenDate[] => {
    const [second, next] = numbers.slice(index + 1, index + 3);
    if (!second || second.start - first.end > MOST_BETWEEN) return [];
    const third = next && next.start - second.end <= MOST_BETWEEN ? next : undefined;
    const { start } = first;
    const between = text.slice(first.end, second.start);
    const numbered = third ? daysOf(first.digits, second.digits, third.digits) : [];
    const { end } = third && numbered.length ? third : second;
    const [before = ""] = WORDS_BEFORE_DAY.exec(text.slice(Math.max(0, start - MOST_BETWEEN), start)) ?? [];
    if (other && wholeWords(before + text.slice(start, end)).test(other)) return [];
    const behind = text.slice(second.end, third?.start);
    if (numbered.length && (areAlike(between, behind) || isMonth(between, second.digits, behind)))
      return [{ days: numbered, start, end }];
    const [day, year] = first.digits.length === 4 ? [second, first] : [first, second];
    if (!dayOf(year.digits, 1, day.digits).length) return [];
    const within = monthIn(between);
    const month = within ?? monthIn(before);
    if (!month) return [];
    return [
      {
        days: month.numbers.flatMap((number) => dayOf(year.digits, number, day.digits)),
        start: within ? start : start - before.length + month.at,
        end: second.end,
      },
    ];
  });
}

const areAlike = (one: string, other: string) =>
  BETWEEN_NUMBERS.test(one) && BETWEEN_NUMBERS.test(other) && withPlainDigits(one) === withPlainDigits(other);

/** As "1月" and "tháng 1" are. */
function isMonth(before: string, digits: string, behind: string): boolean {
  const names = [`${before.match(WORD)?.at(-1)}${digits}`, `${digits}${behind.match(WORD)?.[0]}`];
  return names.some((name) => monthsNamed(name).has(Number(digits)));
}

function daysOf(first: string, second: string, third: string): string[] {
  if (first.length === 4) return dayOf(first, second, third);
  const years = third.length === 2 ? [`19${third}`, `20${third}`] : [third];
  return years.flatMap((year) => [...dayOf(year, second, first), ...dayOf(year, first, second)]);
}

/** None where no calendar has it. */
function dayOf(year: string, month: string | number, day: string): string[] {
  const isDay = /^[12]\d{3}$/.test(year) && isUpTo(12, month) && isUpTo(31, day);
  return isDay ? [[year, month, day].map(Number).join("-")] : [];
}

const isUpTo = (most: number, written: string | number) =>
  String(written).length <= 2 && Number(written) >= 1 && Number(written) <= most;

/** With where its name begins. */
function monthIn(text: string): { readonly numbers: readonly number[]; readonly at: number } | null {
  const words = Array.from(text.matchAll(WORD));
  const found = words.flatMap(({ 0: word, index }, place) => {
    // As "كانون الثاني" does, some have two words.
    const names = distinct([word, `${word}${words[place + 1]?.[0] ?? ""}`]);
    const numbers = names.flatMap((name) => [...monthsNamed(name)]);
    return numbers.length ? [{ numbers, at: index }] : [];
  });
  const [first] = found;
  return first ? { numbers: found.flatMap(({ numbers }) => numbers), at: first.at } : null;
}

/** The days that went from a text and came into none. What goes as a whole, as a clause does, takes its own along. */
export function datesTakenOut(reworded: readonly (readonly [old: string, fresh: string])[]): Set<string> {
  const pairs = reworded
    .filter(([, fresh]) => fresh.trim())
    .map(([old, fresh]) => [datesIn(old, fresh), datesIn(fresh, old)] as const);
  const came = new Set(pairs.flatMap(([old, fresh]) => without(fresh, old)));
  const went = pairs.flatMap(([old, fresh]) => without(old, fresh));
  return new Set(went.filter((day) => !came.has(day)));
}

function without(dates: readonly WrittenDate[], others: readonly WrittenDate[]): string[] {
  const known = new Set(others.flatMap(({ days }) => days));
  return dates.filter(({ days }) => !days.some((day) => known.has(day))).flatMap(({ days }) => days);
}
