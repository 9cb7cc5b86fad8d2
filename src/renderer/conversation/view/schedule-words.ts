import type { ScheduleSpec, TimeOfDay } from "../../../shared/records/index.ts";
import { getLocale, t } from "../../base/index.ts";
import { timeInWords } from "./times.ts";

/** 7 January 2024 was a Sunday. */
const A_SUNDAY = 7;

const listed = (items: readonly string[]) =>
  new Intl.ListFormat(getLocale(), { style: "narrow" }).format(items);

const clock = (...times: TimeOfDay[]) =>
  listed(
    times.map(({ hour, minute }) => [hour, minute].map((part) => String(part).padStart(2, "0")).join(":")),
  );

/** Two days off stand together, as people name a weekend: where Arabic is spoken, they are Friday and Saturday. */
const firstDay = () => (getLocale() === "ar" ? 0 : 1);

const dayName = (day: number) =>
  new Date(2024, 0, A_SUNDAY + day).toLocaleDateString(getLocale(), { weekday: "short" });

/** Three days or more in a row are named by the first and the last. */
function dayNames(weekdays: readonly number[]): string {
  const places = weekdays.map((day) => (day - firstDay() + 7) % 7).sort((one, other) => one - other);
  const [first = 0, last = 0] = [places[0], places.at(-1)];
  const nameAt = (place: number) => dayName((place + firstDay()) % 7);
  return places.length > 2 && last - first === places.length - 1
    ? t("scheduled.words.days", { first: nameAt(first), last: nameAt(last) })
    : // After "every" there is no article.
      listed(places.map((place) => nameAt(place).replace(/^ال/, "")));
}

const amount = (count: number, unit: "minute" | "hour" | "day" | "week") => {
  const words = count.toLocaleString(getLocale(), { style: "unit", unit, unitDisplay: "long" });
  // Nobody says "every 1 week".
  if (count === 1) return words.replace(/^1\s*/, "");
  // After "every" the Arabic dual has its other ending.
  return getLocale() === "ar" && count === 2 ? words.replace(/ان$/, "ين") : words;
};

interface Scheduled {
  readonly schedule?: ScheduleSpec;
  readonly scheduleText?: string;
}

/** In the page's language, with the condition in the user's own words. */
export function scheduleInWords(scheduled: Scheduled): string {
  const condition = scheduled.schedule?.onlyIf;
  const rhythm = rhythmInWords(scheduled);
  return condition ? t("scheduled.words.onlyIf", { rhythm, condition }) : rhythm;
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
      return t("scheduled.words.weekly", { days: dayNames([schedule.weekday]), times: clock(schedule) });
    case "weekdays_times":
      return t("scheduled.words.weekly", {
        days: dayNames(schedule.weekdays),
        times: clock(...schedule.times),
      });
    case "monthly":
      // A month without a 31st runs on its last day instead.
      return schedule.dayOfMonth === 31
        ? t("scheduled.words.monthEnd", { times: clock(schedule) })
        : t("scheduled.words.monthly", { day: schedule.dayOfMonth, times: clock(schedule) });
    case "interval": {
      const weeks = schedule.unit === "day" ? schedule.every / 7 : 0;
      const span =
        weeks >= 1 && weeks % 1 === 0 ? amount(weeks, "week") : amount(schedule.every, schedule.unit);
      const time = timeInWords(schedule.start);
      return time
        ? t("scheduled.words.intervalFrom", { span, time })
        : t("scheduled.words.interval", { span });
    }
    case "hourly":
      return t("scheduled.words.hourly", { span: amount(schedule.every, "hour"), minute: schedule.minute });
    case "daily_window_interval": {
      const [from, to] = [schedule.startHour, schedule.endHour].map((hour) =>
        clock({ hour, minute: schedule.minute }),
      );
      return t("scheduled.words.window", { span: amount(schedule.every, "hour"), from, to });
    }
    default:
      return scheduleText;
  }
}
