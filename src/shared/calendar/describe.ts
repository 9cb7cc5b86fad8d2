/*
 * Puts a schedule into one line of English: first its rhythm, then the limits on its days, then
 * its condition. The two exported describers share all of this and differ only in how they write
 * an instant, which they hand to `describe` as a function. Each part after the rhythm brings its
 * own leading comma or is empty, so the parts can simply be joined.
 */
import type { DaySpan, Rhythm, ScheduleSpec, TimeOfDay } from "../records/index.ts";
import { localTimeOf } from "./local-time.ts";

const WEEKDAYS = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"];
const MONTHS = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];
const WEEKS = ["first", "second", "third", "fourth", "last"];
const UNITS = { minute: "min", hour: "hour(s)", day: "day(s)" };

const twoDigits = (number: number) => String(number).padStart(2, "0");
const clock = (...times: TimeOfDay[]) =>
  times.map(({ hour, minute }) => `${twoDigits(hour)}:${twoDigits(minute)}`).join(" / ");
/**
 * By this machine's time zone, with the month first. "h23" counts the hours from 0 to 23, so
 * midnight is 0 and there is no AM or PM.
 */
const storedTime = (iso: string) => new Date(iso).toLocaleString("en-US", { hourCycle: "h23" });
const pastTheHour = (minute: number) => (minute === 0 ? "on the hour" : `at ${twoDigits(minute)} min past`);

/** The line that is stored with a task. Always English: the page says the schedule in its own language. */
export const describeSchedule = (schedule: ScheduleSpec): string =>
  describe(schedule, storedTime) + daysOf(schedule) + conditionOf(schedule);

/** For the model, which could take 4/10/2027 for the fourth of October. */
export const describeScheduleToModel = (schedule: ScheduleSpec): string =>
  describe(schedule, (iso) => localTimeOf(Date.parse(iso))) + daysOf(schedule) + conditionOf(schedule);

/**
 * Empty for a rhythm without weekdays.
 */
function weekdaysOf(schedule: Rhythm): string {
  const named = schedule.type === "weekly" ? [schedule.weekday] : [];
  const weekdays = schedule.type === "weekdays_times" ? schedule.weekdays : named;
  return weekdays.map((day) => WEEKDAYS[day]).join(" / ");
}

/**
 * Each is followed by the days off, as in "earlier if on Sun / Sat". Without `instead` the run is
 * dropped, and the line says "not on".
 */
const DAYS_OFF = { before: "earlier if on", after: "later if on", uncounted: "not counting" };

function daysOf(schedule: ScheduleSpec): string {
  const { months, weeks, firstDay, lastDay, except, instead, daysBefore } = schedule;
  // Months of the Chinese calendar stay numbers, since its month 8 is not "Aug".
  const isChinese = schedule.type === "monthly" && schedule.calendar;
  // A weekday is told by its type, not by being truthy, because Sunday is 0. A span of a single
  // day is written once.
  const dayOff = (day: number | DaySpan) =>
    typeof day === "number"
      ? WEEKDAYS[day]
      : day.firstDay === day.lastDay
        ? day.firstDay
        : `${day.firstDay} to ${day.lastDay}`;
  // What is absent is filtered out before the commas are added. A weekly run on day 5 at 15:00
  // with weeks 1 and 3 gets ", only the first / third Fri of a month"; week 5 reads as "last".
  return [
    weeks &&
      `only the ${weeks.map((week) => WEEKS[week - 1]).join(" / ")} ${weekdaysOf(schedule)} of a month`,
    months &&
      `only in ${months.map((month) => (isChinese ? `month ${month}` : MONTHS[month - 1])).join(" / ")}`,
    firstDay && `from ${firstDay}`,
    lastDay && `until ${lastDay}`,
    daysBefore && `${daysBefore} day(s) earlier`,
    except && `${instead ? DAYS_OFF[instead] : "not on"} ${except.map(dayOff).join(" / ")}`,
  ]
    .filter(Boolean)
    .map((part) => `, ${part}`)
    .join("");
}

const conditionOf = ({ onlyIf }: ScheduleSpec) => (onlyIf ? `, only if: ${onlyIf}` : "");

/** A condition is in the user's words, which may tell what the time alone doesn't. */
export const withoutCondition = ({ onlyIf: _, ...rhythm }: ScheduleSpec): ScheduleSpec => rhythm;

/**
 * There is no default: under strict checks, a new type of rhythm without a case here is a type
 * error, as a string must be returned.
 */
function describe(schedule: Rhythm, localTime: (iso: string) => string): string {
  switch (schedule.type) {
    case "once":
      return `Once at ${localTime(schedule.at)}`;
    case "daily":
      return `Daily at ${clock(schedule)}`;
    case "daily_times":
      return `Daily at ${clock(...schedule.times)}`;
    case "weekly":
      return `${weekdaysOf(schedule)} at ${clock(schedule)}`;
    case "weekdays_times":
      return `${weekdaysOf(schedule)} at ${clock(...schedule.times)}`;
    case "monthly":
      // `dayOfMonth` is one number or a list, and `flat` makes a list of both: 31 gives "31", and
      // [31, 15] gives "31 / 15".
      return `Monthly on day ${[schedule.dayOfMonth].flat().join(" / ")}${schedule.calendar ? " of the Chinese calendar" : ""} at ${clock(schedule)}`;
    case "interval":
      return `Every ${schedule.every} ${UNITS[schedule.unit]}${schedule.start ? ` from ${localTime(schedule.start)}` : ""}`;
    case "hourly":
      return `Every ${schedule.every > 1 ? `${schedule.every} hours` : "hour"} ${pastTheHour(schedule.minute)}`;
    case "daily_window_interval": {
      const start = clock({ hour: schedule.startHour, minute: schedule.startMinute });
      const end = clock({ hour: schedule.endHour, minute: schedule.endMinute });
      return `Daily ${start}-${end} ${pastTheHour(schedule.minute)}`;
    }
  }
}
