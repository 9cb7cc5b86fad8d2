import type { DaySpan, ScheduleSpec, TimeOfDay } from "../../../shared/records/index.ts";
import { getDateLocale, getLocale, t } from "../../base/index.ts";
import { timeInWords } from "./times.ts";

/** 7 January 2024 was a Sunday. */
const A_SUNDAY = 7;

const listed = (items: readonly string[]) =>
  new Intl.ListFormat(getLocale(), { style: "narrow" }).format(items);

/** With "and" before the last. */
const enumerated = (items: readonly string[]) => new Intl.ListFormat(getLocale()).format(items);

const clock = (...times: TimeOfDay[]) =>
  listed(
    times.map(({ hour, minute }) => [hour, minute].map((part) => String(part).padStart(2, "0")).join(":")),
  );

/** Two days off stand together, as people name a weekend: where Arabic is spoken, they are Friday and Saturday. */
const firstDay = () => (getLocale() === "ar" ? 0 : 1);

const dayName = (day: number, weekday: "short" | "long") =>
  new Date(2024, 0, A_SUNDAY + day).toLocaleDateString(getLocale(), { weekday });

const placesInWeek = (weekdays: readonly number[]) =>
  weekdays.map((day) => (day - firstDay() + 7) % 7).sort((one, other) => one - other);

const nameAt = (place: number, length: "short" | "long" = "short") =>
  dayName((place + firstDay()) % 7, length);

/** Three days or more in a row are named by the first and the last. */
function dayNames(weekdays: readonly number[]): string {
  const places = placesInWeek(weekdays);
  const [first = 0, last = 0] = [places[0], places.at(-1)];
  return places.length > 2 && last - first === places.length - 1
    ? t("scheduled.words.days", { first: nameAt(first), last: nameAt(last) })
    : // After "every" there is no article.
      listed(places.map((place) => nameAt(place).replace(/^ال/, "")));
}

const amount = (count: number, unit: "minute" | "hour" | "day" | "week") => {
  const words = count.toLocaleString(getLocale(), { style: "unit", unit, unitDisplay: "long" });
  // After "every", and as a distance in time, the Arabic dual has its other ending.
  return getLocale() === "ar" && count === 2 ? words.replace(/ان$/, "ين") : words;
};

/** Nobody says "every 1 week". */
const period = (...given: Parameters<typeof amount>) => amount(...given).replace(/^1(?!\d)\s*/, "");

interface Scheduled {
  readonly schedule?: ScheduleSpec;
  readonly scheduleText?: string;
}

/** A leap year, so that each day of a year has a date. */
const ANY_YEAR = 2024;

const MONTH = { month: "long" } as const;
const DAY = { ...MONTH, day: "numeric" } as const;

const spanInWords = (first: Date, last: Date, parts: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat(getDateLocale(), parts).formatRange(first, last);

/** Three months or more in a row are named by the first and the last, also from one year to the next. */
function monthNames(months: readonly number[]): string {
  const begins = months.filter((month) => !months.includes(month === 1 ? 12 : month - 1));
  const [first = 1] = begins;
  const last = ((first + months.length - 2) % 12) + 1;
  const dateIn = (month: number) => new Date(ANY_YEAR, month - 1, 1);
  return begins.length === 1 && months.length > 2
    ? spanInWords(dateIn(first), dateIn(last), MONTH)
    : listed(months.map((month) => spanInWords(dateIn(month), dateIn(month), MONTH)));
}

/** "2027-03-13" with its year, and "03-13" without one. */
function daysInWords({ firstDay, lastDay }: DaySpan): string {
  const isYearly = firstDay.length === "03-13".length;
  const dateOf = (day: string) => new Date(`${isYearly ? `${ANY_YEAR}-` : ""}${day}T00:00`);
  return spanInWords(dateOf(firstDay), dateOf(lastDay), isYearly ? DAY : { ...DAY, year: "numeric" });
}

function daysOffInWords({ except = [], instead }: ScheduleSpec): string {
  const weekdays = placesInWeek(except.filter((day) => typeof day === "number")).map((place) =>
    nameAt(place),
  );
  const spans = except.filter((day) => typeof day !== "number").map(daysInWords);
  // A run falls on one of them.
  const type = instead === "before" || instead === "after" ? "disjunction" : "conjunction";
  return new Intl.ListFormat(getLocale(), { style: "narrow", type }).format([...weekdays, ...spans]);
}

const dayInWords = (day: string) => daysInWords({ firstDay: day, lastDay: day });

function calendarDaysInWords(schedule: ScheduleSpec): string[] {
  const { months, firstDay, lastDay, except, instead = "except", daysBefore } = schedule;
  const parts: string[] = [];
  const add = (key: string, params: Record<string, string>) => parts.push(t(key, params));
  if (months && !isDateOfYear(schedule)) add("scheduled.words.onlyIn", { days: monthNames(months) });
  if (firstDay && lastDay) add("scheduled.words.onlyIn", { days: daysInWords({ firstDay, lastDay }) });
  else if (firstDay) add("scheduled.words.fromDay", { day: dayInWords(firstDay) });
  else if (lastDay) add("scheduled.words.untilDay", { day: dayInWords(lastDay) });
  if (daysBefore) add("scheduled.words.ahead", { span: amount(daysBefore, "day") });
  if (except) add(`scheduled.words.${instead}`, { days: daysOffInWords(schedule) });
  return parts;
}

/** Its months stand with the day. */
const isDateOfYear = (schedule: ScheduleSpec) =>
  schedule.type === "monthly"
    ? schedule.calendar !== undefined || (schedule.months?.length === 1 && !isCounted(schedule))
    : schedule.weeks !== undefined && schedule.months?.length === 1;

/** The days of a month without its days off, which have no date of their own. */
const isCounted = ({ instead, daysBefore }: ScheduleSpec) => instead === "uncounted" && !daysBefore;

/** In the page's language, with the condition in the user's own words. */
export function scheduleInWords(scheduled: Scheduled): string {
  const { schedule } = scheduled;
  const condition = schedule?.onlyIf;
  const rhythm = [rhythmInWords(scheduled), ...(schedule ? calendarDaysInWords(schedule) : [])].join(
    t("scheduled.words.comma"),
  );
  return condition ? t("scheduled.words.onlyIf", { rhythm, condition }) : rhythm;
}

/** In 2026 the first month of the Chinese calendar begins on this day and has 30, and no month comes twice. */
const FIRST_OF_2026 = new Date(2026, 1, 17);

/** Chinese has a name for each, such as "初一" and "腊月". */
function chineseName(part: "month" | "day", number: number): string {
  const days = part === "day" ? number - 1 : Math.round((number - 0.5) * 29.5);
  const date = new Date(FIRST_OF_2026);
  date.setDate(date.getDate() + days);
  const named = new Intl.DateTimeFormat("zh-u-ca-chinese", { dateStyle: "medium" }).formatToParts(date);
  return named.find(({ type }) => type === part)?.value ?? "";
}

function chineseDaysInWords(schedule: Extract<ScheduleSpec, { type: "monthly" }>): string {
  const { dayOfMonth, months } = schedule;
  const hasNames = getLocale() === "zh-CN";
  const days = [dayOfMonth].flat().map((day) => {
    if (day >= 30) return t("scheduled.words.lastDay");
    return hasNames && !isCounted(schedule) ? chineseName("day", day) : dayOfMonthInWords(day, schedule);
  });
  const words = { days: enumerated(days), times: clock(schedule) };
  if (!months) return t("scheduled.words.chineseMonthly", words);
  const named = months.map((month) => (hasNames ? chineseName("month", month) : String(month)));
  return t("scheduled.words.chineseYearly", { ...words, months: enumerated(named) });
}

function dayOfMonthInWords(day: number, schedule: ScheduleSpec): string {
  // A month without a 31st runs on its last day instead.
  if (day === 31) return t("scheduled.words.lastDay");
  return t(isCounted(schedule) ? "scheduled.words.countedDay" : "scheduled.words.day", { day });
}

const WEEKS = ["first", "second", "third", "fourth", "last"];

function weekdaysInWords(weekdays: readonly number[], times: string, schedule: ScheduleSpec): string {
  const { weeks, months = [] } = schedule;
  if (!weeks) return t("scheduled.words.weekly", { days: dayNames(weekdays), times });
  const days = placesInWeek(weekdays).map((place) => nameAt(place, "long"));
  const counted = weeks.map((week) => t(`scheduled.words.${WEEKS[week - 1]}`));
  const words = { weeks: enumerated(counted), days: enumerated(days), times };
  return isDateOfYear(schedule)
    ? t("scheduled.words.weeksOfYear", { ...words, month: monthNames(months) })
    : t("scheduled.words.weeks", words);
}

/** The stored line is English, and stands in for a schedule of a kind that is not known. */
function rhythmInWords({ schedule, scheduleText = "" }: Scheduled): string {
  switch (schedule?.type) {
    case "once":
      return t("scheduled.words.once", { time: timeInWords(schedule.at) });
    case "daily":
      return t("scheduled.words.daily", { times: clock(schedule) });
    case "daily_times":
      return t("scheduled.words.daily", { times: clock(...schedule.times) });
    case "weekly":
      return weekdaysInWords([schedule.weekday], clock(schedule), schedule);
    case "weekdays_times":
      return weekdaysInWords(schedule.weekdays, clock(...schedule.times), schedule);
    case "monthly":
      if (schedule.calendar) return chineseDaysInWords(schedule);
      if (isDateOfYear(schedule)) {
        const [month = 1] = schedule.months ?? [];
        const days = [schedule.dayOfMonth].flat().map((dayOfMonth) => {
          const day = Math.min(dayOfMonth, new Date(ANY_YEAR, month, 0).getDate());
          const date = new Date(ANY_YEAR, month - 1, day);
          return spanInWords(date, date, DAY);
        });
        return t("scheduled.words.yearly", { day: enumerated(days), times: clock(schedule) });
      }
      return t("scheduled.words.monthly", {
        days: enumerated([schedule.dayOfMonth].flat().map((day) => dayOfMonthInWords(day, schedule))),
        times: clock(schedule),
      });
    case "interval": {
      const weeks = schedule.unit === "day" ? schedule.every / 7 : 0;
      const span =
        weeks >= 1 && weeks % 1 === 0 ? period(weeks, "week") : period(schedule.every, schedule.unit);
      const time = timeInWords(schedule.start);
      return time
        ? t("scheduled.words.intervalFrom", { span, time })
        : t("scheduled.words.interval", { span });
    }
    case "hourly":
      return t("scheduled.words.hourly", { span: period(schedule.every, "hour"), minute: schedule.minute });
    case "daily_window_interval": {
      const [from, to] = [schedule.startHour, schedule.endHour].map((hour) =>
        clock({ hour, minute: schedule.minute }),
      );
      return t("scheduled.words.window", { span: period(schedule.every, "hour"), from, to });
    }
    default:
      return scheduleText;
  }
}
