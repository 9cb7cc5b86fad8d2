import type { ScheduleSpec } from "../../../shared/records/index.ts";
import { hasScheduledTaskNegation } from "../../tasks/index.ts";
import { normalizeScheduleSpec } from "../calendar/index.ts";
import { safeText } from "../texts.ts";
import { chineseHourRange, extractChineseTimeList, parseTimeOfDay } from "./times.ts";
import {
  ARABIC_INTERVAL,
  ARABIC_WEEKDAY,
  CHINESE_DAILY,
  CHINESE_HOURLY,
  CHINESE_NUMERALS,
  CHINESE_WEEKDAY,
  CHINESE_WEEKDAY_RANGE,
  ENGLISH_UNIT,
  ENGLISH_WEEKDAY,
  numberOf,
  pattern,
  unitOf,
  weekdayToNumber,
} from "./vocabulary.ts";

const MAX_LENGTH = 2000;
const WORKDAYS = [1, 2, 3, 4, 5];

export type ScheduleParseResult =
  | { readonly ok: true; readonly schedule: ScheduleSpec }
  | { readonly ok: false; readonly error: "SCHEDULE_NEGATED" | "SCHEDULE_NOT_FOUND" | "INVALID_SCHEDULE" };

/** Builds a schedule from the groups of a match and the whole text; null lets the next rule try. */
type Build = (groups: readonly (string | undefined)[], text: string) => object | null;

const timeIn = (text: string) => parseTimeOfDay(text) ?? { hour: 9, minute: 0 };
const timesIn = (text: string) => {
  const listed = extractChineseTimeList(text);
  return listed.length > 1 ? listed : [timeIn(text)];
};
const minuteIn = (text: string) => (/半点|\bhalf\s+past\b/i.test(text) ? 30 : 0);

const hourWindow: Build = (_groups, text) => {
  const range = chineseHourRange(text);
  return range && { type: "daily_window_interval", ...range, minute: minuteIn(text) };
};
const dailyTimes: Build = (_groups, text) =>
  timesIn(text).length > 1 ? { type: "daily_times", times: timesIn(text) } : null;
const hourly: Build = (_groups, text) => ({ type: "hourly", minute: minuteIn(text) });
const interval: Build = ([every, unit]) => ({ type: "interval", every: numberOf(every), unit: unitOf(unit) });
const workdays: Build = (_groups, text) => ({
  type: "weekdays_times",
  weekdays: WORKDAYS,
  times: timesIn(text),
});
const weekdayRange: Build = ([from, to], text) => {
  const first = weekdayToNumber(from);
  const length = ((weekdayToNumber(to) - first + 7) % 7) + 1;
  const weekdays = Array.from({ length }, (_, days) => (first + days) % 7);
  return { type: "weekdays_times", weekdays, times: timesIn(text) };
};
const weekly: Build = ([day], text) => ({ type: "weekly", weekday: weekdayToNumber(day), ...timeIn(text) });
const daily: Build = (_groups, text) => ({ type: "daily", ...timeIn(text) });

/** The first rule that builds a schedule counts. Single dates and days of the month are left to the model. */
const RULES = (
  [
    [CHINESE_HOURLY, hourWindow],
    [CHINESE_WEEKDAY_RANGE, weekdayRange],
    ["每个?工作日|\\bevery\\s+weekday\\b", workdays],
    [CHINESE_DAILY, dailyTimes],
    [CHINESE_HOURLY, hourly],
    [`每隔?\\s*(\\d+|[${CHINESE_NUMERALS}]{1,3})\\s*(分钟|小时|天)`, interval],
    [`every\\s+(\\d+)\\s*(${ENGLISH_UNIT})`, interval],
    ["\\b(?:every\\s+hour|hourly)\\b", hourly],
    [ARABIC_INTERVAL, interval],
    ["كل\\s+ساعة", hourly],
    [`every\\s+(${ENGLISH_WEEKDAY})\\b`, weekly],
    [`كل\\s+(?:يوم\\s+)?(${ARABIC_WEEKDAY})`, weekly],
    [`每(?:周|星期)\\s*(${CHINESE_WEEKDAY})`, weekly],
    [`${CHINESE_DAILY}|\\b(?:every day|daily)\\b|كل\\s+يوم|يومياً|يوميا`, daily],
  ] as const
).map(([source, build]) => ({ test: pattern(source), build }));

/** Finds a schedule in a request in Chinese, English or Arabic. Where it names no time, that is nine o'clock. */
export function parseScheduleFromText(request: string): ScheduleParseResult {
  const text = safeText(request, MAX_LENGTH);
  if (hasScheduledTaskNegation(text)) return { ok: false, error: "SCHEDULE_NEGATED" };
  for (const { test, build } of RULES) {
    const match = test.exec(text);
    const built = match && build(match.slice(1), text);
    if (!built) continue;
    const schedule = normalizeScheduleSpec(built);
    return schedule ? { ok: true, schedule } : { ok: false, error: "INVALID_SCHEDULE" };
  }
  return { ok: false, error: "SCHEDULE_NOT_FOUND" };
}
