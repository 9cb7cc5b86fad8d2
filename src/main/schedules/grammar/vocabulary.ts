import words from "./words.json";

/* The pieces of patterns that the grammar and the cleaning of a request share, and what their matches mean. */

const choiceOf = (lists: readonly (readonly string[])[], script: RegExp) =>
  lists
    .flat()
    .filter((word) => script.test(word))
    .join("|");

const LATIN = /[a-z]/;
const ARABIC = /\p{Script=Arabic}/u;
const UNIT_WORDS = Object.values(words.units);

export const pattern = (source: string, flags = "") => new RegExp(source, `i${flags}`);

export const CHINESE_NUMERALS = "一二两三四五六七八九十";
export const CHINESE_NUMBER = `\\d{1,2}|[${CHINESE_NUMERALS}]{1,3}`;
export const CHINESE_WEEKDAY = "[一二三四五六日天1-7]";
export const CHINESE_DAILY = "每天|每日|天天";
export const CHINESE_HOURLY = "每整点|每个整点|每小时|每个小时";
const DAY_PART = "凌晨|早上|上午|中午|下午|晚上|夜里";

/** Groups: the first weekday, the last. */
export const CHINESE_WEEKDAY_RANGE = `每(?:周|星期)(${CHINESE_WEEKDAY})\\s*[到至~～-]\\s*(?:周|星期)?(${CHINESE_WEEKDAY})`;
/** Groups: part of the day and hour of the start, then of the end. */
export const CHINESE_HOUR_RANGE = `(${DAY_PART})?\\s*(${CHINESE_NUMBER})\\s*[点时]?\\s*[到至—~～-]\\s*(${DAY_PART})?\\s*(${CHINESE_NUMBER})\\s*[点时]?`;
/**
 * Groups: part of the day, hour, minute after a colon, minute after the hour's sign. Without "分" that takes two
 * digits or "十": in "9点一起" and "9点3个" the number is no minute.
 */
export const CHINESE_TIME = `(${DAY_PART})?\\s*(${CHINESE_NUMBER})\\s*(?:[:：]\\s*(${CHINESE_NUMBER})|[点时](?:\\s*(半|(?:${CHINESE_NUMBER})(?=\\s*分)|[0-5]\\d(?!\\d)|[二三四五]?十五?)(?:\\s*分)?)?)`;
/** Groups: part of the day, hour. */
export const CHINESE_BARE_HOUR = `(${DAY_PART})\\s*(${CHINESE_NUMBER})`;

export const ENGLISH_WEEKDAY = choiceOf(words.weekdays, LATIN);
export const ENGLISH_UNIT = choiceOf(UNIT_WORDS, LATIN);
/** Group: the hour of "at 7" or "at seven". */
export const ENGLISH_BARE_HOUR = `at\\s+(\\d{1,2}|${words.englishHours.join("|")})(?:\\s+o['’]clock)?(?![\\w:%]|\\.\\d)`;

export const ARABIC_WEEKDAY = choiceOf(words.weekdays, ARABIC);
export const ARABIC_PERIOD = "صباحاً|صباحا|مساءً|مساء";
/** Groups: hour, minute. */
export const ARABIC_CLOCK = "([\\d٠-٩]{1,2})(?::([\\d٠-٩]{2}))?";
/** Groups: number, unit. */
export const ARABIC_INTERVAL = `كل\\s*([\\d٠-٩]+|${choiceOf(words.arabicNumbers, ARABIC)})\\s*(${choiceOf(UNIT_WORDS, ARABIC)})`;

const CHINESE_DIGITS = "零一二三四五六七八九";

/** Digits of either script, or a number word. NaN for anything else. */
export function numberOf(written = ""): number {
  const digits = written.replace(/[٠-٩]/g, (digit) => String(digit.charCodeAt(0) - 0x660));
  if (/^\d+$/.test(digits)) return Number(digits);
  const english = words.englishHours.indexOf(written.toLowerCase());
  if (english >= 0) return english + 1;
  const arabic = words.arabicNumbers.findIndex((names: string[]) => names.includes(written));
  return arabic > 0 ? arabic : chineseNumberOf(written.replaceAll("两", "二"));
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
