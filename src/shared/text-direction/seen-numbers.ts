/*
 * Numbers in groups as the readers of a file see them. Behind an Arabic word, programs show 055-882-4471 as 4471-882-055, so many
 * people type the groups the other way round until they look right, while others leave them turned.
 */
import { isOfSum, unclearRowsIn, withGroupsApart } from "./numbers.ts";
import { placesAsShown } from "./shown-order.ts";

const PART = "\\+?(?:\\(\\+?\\p{Nd}+\\+?\\)|\\p{Nd}+(?:[.,:/٫٬]\\p{Nd}+)*)\\+?";
const BLANK = "[ \\u00a0\\u202f]";
const JOINT = `(?:${BLANK}?[_\\u2010-\\u2013−-]${BLANK}?|${BLANK}|(?<=\\))|(?=\\())`;
/**
 * Also one whose plus stands behind it, so that readers see it before its digits. Tried anew from each digit of a long number, it would take
 * seconds. A link is found whole, since it leads elsewhere with another number in it.
 */
const ROW = new RegExp(
  `https?://\\S+|(?<!\\p{Nd}(?=\\p{Nd}))(?:${PART}(?:${JOINT}${PART})+|\\p{Nd}{7,}\\+)`,
  "gu",
);
const BRACKETS = "()";
const mirrored = (sign: string): string => BRACKETS.charAt(1 - BRACKETS.indexOf(sign)) || sign;

const digitsIn = (text: string): number => text.replace(/\P{Nd}/gu, "").length;

/** Of the two calendars. */
const YEAR = "(?:1[34]|19|20)\\d\\d";
const BEGINS_WITH_YEAR = new RegExp(`^${YEAR}(?!\\d)`);
const ENDS_WITH_YEAR = new RegExp(`(?<!\\d)${YEAR}$`);
/** As 055-882-4471 and 04/224 5566, with as many digits as these have. Turned, the code 2027-00145 begins so too. */
export function isTelephone(text: string): boolean {
  if (!/^\(?[+0٠۰]\p{Nd}*\/?[^.,:/]*$/u.test(text) || ENDS_WITH_YEAR.test(text)) return false;
  const digits = digitsIn(text);
  if (/^\(?\+/.test(text)) return digits > 7 && digits < 16;
  return /^\(?[0٠۰]{2}/u.test(text) ? digits > 11 && digits < 15 : digits > 7 && digits < 12;
}
/** Its area is written apart. A longer group that begins with 0 may as well end another number, as in 800 124 0455. */
const BEGINS_WITH_AREA = /^(?:\(?\+|\([0٠۰]|[0٠۰]\p{Nd}{1,2}(?!\p{Nd}).*\p{Nd}{4}$)/u;
/** As 120 000 and 1 250 300. */
const IS_IN_THOUSANDS = /^[1-9]\d{0,2}(?:[ \u00a0\u202f]\d{3})+(?:[.,]\d+)?$/;

/** 28-12-2026 and 2026-12-28 are the same day. */
const IS_DATE = /^(?:\p{Nd}{4}-\p{Nd}{1,2}-\p{Nd}{1,2}|\p{Nd}{1,2}-\p{Nd}{1,2}-\p{Nd}{4})$/u;
/** Programs turn numbers at their dashes and blanks alone. */
const IS_IN_ONE = /^[^\s\u2010-\u2013−+()-]*$/;
const RANGE = /^([1-9]\d*|\d\d?:\d\d) ?[-–] ?([1-9]\d*|\d\d?:\d\d)$/;

/** By how much a range rises. */
function rise(text: string): number {
  const [from, to] = (RANGE.exec(text) ?? []).slice(1).map((end) => Number(end.replace(":", ".")));
  return (to ?? 0) - (from ?? 0);
}

/** A range rises, and a code begins with its year. */
const isUsual = (text: string): boolean =>
  ENDS_WITH_YEAR.test(text)
    ? BEGINS_WITH_YEAR.test(text) && rise(text) > 0
    : BEGINS_WITH_YEAR.test(text) || rise(text) > 0;

interface Read {
  readonly text: string;
  /** What may be meant as well. */
  readonly other?: string;
}

/** What stands on the page, unless only the other order can be a telephone number, an amount or the like. */
export function numberAsRead(typed: string, seen: string): Read {
  if (IS_IN_ONE.test(seen)) return { text: seen };
  if (typed === seen || IS_DATE.test(typed)) return { text: typed };
  if (isTelephone(typed) !== isTelephone(seen)) {
    const [text, other] = isTelephone(typed) ? [typed, seen] : [seen, typed];
    return BEGINS_WITH_AREA.test(text) ? { text } : { text, other };
  }
  if (IS_IN_THOUSANDS.test(typed) !== IS_IN_THOUSANDS.test(seen))
    return { text: IS_IN_THOUSANDS.test(typed) ? typed : seen };
  const [text, other] = isUsual(typed) && !isUsual(seen) ? [typed, seen] : [seen, typed];
  const isSure =
    rise(text) > 0 && (text.includes(":") || (BEGINS_WITH_YEAR.test(text) && ENDS_WITH_YEAR.test(text)));
  return isSure ? { text } : { text, other };
}

/** Both orders of numbers of which nothing tells which one is meant, by the order in which the text has them. */
export type UnclearNumbers = Map<string, string>;

const MOST_NAMED = 20;
/** Of names before the numbers that belong to them. */
const LONGEST_ROW = 100;

/** What makes them unclear, and what whoever reads or writes them can do about it. */
interface Doubt {
  readonly why: string;
  readonly wayOut: string;
}

const ORDER_AS_READ: Doubt = {
  why: "Arabic words turn the groups of a number behind them, so some people type these the other way round until they look right. Nothing tells which order is meant here",
  wayOut:
    "Take the one that the words around it call for, as with hours. Where a room, a class, a dose, an account or a code may be either, say that it is not certain.",
};

/** Empty without any. */
export function tellUnclear(unclear: UnclearNumbers, { why, wayOut } = ORDER_AS_READ): string {
  if (!unclear.size) return "";
  const named = Array.from(unclear, ([text, other]) => `${text} or ${other}`);
  const more = named.length - MOST_NAMED;
  return `${why}: ${named.slice(0, MOST_NAMED).join("; ")}${more > 0 ? `; and ${more} more` : ""}. ${wayOut}`;
}

const ONE_OR_SEVERAL =
  "With blanks alone between them, numbers in an Arabic text may be the groups of one, as of a telephone number, or several, such as three fees. Only their words tell which is meant here";

/** Of an Arabic text. The question has both ways out, of which `wayOut` tells how each is written. */
export const askWhetherOne = (text: string, wayOut: string): string =>
  tellUnclear(new Map(unclearRowsIn(text).map((row) => [row, row.replaceAll(" ", "، ")])), {
    why: ONE_OR_SEVERAL,
    wayOut,
  });

interface SeenNumber extends Read {
  readonly start: number;
  readonly typed: string;
}

/** Those of a line that its readers see in another order than they were typed in. `isKept` tells the digits that run from the left anyway. */
export function numbersSeenTurned(
  line: string,
  direction: "ltr" | "rtl",
  isKept: (place: number) => boolean = () => false,
): SeenNumber[] {
  const rows = [...line.matchAll(ROW)].filter(([text]) => !text.startsWith("http"));
  if (!rows.length || (direction === "ltr" && !/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(line))) return [];
  const order: number[] = [];
  for (const [at, place] of placesAsShown(line, direction, isKept).entries()) order[place] = at;
  return rows.flatMap(({ 0: typed, index: start }) => {
    const places = Array.from(typed, (_, at) => start + at).sort(
      (one, other) => (order[one] ?? 0) - (order[other] ?? 0),
    );
    const isTurned = (places[0] ?? 0) > (places.at(-1) ?? 0);
    const signs = places.map((place) => line.charAt(place));
    const seen = (isTurned ? signs.map(mirrored) : signs).join("");
    if (seen === typed) return [];
    const before = line.slice(Math.max(0, start - LONGEST_ROW), start);
    if (isOfSum(typed, before, line.slice(start + typed.length))) return [];
    const isOne = [typed, seen].some(
      (text) => isTelephone(text) || groupsIn(text, before).at(0)?.text === text,
    );
    if (isOne) return { start, typed, ...numberAsRead(typed, seen) };
    return groupsIn(seen, before).map(({ text, at }) => {
      const first = Math.min(...places.slice(at, at + text.length));
      const own = line.slice(first, first + text.length);
      return { start: first, typed: own, ...numberAsRead(own, text) };
    });
  });
}

/** What stands before them matters: behind "ذكور - إناث - المجموع", the numbers 9 - 8 - 17 are read from the side of these names. */
function groupsIn(numbers: string, before: string): { readonly text: string; readonly at: number }[] {
  let end = -before.length;
  return withGroupsApart(before + numbers).flatMap((text, index) => {
    end += text.length;
    return index % 2 && end > 0 ? { text, at: end - text.length } : [];
  });
}

/** The texts of a line with those numbers in their order that somebody typed the other way round so that they look right. */
export function withTypedToLookRight(
  texts: readonly string[],
  direction: "ltr" | "rtl",
  write = ({ text }: Read) => text,
): string[] {
  let line = texts.join("");
  for (const number of numbersSeenTurned(line, direction))
    if (!number.other && number.text !== number.typed)
      line = line.slice(0, number.start) + write(number) + line.slice(number.start + number.typed.length);
  let start = 0;
  return texts.map(({ length }) => {
    start += length;
    return line.slice(start - length, start);
  });
}

/** The text with each number as it is read, and as long as it was. */
export function withNumbersAsRead(
  text: string,
  direction: "ltr" | "rtl",
  unclear: UnclearNumbers,
  isKept: (place: number) => boolean = () => false,
): string {
  let start = 0;
  const lines = text.split("\n").map((line) => {
    const begin = start;
    start += line.length + 1;
    let read = line;
    for (const number of numbersSeenTurned(line, direction, (place) => isKept(begin + place))) {
      if (number.other) unclear.set(number.text, number.other);
      read = read.slice(0, number.start) + number.text + read.slice(number.start + number.typed.length);
    }
    return read;
  });
  return lines.join("\n");
}
