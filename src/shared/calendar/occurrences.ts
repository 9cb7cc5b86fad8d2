import type { DaySpan, ScheduledTask, ScheduledTaskRun, ScheduleSpec, TimeOfDay } from "../records/index.ts";
import { chineseMonthOf } from "./chinese-days.ts";
import { localDay, wallClockIn } from "./local-time.ts";

/** An occurrence that lies no further ahead than this counts as past. */
const MISSED_GRACE_MS = 5_000;
/** A model rounds "in a moment" to the minute that has begun. */
const PAST_MS = 60_000;
/** A late run that is so near to the next one waits for it, where such runs are rare: their work would be the same. */
const NEAR_MS = 10 * 60_000;
const NEAR_PART = 0.1;
const UNIT_MS = { minute: 60_000, hour: 3_600_000, day: 86_400_000 };
/** Of occurrences on days that are left out. A schedule that has none after so many never comes. */
const MOST_LEFT_OUT = 1_000;
const MIDNIGHT = { hour: 0, minute: 0 };
type Interval = Extract<ScheduleSpec, { type: "interval" }>;
type Monthly = Extract<ScheduleSpec, { type: "monthly" }>;
const EVERY_DAY = [0, 1, 2, 3, 4, 5, 6];

/**
 * The next occurrence after `from`, null when none is left. That of a "once" is its instant, also when it has passed. Dates
 * are built from wall-clock fields, so that nine o'clock stays nine o'clock when the clocks change.
 */
export function computeNextRunAt(schedule: ScheduleSpec, from: number): string | null {
  return nextOccurrence(schedule, new Date(from))?.toISOString() ?? null;
}

/** The first occurrence from `since` on, that instant included. Null while it lies ahead. */
export function dueSince(schedule: ScheduleSpec, since: string, now: number): string | null {
  const at = computeNextRunAt(schedule, Date.parse(since) - MISSED_GRACE_MS - 1);
  return at && Date.parse(at) <= now ? at : null;
}

/** For a wish. A task whose single date was missed still runs. */
export const hasPassed = (schedule: ScheduleSpec, now: number): boolean =>
  schedule.type === "once"
    ? Date.parse(schedule.at) < now - PAST_MS
    : computeNextRunAt(schedule, now) === null;

/** Whether no further run of the task comes. One for a single moment keeps that as its next run. */
export const isOver = ({
  schedule,
  status,
  lastRunAt,
  nextRunAt,
}: Pick<ScheduledTask, "schedule" | "status" | "lastRunAt" | "nextRunAt">): boolean =>
  schedule.type === "once" ? (lastRunAt ?? "") >= schedule.at : status === "scheduled" && nextRunAt === null;

/**
 * Where the time zone has changed since the next run was planned, its time of day comes at another moment, and one that was
 * missed in the old zone may still lie ahead. What is counted from the run before, as every two hours, stays as it was.
 */
export function replannedRunAt(
  schedule: ScheduleSpec,
  { plannedAt, timeZone }: { readonly plannedAt: string; readonly timeZone: string },
  now: number,
): string {
  if (!keepsTimeOfDay(schedule)) return plannedAt;
  const here = new Date(wallClockIn(timeZone, new Date(plannedAt)));
  // Farther east the clock may have jumped over the hour of a day that has had no run yet.
  return here.getTime() < Math.min(now, Date.parse(plannedAt)) ? plannedAt : here.toISOString();
}

/** What is done for a day, or being done, is not done again for it. */
export function nextRunOfChanged(
  schedule: ScheduleSpec,
  task: { readonly schedule: ScheduleSpec; readonly lastRun?: ScheduledTaskRun | null | undefined },
  now: number,
): string | null {
  const { status, manual, scheduledFor: at } = task.lastRun ?? {};
  const isDone =
    status === "succeeded" ||
    status === "running" ||
    // The engine may have done the work.
    status === "promoted" ||
    status === "dispatch_unknown";
  return at && isDone && !manual
    ? nextRunWhenMoved(schedule, { schedule: task.schedule, at }, now)
    : computeNextRunAt(schedule, now);
}

/** As many of the day's new times are settled as of the former ones. */
function nextRunWhenMoved(
  schedule: ScheduleSpec,
  done: { readonly schedule: ScheduleSpec; readonly at: string },
  now: number,
): string | null {
  if (!keepsTimeOfDay(schedule) || !keepsTimeOfDay(done.schedule)) return computeNextRunAt(schedule, now);
  const at = new Date(done.at);
  // The times may have been changed since that run too.
  const count = Math.max(1, timesOnDay(done.schedule, at).filter((time) => time <= at.getTime()).length);
  const settled = timesOnDay(schedule, at).slice(0, count).at(-1) ?? 0;
  return computeNextRunAt(schedule, Math.max(now, settled));
}

function timesOnDay(schedule: ScheduleSpec, day: Date): number[] {
  const end = daysAfter(day, 1, MIDNIGHT);
  const times: number[] = [];
  let at = nextOccurrence(schedule, justBefore(daysAfter(day, 0, MIDNIGHT)));
  for (; at && at < end; at = nextOccurrence(schedule, at)) times.push(at.getTime());
  return times;
}

/**
 * After the clock was set back from `seen`, about as long ahead as before: what was planned may be years away, and an hour
 * that comes again may just have had its run.
 */
export function runAtAfterSetBack(
  schedule: ScheduleSpec,
  planned: string,
  seen: number,
  now: number,
): string | null {
  const left = Math.max(0, Date.parse(planned) - seen);
  if (countsFromRun(schedule)) return new Date(now + left).toISOString();
  return computeNextRunAt(schedule, now + left / 2);
}

/** Not so what is counted from the run before, and a single date. */
const keepsTimeOfDay = (schedule: ScheduleSpec): boolean =>
  schedule.type === "interval" ? isByDays(schedule) : schedule.type !== "hourly" && schedule.type !== "once";

const countsFromRun = (schedule: ScheduleSpec): boolean => schedule.type === "interval" && !schedule.start;

const isByDays = ({ unit, start }: Interval) => unit === "day" && start !== undefined;

/** Missed occurrences have become one run. The second keeps a claim at the very instant from yielding it again. */
export function nextRunAfterNow(schedule: ScheduleSpec, claimed: string, now: number): string | null {
  return computeNextRunAt(schedule, Math.max(now, Date.parse(claimed) || 0) + 1_000);
}

/** The occurrences after the claimed one for which its run stands too, since they had passed as well at its claim. */
export function missedSince(
  schedule: ScheduleSpec,
  claimed: string,
  claimedAt: number,
  limit: number,
): string[] {
  // What is counted from the run before has not come again without one.
  if (schedule.type === "once" || countsFromRun(schedule)) return [];
  const next = nextRunAfterNow(schedule, claimed, claimedAt);
  const missed: string[] = [];
  for (let at = claimed; missed.length < limit; missed.push(at)) {
    const later = nextRunAfterNow(schedule, at, 0);
    if (!later || (next && later >= next)) break;
    at = later;
  }
  return missed;
}

/** When the run of a missed occurrence comes that serves for the next one as well. Null when it comes at once. */
export function nearNextRun(schedule: ScheduleSpec, missed: string, now: number): string | null {
  if (Date.parse(missed) > now - NEAR_MS) return null;
  const next = nextRunAfterNow(schedule, missed, now);
  if (!next) return null;
  const left = Date.parse(next) - now;
  const period = Date.parse(nextRunAfterNow(schedule, next, now) ?? "9999") - Date.parse(next);
  return left > 0 && left < Math.min(NEAR_MS, period * NEAR_PART) ? next : null;
}

function nextOccurrence(schedule: ScheduleSpec, from: Date): Date | null {
  if (schedule.type === "once") return new Date(schedule.at);
  if (!isMoved(schedule)) return nextOnCalendar(schedule, from);
  // One on the days off up to now may come only after them.
  const firstDay = daysAfter(from, (nearestOtherDay(schedule, from, -1, -1) ?? -1) + 1, MIDNIGHT);
  let at = nextOnCalendar(schedule, countsFromRun(schedule) ? from : justBefore(firstDay));
  let next: Date | null = null;
  for (let count = 0; at && count < MOST_LEFT_OUT; count += 1) {
    const moved = whereMoved(schedule, at);
    // Those of several days may come on the same one, in another order.
    if (!moved || (next && localDay(moved) > localDay(next))) break;
    if (isPending(moved, from) && (!next || moved < next) && !isDayOff(schedule, moved)) next = moved;
    at = nextOnCalendar(schedule, at);
  }
  return next;
}

const isMoved = ({ instead, daysBefore }: ScheduleSpec): boolean =>
  Boolean(daysBefore) || instead === "before" || instead === "after";

/** Null where all days are days off. */
function whereMoved(schedule: ScheduleSpec, at: Date): Date | null {
  const { instead, daysBefore = 0 } = schedule;
  let days: number | null = instead === "uncounted" ? 0 : -daysBefore;
  if (instead === "uncounted")
    for (let left = daysBefore; left > 0 && days !== null; left -= 1)
      days = nearestOtherDay(schedule, at, days - 1, -1);
  else if (instead) days = nearestOtherDay(schedule, at, days, instead === "after" ? 1 : -1);
  return days === null ? null : daysAfter(at, days, { hour: at.getHours(), minute: at.getMinutes() });
}

/** From so many days after `at` on, the first that is no day off, as its distance from `at`. */
function nearestOtherDay(schedule: ScheduleSpec, at: Date, first: number, step: 1 | -1): number | null {
  for (let days = first; Math.abs(days - first) < MOST_LEFT_OUT; days += step)
    if (!isDayOff(schedule, daysAfter(at, days, MIDNIGHT))) return days;
  return null;
}

function nextOnCalendar(schedule: Exclude<ScheduleSpec, { type: "once" }>, from: Date): Date | null {
  const { firstDay = "", lastDay = "" } = schedule;
  // What is counted from the run before begins with the day itself.
  const opening = (day: Date) => (countsFromRun(schedule) ? day : justBefore(day));
  const begins = isOneDay(firstDay) ? opening(new Date(`${firstDay}T00:00`)) : from;
  let since = begins > from ? begins : from;
  for (let leftOut = 0; leftOut < MOST_LEFT_OUT; leftOut += 1) {
    const at = nextInRhythm(schedule, since);
    if (isOneDay(lastDay) && localDay(at) > lastDay) return null;
    if (countsOn(schedule, at)) return at;
    since = opening(daysAfter(at, 1, MIDNIGHT));
  }
  return null;
}

const isOneDay = (day: string) => day.length === "2027-03-13".length;

/** Midnight is an occurrence of its own day. */
const justBefore = (day: Date) => new Date(day.getTime() - MISSED_GRACE_MS - 1);

function countsOn(schedule: ScheduleSpec, at: Date): boolean {
  const { months, weeks, firstDay, lastDay } = schedule;
  const lastOfMonth = new Date(at.getFullYear(), at.getMonth() + 1, 0).getDate();
  const week = Math.ceil(at.getDate() / 7);
  const isLast = at.getDate() > lastOfMonth - 7;
  return (
    (!months || months.some((month) => month === monthOf(schedule, at))) &&
    (!weeks || weeks.includes(week) || (isLast && weeks.includes(5))) &&
    (!firstDay || !lastDay || isWithin({ firstDay, lastDay }, at)) &&
    (isMoved(schedule) || !isDayOff(schedule, at))
  );
}

const monthOf = (schedule: ScheduleSpec, at: Date): number | null =>
  schedule.type === "monthly" && schedule.calendar ? chineseMonthOf(at).month : at.getMonth() + 1;

const isDayOff = ({ except = [] }: ScheduleSpec, at: Date): boolean =>
  except.some((day) => (typeof day === "number" ? day === at.getDay() : isWithin(day, at)));

function isWithin({ firstDay, lastDay }: DaySpan, at: Date): boolean {
  const day = localDay(at).slice(-firstDay.length);
  // Winter begins in one year and ends in the next.
  return firstDay <= lastDay ? firstDay <= day && day <= lastDay : firstDay <= day || day <= lastDay;
}

function nextInRhythm(schedule: Exclude<ScheduleSpec, { type: "once" }>, from: Date): Date {
  switch (schedule.type) {
    case "daily":
      return nextOnDays(EVERY_DAY, [schedule], from);
    case "daily_times":
      return nextOnDays(EVERY_DAY, schedule.times, from);
    case "weekly":
      return nextOnDays([schedule.weekday], [schedule], from);
    case "weekdays_times":
      return nextOnDays(schedule.weekdays, schedule.times, from);
    case "monthly":
      return nextInMonths(schedule, from);
    case "interval":
      return nextInInterval(schedule, from);
    case "hourly":
      return nextInHours(schedule, from);
    case "daily_window_interval":
      return nextInWindow(schedule, from);
  }
}

const isPending = (candidate: Date, from: Date) => candidate.getTime() > from.getTime() + MISSED_GRACE_MS;

const daysAfter = (from: Date, days: number, { hour, minute }: TimeOfDay) =>
  new Date(from.getFullYear(), from.getMonth(), from.getDate() + days, hour, minute);

/** A normalized schedule has a day and a time, so a week on there is one. */
function nextOnDays(weekdays: readonly number[], times: readonly TimeOfDay[], from: Date): Date {
  for (let days = 0; ; days += 1) {
    if (!weekdays.includes((from.getDay() + days) % 7)) continue;
    // When the clocks go forward, a time in the hour that they skip comes after those that follow it.
    const moments = times.map((time) => daysAfter(from, days, time)).sort((one, next) => +one - +next);
    const pending = moments.find((at) => isPending(at, from));
    if (pending) return pending;
  }
}

/** Counted from the first run where there is one, so that neither a pause nor a late run moves the others. */
function nextInInterval({ every, unit, start }: Interval, from: Date): Date {
  const step = every * UNIT_MS[unit];
  if (!start) return new Date(from.getTime() + step);
  const first = new Date(start);
  const time = { hour: first.getHours(), minute: first.getMinutes() };
  for (let steps = Math.max(0, Math.floor((from.getTime() - first.getTime()) / step)); ; steps += 1) {
    const candidate =
      unit === "day" ? daysAfter(first, steps * every, time) : new Date(first.getTime() + steps * step);
    if (isPending(candidate, from)) return candidate;
  }
}

function nextInMonths(schedule: Monthly, from: Date): Date {
  const { dayOfMonth, instead, daysBefore } = schedule;
  for (let later = 0; ; later += 1) {
    const days = daysOfMonth(schedule, from, later);
    const others =
      instead === "uncounted" && !daysBefore ? days.filter((day) => !isDayOff(schedule, day)) : [];
    const counted = others.length > 0 ? others : days;
    const candidates = [dayOfMonth].flat().map((day) => counted[Math.min(day, counted.length) - 1]);
    const pending = candidates.find((day) => day && isPending(day, from));
    if (pending) return pending;
  }
}

/** Those of the month in which `from` lies, or of one so many after it. */
function daysOfMonth({ calendar, hour, minute }: Monthly, from: Date, later: number): Date[] {
  const [year, month] = [from.getFullYear(), from.getMonth() + later];
  const { firstDay, length } = calendar
    ? chineseMonthOf(from, later)
    : { firstDay: new Date(year, month, 1), length: new Date(year, month + 1, 0).getDate() };
  return Array.from({ length }, (_, index) => daysAfter(firstDay, index, { hour, minute }));
}

function nextInHours({ every, minute }: { every: number; minute: number }, from: Date): Date {
  for (let hour = from.getHours(); ; hour += every) {
    const candidate = daysAfter(from, 0, { hour, minute });
    if (isPending(candidate, from)) return candidate;
  }
}

function nextInWindow(window: Extract<ScheduleSpec, { type: "daily_window_interval" }>, from: Date): Date {
  const opening = { hour: window.startHour, minute: window.minute };
  if (from.getHours() < window.startHour) return daysAfter(from, 0, opening);
  const candidate = nextInHours(window, from);
  const isInside = candidate.getDate() === from.getDate() && candidate.getHours() <= window.endHour;
  return isInside ? candidate : daysAfter(from, 1, opening);
}
