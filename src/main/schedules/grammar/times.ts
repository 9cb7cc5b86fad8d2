import type { TimeOfDay } from "../../../shared/records/index.ts";
import { timeOf, timesOf } from "../calendar/index.ts";
import {
  ARABIC_CLOCK,
  ARABIC_PERIOD,
  CHINESE_BARE_HOUR,
  CHINESE_HOUR_RANGE,
  CHINESE_TIME,
  ENGLISH_BARE_HOUR,
  numberOf,
  pattern,
} from "./vocabulary.ts";

const ENGLISH = pattern("\\b(\\d{1,2})(?::(\\d\\d))?\\s*(am|pm)\\b");
const ENGLISH_HOUR = pattern(`\\b${ENGLISH_BARE_HOUR}`);
const LATE_IN_THE_DAY = /\b(?:afternoon|evening)\b/i;
const ARABIC = pattern(`(الساعة\\s*)?${ARABIC_CLOCK}\\s*(${ARABIC_PERIOD})?`, "g");
const CHINESE = pattern(CHINESE_TIME, "g");
const BARE_HOUR = pattern(CHINESE_BARE_HOUR);
const HOUR_RANGE = pattern(CHINESE_HOUR_RANGE);

/** An hour of the twelve-hour clock on that of twenty-four. */
const inHalf = (hour: number, half: "am" | "pm") =>
  hour > 12 ? hour : (hour % 12) + (half === "pm" ? 12 : 0);

function chineseHour(dayPart: string | undefined, written: string | undefined): number {
  const hour = numberOf(written);
  if (dayPart === "中午") return hour < 11 ? hour + 12 : hour;
  if (dayPart === "下午") return inHalf(hour, "pm");
  if (dayPart === "凌晨") return inHalf(hour, "am");
  if (dayPart !== "晚上" && dayPart !== "夜里") return hour;
  // Twelve at night is midnight, and two at night is no afternoon.
  return inHalf(hour, hour === 12 || hour < 5 ? "am" : "pm");
}

/** In the order of the text. A part of the day holds until the next one is named. */
function chineseTimes(text: string): (TimeOfDay | null)[] {
  let dayPart: string | undefined;
  return [...text.matchAll(CHINESE)].map(([, named, hour, afterColon, afterSign]) => {
    dayPart = named ?? dayPart;
    const minute = afterSign === "半" ? 30 : numberOf(afterColon ?? afterSign ?? "0");
    return timeOf({ hour: chineseHour(dayPart, hour), minute });
  });
}

export const extractChineseTimeList = (text: string): TimeOfDay[] => timesOf(chineseTimes(text));

/** Null when the text names none. */
export function parseTimeOfDay(text: string): TimeOfDay | null {
  return (
    englishTime(text) ?? arabicTime(text) ?? chineseTimes(text)[0] ?? bareHour(text) ?? englishHour(text)
  );
}

function englishTime(text: string): TimeOfDay | null {
  const [, hour, minute, half] = ENGLISH.exec(text) ?? [];
  return half
    ? timeOf({ hour: inHalf(Number(hour), half.toLowerCase() === "pm" ? "pm" : "am"), minute })
    : null;
}

function englishHour(text: string): TimeOfDay | null {
  const hour = numberOf(ENGLISH_HOUR.exec(text)?.[1]);
  return timeOf({ hour: LATE_IN_THE_DAY.test(text) ? inHalf(hour, "pm") : hour });
}

function arabicTime(text: string): TimeOfDay | null {
  const [, , written, minute, period] =
    [...text.matchAll(ARABIC)].find((match) => match[1] || match[4]) ?? [];
  const hour = numberOf(written);
  const half = period?.startsWith("مساء") ? "pm" : "am";
  return timeOf({ hour: period ? inHalf(hour, half) : hour, minute: numberOf(minute ?? "0") });
}

function bareHour(text: string): TimeOfDay | null {
  const [, dayPart, hour] = BARE_HOUR.exec(text) ?? [];
  return timeOf({ hour: chineseHour(dayPart, hour) });
}

/** The first range of hours, as in "下午2-5点". Null when that one is no range of one day. */
export function chineseHourRange(text: string): { startHour: number; endHour: number } | null {
  const [, startPart, start, endPart = startPart, end] = HOUR_RANGE.exec(text) ?? [];
  const startHour = chineseHour(startPart, start);
  // A window that lasts until midnight has its last run in the hour before.
  const endHour = chineseHour(endPart, end) || (numberOf(end) === 12 ? 23 : 0);
  return startHour <= endHour && endHour <= 23 ? { startHour, endHour } : null;
}
