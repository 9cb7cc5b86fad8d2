/* Days by their value, since "15 de enero de 2027" may stand elsewhere as "15/01/2027" or "January 15, 2027". */
import { distinct, withPlainDigits } from "../../../shared/values/index.ts";
import { monthsNamed } from "../sheets/names-of-times.ts";
import { wholeWords } from "./differences.ts";

interface Place {
  readonly start: number;
  readonly end: number;
}

export interface WrittenDate extends Place {
  /** All that it can mean: "03/04/2027" is a day in March to some, and one in April to others. */
  readonly days: readonly string[];
}

const NUMBER = /\p{Nd}+/gu;
const WORD = /[\p{L}\p{M}]+/gu;
/** Such as "." and " / ", alike in a whole date. */
const BETWEEN_NUMBERS = /^[^\p{L}]{1,4}$/u;
/** Letters from one number to the next, as in "15th day of January in the year 2027". */
const MOST_BETWEEN = 40;
const WORDS_BEFORE_DAY = /(?:[\p{L}\p{M}]+[\s.]+)?[\p{L}\p{M}]+[\s.]*$/u;

const numbersIn = (text: string) =>
  Array.from(text.matchAll(NUMBER), ({ 0: digits, index }) => ({
    ...{ digits: withPlainDigits(digits), start: index, end: index + digits.length },
  }));

/** Without those that stand word for word in the `other` text, which cost no look at the names of months. */
export function datesIn(text: string, other = ""): WrittenDate[] {
  const numbers = numbersIn(text);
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
    // In "May 2027, on the 12th", the day is one of another month.
    const month = within ?? (day === first ? monthIn(before) : null);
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

/** Between a month and the day beside it, as in "1st day of September". */
const BESIDE_MONTH = "[^\\p{Nd}\\p{Ps}\\p{Pe},;:，；：。]";
const FIGURE_BEFORE = new RegExp(`(\\p{Nd}+)${BESIDE_MONTH}{0,12}$`, "u");
const FIGURE_BEHIND = new RegExp(`^${BESIDE_MONTH}{0,6}(\\p{Nd}+)`, "u");
/** Chinese writes a month within other words, and no name of one is longer. */
const WORD_OR_SIGNS = /\p{sc=Han}{1,2}月|(?:(?!\p{sc=Han})[\p{L}\p{M}])+/gu;

/** The figures beside a month, each with where both stand. */
function figuresBeside(text: string, { start, end }: Place): (Place & { readonly value: number })[] {
  const from = Math.max(0, start - MOST_BETWEEN);
  const before = FIGURE_BEFORE.exec(text.slice(from, start));
  const behind = FIGURE_BEHIND.exec(text.slice(end, end + MOST_BETWEEN));
  const numberIn = ([, digits = ""]: RegExpExecArray) => Number(withPlainDigits(digits));
  return [
    ...(before ? [{ value: numberIn(before), start: from + before.index, end }] : []),
    ...(behind ? [{ value: numberIn(behind), start, end: end + behind[0].length }] : []),
  ];
}

/** Months outside of the whole `dates`. */
function monthsAlone(text: string, dates: readonly Place[]): (Place & { readonly numbers: number[] })[] {
  const named = Array.from(text.matchAll(WORD_OR_SIGNS), ({ 0: found, index }) => {
    // In "年九月", the first sign belongs to the year.
    const name = monthsNamed(found).size ? found : found.replace(/^\p{sc=Han}/u, "");
    const end = index + found.length;
    return { numbers: [...monthsNamed(name)], start: end - name.length, end };
  });
  // As "9月" and "tháng 9" are.
  const numbered = Array.from(text.matchAll(NUMBER), ({ 0: digits, index }) => {
    const end = index + digits.length;
    const [before, number] = [text.slice(Math.max(0, index - MOST_BETWEEN), index), withPlainDigits(digits)];
    const numbers = isMonth(before, number, text.charAt(end)) ? [Number(number)] : [];
    return { numbers, start: index, end };
  });
  return [...named, ...numbered].filter((one) => one.numbers.length && !dates.some(isOver(one)));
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

/** Such a name of a month is another word elsewhere, as "may", "see" and "out" are. */
const SHORT_NAME = /^\p{sc=Latin}{1,3}$/u;
/** Letters of a day or a year in words. */
const MOST_IN_WORDS = 80;
const WORDS_BEFORE = /(?:(?<![\p{L}\p{M}])[\p{L}\p{M}]+\s){0,4}$/u;
const WORDS_BEHIND = /^(?:\p{sc=Han}{1,4}|(?:\s[\p{L}\p{M}]+(?![\p{L}\p{M}])){0,5})/u;
const MOST_DAYS = 31;

interface Day {
  readonly year: number;
  readonly month: number;
  readonly day: number;
}

/** Where one of these days stands beside its year, with a month that no language names, as in "12-IV-2027". */
function daysWithoutMonth(text: string, days: readonly Day[]): Place[] {
  const numbers = numbersIn(text);
  return numbers.flatMap((first, index) => {
    const second = numbers[index + 1];
    if (!second || second.start - first.end > MOST_BETWEEN) return [];
    const between = text.slice(first.end, second.start);
    const years = days.filter(({ day }) => day === Number(first.digits)).map(({ year }) => year);
    const isOld = years.some((year) =>
      [year, ...(/\s/.test(between) ? [] : [year % 100])].includes(Number(second.digits)),
    );
    return isOld && /\p{L}/u.test(between) ? [{ start: first.start, end: second.end }] : [];
  });
}

const isOver = (one: Place) => (other: Place) => one.start < other.end && other.start < one.end;

export interface OldDate extends Place {
  /** Only a reader knows which day the words beside a month or a year say. */
  readonly isInWords: boolean;
}

/** Finds the days that were taken out in other writings, without their year, and where they may stand in words. */
export function finderOfOldDates(
  reworded: readonly (readonly [old: string, fresh: string])[],
): (text: string) => OldDate[] {
  const gone = datesTakenOut(reworded);
  if (!gone.size) return () => [];
  const days = Array.from(gone, (one): Day => {
    const [year = 0, month = 0, day = 0] = one.split("-").map(Number);
    return { year, month, day };
  });
  const named = new Set(
    reworded.flatMap(([old]) =>
      datesIn(old)
        .flatMap(({ start, end }) => old.slice(start, end).match(WORD) ?? [])
        .flatMap((word) => [word, word.toUpperCase()]),
    ),
  );
  const before = new Map(reworded.map(([old, fresh]) => [fresh, old]));
  return (text) => {
    const dates = datesIn(text);
    const whole = dates
      .filter((date) => date.days.some((day) => gone.has(day)))
      .map(({ start, end }) => ({ start, end, isInWords: false }));
    const others = monthsAlone(text, dates).flatMap(({ numbers, ...month }): OldDate[] => {
      const same = days.filter((one) => numbers.includes(one.month));
      const figures = figuresBeside(text, month);
      const figure = figures.find(({ value }) => same.some(({ day }) => day === value));
      if (figure) return [{ start: figure.start, end: figure.end, isInWords: false }];
      const isOther = figures.some(
        ({ value }) => value <= MOST_DAYS || !same.some(({ year }) => year === value),
      );
      const name = text.slice(month.start, month.end);
      if (!same.length || isOther || (SHORT_NAME.test(name) && !named.has(name))) return [];
      const [inFront = ""] =
        WORDS_BEFORE.exec(text.slice(Math.max(0, month.start - MOST_IN_WORDS), month.start)) ?? [];
      const [behind = ""] = WORDS_BEHIND.exec(text.slice(month.end, month.end + MOST_IN_WORDS)) ?? [];
      return [{ start: month.start - inFront.length, end: month.end + behind.length, isInWords: true }];
    });
    const read = [...dates, ...others];
    const unread = daysWithoutMonth(text, days)
      .filter((one) => !read.some(isOver(one)))
      .map((one) => ({ ...one, isInWords: true }));
    const old = before.get(text) ?? text;
    const isOld = ({ start, end, isInWords }: OldDate) => !isInWords || old.includes(text.slice(start, end));
    return [...whole, ...[...others, ...unread].filter(isOld)];
  };
}
