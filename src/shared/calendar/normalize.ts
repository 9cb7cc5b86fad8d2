import type { CalendarDays, DaySpan, Rhythm, ScheduleSpec, TimeOfDay } from "../records/index.ts";
import { cleanText, fieldsOf, type LooseRecord, listOf, textOf } from "../values/index.ts";
import { wallClockOf } from "./local-time.ts";

const MAX_INTERVAL = 10_000;
const MAX_CONDITION = 300;
const MAX_DAYS_BEFORE = 366;

/** Null for what is no whole number in the range. A decimal text counts as its number. */
function integer(
  value: unknown,
  least: number,
  most: number,
  whenMissing: number | null = null,
): number | null {
  if (value === undefined || value === null) return whenMissing;
  const number = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof number === "number" && Number.isInteger(number) && number >= least && number <= most
    ? number
    : null;
}

export function timeOf(value: unknown): TimeOfDay | null {
  const hour = integer(fieldsOf(value).hour, 0, 23);
  const minute = integer(fieldsOf(value).minute, 0, 59, 0);
  return hour === null || minute === null ? null : { hour, minute };
}

const minutesOf = ({ hour, minute }: TimeOfDay) => hour * 60 + minute;

const ascending = (numbers: readonly (number | null)[]): number[] =>
  [...new Set(numbers)].filter((number) => number !== null).sort((left, right) => left - right);

/** The valid ones, each once, from morning to night. */
export function timesOf(value: unknown): TimeOfDay[] {
  const minutes = listOf(value)
    .map(timeOf)
    .map((time) => time && minutesOf(time));
  return ascending(minutes).map((all) => ({ hour: Math.floor(all / 60), minute: all % 60 }));
}

/** The one check of a schedule, whoever made it. */
export function normalizeScheduleSpec(value: unknown): ScheduleSpec | null {
  const given = fieldsOf(value);
  const rhythm = rhythmOf(given);
  const days = rhythm?.type === "once" ? {} : calendarDaysOf(given);
  const moves = rhythm && movesOf(given, rhythm);
  // Its months and days would else be taken for others.
  const isOtherCalendar = rhythm?.type !== "monthly" && Boolean(given.calendar);
  if (
    !moves ||
    !days ||
    isOtherCalendar ||
    (days.weeks && rhythm.type !== "weekly" && rhythm.type !== "weekdays_times")
  )
    return null;
  const onlyIf = cleanText(textOf(given.onlyIf), MAX_CONDITION);
  return { ...rhythm, ...days, ...moves, ...(onlyIf && { onlyIf }) };
}

/** Null for what can't be read. A daily run that moved would only come together with that of another day. */
function movesOf(given: LooseRecord, rhythm: Rhythm): Pick<CalendarDays, "instead" | "daysBefore"> | null {
  const hasSingleDays =
    rhythm.type === "interval"
      ? rhythm.unit === "day"
      : ["weekly", "weekdays_times", "monthly"].includes(rhythm.type);
  if (!hasSingleDays) return {};
  const instead = INSTEAD.find((each) => each === given.instead);
  const daysBefore = integer(given.daysBefore, 0, MAX_DAYS_BEFORE, 0);
  if ((given.instead && !instead) || daysBefore === null) return null;
  return { ...(instead && { instead }), ...(daysBefore > 0 && { daysBefore }) };
}

/** Null when one of them cannot be read: the task would run on days that were to be left out. */
function calendarDaysOf(given: LooseRecord): CalendarDays | null {
  const { firstDay, lastDay } = given;
  const limits = spanOf({ firstDay: firstDay || EARLIEST, lastDay: lastDay || LATEST });
  const numbers = (field: unknown, most: number) =>
    ascending(several(field).map((number) => integer(number, 1, most)));
  const [months, weeks] = [numbers(given.months, 12), numbers(given.weeks, 5)];
  const except = several(given.except).map(
    (day) => integer(day, 0, 6) ?? spanOf({ lastDay: fieldsOf(day).firstDay, ...fieldsOf(day) }),
  );
  const isLost =
    (several(given.months).length && !months.length) || (several(given.weeks).length && !weeks.length);
  if (!limits || isLost || except.includes(null)) return null;
  return {
    ...(months.length > 0 && { months }),
    ...(weeks.length > 0 && { weeks }),
    ...(firstDay ? { firstDay: limits.firstDay } : {}),
    ...(lastDay ? { lastDay: limits.lastDay } : {}),
    ...(except.length > 0 && { except: except.filter((day) => day !== null) }),
  };
}

const [EARLIEST, LATEST] = ["0001-01-01", "9999-12-31"];
const INSTEAD = ["before", "after", "uncounted"] as const;

/** 0 is Sunday. */
const several = (value: unknown): unknown[] => (value || value === 0 ? [value].flat() : []);

function spanOf(given: LooseRecord): DaySpan | null {
  const [firstDay, lastDay] = [dayOf(given.firstDay), dayOf(given.lastDay)];
  const isYearly = firstDay.length === "03-13".length;
  const isSound = firstDay && firstDay.length === lastDay.length && (isYearly || firstDay <= lastDay);
  return isSound ? { firstDay, lastDay } : null;
}

/** "" for what is no day. */
function dayOf(value: unknown): string {
  const [, day = ""] = /^((?:\d{4}-)?\d\d-\d\d)(?:T|$)/.exec(textOf(value).trim()) ?? [];
  return Number.isNaN(Date.parse(day.replace(/^\d\d-\d\d$/, "2024-$&"))) ? "" : day;
}

function rhythmOf(given: LooseRecord): Rhythm | null {
  const { type } = given;
  const time = timeOf(given);
  const times = timesOf(given.times);
  switch (type) {
    case "once":
      return onceOf(given.at);
    case "daily":
      return time && { type, ...time };
    case "daily_times":
      return times.length > 0 ? { type, times } : null;
    case "weekly": {
      const weekday = integer(given.weekday, 0, 6);
      return time && weekday !== null ? { type, weekday, ...time } : null;
    }
    case "weekdays_times": {
      const weekdays = ascending(listOf(given.weekdays).map((day) => integer(day, 0, 6)));
      return weekdays.length > 0 && times.length > 0 ? { type, weekdays, times } : null;
    }
    case "monthly": {
      const days = several(given.dayOfMonth).map((day) => integer(day, 1, 31));
      const [first, ...others] = ascending(days);
      const { calendar } = given;
      if (!time || !first || days.includes(null) || (calendar && calendar !== "chinese")) return null;
      const dayOfMonth = others.length > 0 ? [first, ...others] : first;
      return { type, dayOfMonth, ...(calendar === "chinese" && { calendar }), ...time };
    }
    case "interval":
      return intervalOf(given);
    case "hourly": {
      const every = integer(given.every, 1, 24, 1);
      const minute = integer(given.minute, 0, 59, 0);
      return every && minute !== null ? { type, every, minute } : null;
    }
    case "daily_window_interval":
      return windowOf(given);
    default:
      return null;
  }
}

/** Only with a time of day: a bare date would be read as midnight in UTC, and a bare number as a year. */
function instantOf(value: unknown): string | null {
  const text = textOf(value).trim();
  const instant = /^\d{4}-\d\d-\d\d[T ]\d\d:\d\d/.test(text) ? Date.parse(text) : Number.NaN;
  return Number.isNaN(instant) ? null : new Date(instant).toISOString();
}

function onceOf(value: unknown): Rhythm | null {
  const at = instantOf(value);
  return at === null ? null : { type: "once", at };
}

function intervalOf(given: LooseRecord): Rhythm | null {
  const unit = textOf(given.unit).toLowerCase().replace(/s$/, "");
  if (unit === "second") {
    const seconds = integer(given.every, 1, 86_400) ?? 60;
    return { type: "interval", every: Math.max(1, Math.round(seconds / 60)), unit: "minute" };
  }
  const every = integer(given.every, 1, MAX_INTERVAL);
  if (!every || (unit !== "minute" && unit !== "hour" && unit !== "day")) return null;
  const interval = { type: "interval", every, unit } as const;
  if (!given.start) return interval;
  const start = instantOf(given.start);
  if (start === null) return null;
  // Every other Friday at three is at three wherever the computer is then.
  return { ...interval, start: unit === "day" ? wallClockOf(new Date(start)) : start };
}

function windowOf(given: LooseRecord): Rhythm | null {
  const start = timeOf({ hour: given.startHour, minute: given.startMinute });
  const end = timeOf({ hour: given.endHour, minute: given.endMinute });
  if (!start || !end || minutesOf(end) < minutesOf(start)) return null;
  const every = integer(given.every, 1, 24, 1);
  const minute = integer(given.minute, 0, 59, start.minute);
  if (!every || minute === null) return null;
  const from = { startHour: start.hour, startMinute: start.minute };
  const to = { endHour: end.hour, endMinute: end.minute };
  return { type: "daily_window_interval", ...from, ...to, every, unit: "hour", minute };
}
