import words from "./words.json";

/* The pieces of the grammar's patterns, and what their matches mean. */

export interface Span {
  readonly start: number;
  readonly end: number;
}

/** Which half of the day a word means. At night twelve is midnight, and two is no afternoon. */
type Half = "am" | "noon" | "pm" | "night";

const LATIN = /^[a-z]/;
const ARABIC = /^\p{Script=Arabic}/u;
const CHINESE = /^\p{Script=Han}/u;

/** The longest first, so that "in the mornings" is no "in the morning" with an s left over. */
const choiceOf = (lists: readonly (readonly string[])[], script: RegExp) =>
  lists
    .flat()
    .filter((word) => script.test(word))
    .sort((left, right) => right.length - left.length)
    .join("|");

export const pattern = (source: string, flags = "") => new RegExp(source, `i${flags}`);

const UNITS = Object.values(words.units);
const PARTS = words.partsOfDay.map(({ names }) => names);

export const CHINESE_NUMBER = "\\d{1,2}|[一二两三四五六七八九十]{1,3}";
export const CHINESE_UNIT = choiceOf(UNITS, CHINESE);
export const CHINESE_PART = choiceOf(PARTS, CHINESE);

/** From two on: "one" and its like stand for other things, too. */
const SEVERAL = words.numbers.slice(2);
export const NUMBER_WORDS = { english: choiceOf(SEVERAL, LATIN), arabic: choiceOf(SEVERAL, ARABIC) };

export const ENGLISH_NUMBER = `\\d{1,2}|${choiceOf(words.numbers, LATIN)}`;
export const ENGLISH_UNIT = choiceOf(UNITS, LATIN);
export const ENGLISH_WEEKDAY = choiceOf(words.weekdays, LATIN);
export const ENGLISH_PART = choiceOf(PARTS, LATIN);

export const ARABIC_NUMBER = `\\d{1,2}|${choiceOf(words.numbers, ARABIC)}`;
export const ARABIC_UNIT = choiceOf(UNITS, ARABIC);
export const ARABIC_WEEKDAY = choiceOf(words.weekdays, ARABIC);
export const ARABIC_PART = choiceOf(PARTS, ARABIC);

/** As long as before, so that places in the one are places in the other. */
export const withLatinDigits = (text: string): string =>
  text.replace(/[٠-٩]/g, (digit) => String(digit.charCodeAt(0) - 0x660));

const CHINESE_DIGITS = "零一二三四五六七八九";

/** NaN for what is no number. */
export function numberOf(written = ""): number {
  if (/^\d+$/.test(written)) return Number(written);
  const named = words.numbers.findIndex((names: string[]) => names.includes(written.toLowerCase()));
  return named > 0 ? named : chineseNumberOf(written.replaceAll("两", "二"));
}

function chineseNumberOf(written: string): number {
  const digit = (sign: string) =>
    sign.length === 1 && CHINESE_DIGITS.includes(sign) ? CHINESE_DIGITS.indexOf(sign) : Number.NaN;
  const [tens = "", ones] = written.split("十");
  if (ones === undefined) return digit(tens);
  return (tens ? digit(tens) : 1) * 10 + (ones ? digit(ones) : 0);
}

export const weekdayToNumber = (word = ""): number =>
  words.weekdays.findIndex((names) => names.includes(word.toLowerCase()));

export const unitOf = (word = ""): string | undefined =>
  Object.entries(words.units).find(([, names]) => names.includes(word.toLowerCase()))?.[0];

export function partOfDay(word = ""): { readonly half: Half; readonly usualHour: number } | undefined {
  const name = word.toLowerCase();
  if (/^[ap]\.?m/.test(name)) return { half: name.startsWith("a") ? "am" : "pm", usualHour: 9 };
  const found = words.partsOfDay.find(({ names }) => names.includes(name));
  return found && { half: found.half as Half, usualHour: found.usualHour };
}
