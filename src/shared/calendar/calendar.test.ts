import { afterAll, expect, it, onTestFinished, vi } from "vitest";
import { computeNextRunAt, normalizeScheduleSpec, replannedRunAt } from "./index.ts";

// Its clocks go forward on 28 March 2027 and back on 31 October.
vi.stubEnv("TZ", "Europe/Berlin");
afterAll(() => vi.unstubAllEnvs());

const WINDOW = { type: "daily_window_interval", startHour: 9, endHour: 18 };
const EVENING = { type: "daily", hour: 18 };
const FORTNIGHT = { type: "interval", every: 14, unit: "day", start: "2027-03-19T15:00+01:00" };
const ON_THE_3RD = { type: "monthly", dayOfMonth: 3, hour: 9, except: [0, 6] };
/** 八月十六. */
const BIRTHDAY = { type: "monthly", calendar: "chinese", dayOfMonth: 16, months: [8], hour: 9 };
const WORKDAYS = { type: "weekdays_times", weekdays: [5, 1, 2], times: [{ hour: 11 }, { hour: "10" }] };

it.each([
  [{ type: "daily", hour: 9 }, "2026-12-21T08:59:54+01:00", "2026-12-21T09:00+01:00"],
  [{ type: "daily", hour: 9 }, "2026-12-21T08:59:55+01:00", "2026-12-22T09:00+01:00"],
  [{ type: "daily", hour: 9 }, "2027-03-27T09:00:01+01:00", "2027-03-28T09:00+02:00"],
  [{ type: "daily", hour: 2, minute: 30 }, "2027-03-27T12:00+01:00", "2027-03-28T03:30+02:00"],
  [{ type: "daily", hour: 2, minute: 30 }, "2027-10-31T02:30:01+02:00", "2027-11-01T02:30+01:00"],
  [
    {
      type: "daily_times",
      times: [
        { hour: 2, minute: 45 },
        { hour: 3, minute: 15 },
      ],
    },
    "2027-03-28T01:00+01:00",
    "2027-03-28T03:15+02:00",
  ],
  [{ type: "weekly", weekday: 1, hour: 9 }, "2026-12-21T10:20+01:00", "2026-12-28T09:00+01:00"],
  [WORKDAYS, "2026-12-25T11:30+01:00", "2026-12-28T10:00+01:00"],
  [{ type: "monthly", dayOfMonth: 31, hour: 9 }, "2027-01-31T10:00+01:00", "2027-02-28T09:00+01:00"],
  [{ type: "hourly", every: 2 }, "2026-12-21T10:20+01:00", "2026-12-21T12:00+01:00"],
  [{ type: "hourly" }, "2027-10-31T02:20+01:00", "2027-10-31T03:00+01:00"],
  [WINDOW, "2026-12-21T08:59:58+01:00", "2026-12-21T09:00+01:00"],
  [WINDOW, "2026-12-21T17:50+01:00", "2026-12-21T18:00+01:00"],
  [{ ...WINDOW, every: 12 }, "2026-12-21T23:10+01:00", "2026-12-22T09:00+01:00"],
  [
    { type: "interval", every: 90, unit: "Seconds" },
    "2026-12-21T10:20:37+01:00",
    "2026-12-21T10:22:37+01:00",
  ],
  [FORTNIGHT, "2027-03-01T10:00+01:00", "2027-03-19T15:00+01:00"],
  [FORTNIGHT, "2027-03-19T15:00:01+01:00", "2027-04-02T15:00+02:00"],
  [FORTNIGHT, "2027-11-20T10:00+01:00", "2027-11-26T15:00+01:00"],
  [{ type: "once", at: "2026-12-01T09:00" }, "2026-12-21T10:20+01:00", "2026-12-01T09:00+01:00"],
  // The garden's summer, a birthday, a leap day's, the last Friday, the first and the third, and four quarters.
  [{ ...EVENING, months: [5, 6, 7, 8, 9] }, "2026-12-21T10:20+01:00", "2027-05-01T18:00+02:00"],
  [{ ...EVENING, firstDay: "11-15", lastDay: "02-10" }, "2027-02-10T18:00+01:00", "2027-11-15T18:00+01:00"],
  [
    { type: "monthly", dayOfMonth: 12, months: [3], hour: 9 },
    "2027-03-12T09:00+01:00",
    "2028-03-12T09:00+01:00",
  ],
  [
    { type: "monthly", dayOfMonth: 29, months: [2], hour: 9 },
    "2027-01-01T09:00+01:00",
    "2027-02-28T09:00+01:00",
  ],
  [{ type: "weekly", weekday: 5, weeks: [5], hour: 15 }, "2027-04-01T10:00+02:00", "2027-04-30T15:00+02:00"],
  [
    { type: "weekly", weekday: 5, weeks: [1, 3], hour: 15 },
    "2027-04-02T15:00+02:00",
    "2027-04-16T15:00+02:00",
  ],
  [
    { type: "monthly", dayOfMonth: 1, months: [1, 4, 7, 10], hour: 9 },
    "2027-01-02T09:00+01:00",
    "2027-04-01T09:00+02:00",
  ],
  [
    { ...EVENING, except: [{ firstDay: "2027-03-13", lastDay: "2027-03-20" }, { firstDay: "2027-03-21" }] },
    "2027-03-12T18:00+01:00",
    "2027-03-22T18:00+01:00",
  ],
  // A report that is due on the 3rd: a Sunday, and a day whose week has a holiday. Its reminder is over on Friday at nine.
  [{ ...ON_THE_3RD, instead: "before" }, "2026-12-31T10:00+01:00", "2027-01-01T09:00+01:00"],
  [{ ...ON_THE_3RD, instead: "before" }, "2027-01-01T10:00+01:00", "2027-02-03T09:00+01:00"],
  [{ ...ON_THE_3RD, instead: "after" }, "2027-01-03T10:00+01:00", "2027-01-04T09:00+01:00"],
  [{ ...ON_THE_3RD, instead: "after" }, "2027-01-04T08:00+01:00", "2027-01-04T09:00+01:00"],
  [
    { ...ON_THE_3RD, except: [6, 0, { firstDay: "01-04", lastDay: "01-06" }], instead: "after" },
    "2027-01-04T08:00+01:00",
    "2027-01-07T09:00+01:00",
  ],
  [ON_THE_3RD, "2026-12-31T10:00+01:00", "2027-02-03T09:00+01:00"],
  // The last working day, the first of a year's, the third, and wages on the 15th and at the end.
  [{ ...ON_THE_3RD, dayOfMonth: 31, instead: "before" }, "2027-01-01T10:00+01:00", "2027-01-29T09:00+01:00"],
  [
    { ...ON_THE_3RD, dayOfMonth: 1, months: [1], instead: "before" },
    "2027-01-02T10:00+01:00",
    "2027-12-31T09:00+01:00",
  ],
  [{ ...ON_THE_3RD, instead: "uncounted" }, "2027-01-01T10:00+01:00", "2027-01-05T09:00+01:00"],
  [
    { ...ON_THE_3RD, dayOfMonth: [31, 15], instead: "before" },
    "2027-05-14T10:00+02:00",
    "2027-05-31T09:00+02:00",
  ],
  // Two working days before Sunday the 10th, two days before the month ends, and the eve of its second Tuesday.
  [
    { ...ON_THE_3RD, dayOfMonth: 10, instead: "uncounted", daysBefore: 2 },
    "2027-01-01T10:00+01:00",
    "2027-01-07T09:00+01:00",
  ],
  [
    { type: "monthly", dayOfMonth: 31, daysBefore: 2, hour: 9 },
    "2027-02-01T10:00+01:00",
    "2027-02-26T09:00+01:00",
  ],
  [
    { type: "weekly", weekday: 2, weeks: [2], daysBefore: 1, hour: 9 },
    "2027-06-01T10:00+02:00",
    "2027-06-07T09:00+02:00",
  ],
  // Wednesday's evening run comes before Thursday's of the morning, though that one has moved there.
  [
    {
      ...{ type: "weekdays_times", weekdays: [3, 4], times: [{ hour: 9 }, { hour: 18 }] },
      ...{ except: [{ firstDay: "2027-05-06" }], instead: "before" },
    },
    "2027-05-05T08:00+02:00",
    "2027-05-05T09:00+02:00",
  ],
  [{ ...FORTNIGHT, except: [5], instead: "after" }, "2027-03-19T16:00+01:00", "2027-03-20T15:00+01:00"],
  // All days are days off.
  [{ ...ON_THE_3RD, except: [0, 1, 2, 3, 4, 5, 6], instead: "before" }, "2027-01-01T10:00+01:00", null],
  [{ ...ON_THE_3RD, except: [0, 1, 2, 3, 4, 5, 6], instead: "uncounted" }, "2027-01-01T10:00+01:00", null],
  // By the Chinese calendar: two days before a birthday, New Year, which the runtime has a day late, its eve, and 初一十五.
  [{ ...BIRTHDAY, daysBefore: 2 }, "2027-09-14T10:00+02:00", "2028-10-02T09:00+02:00"],
  [{ ...BIRTHDAY, dayOfMonth: 1, months: [1] }, "2027-01-01T10:00+01:00", "2027-02-06T09:00+01:00"],
  [{ ...BIRTHDAY, dayOfMonth: 30, months: [12] }, "2027-01-01T10:00+01:00", "2027-02-05T09:00+01:00"],
  [{ ...BIRTHDAY, dayOfMonth: [1, 15], months: [] }, "2025-07-10T10:00+02:00", "2025-07-25T09:00+02:00"],
  // The month after has the number 6 as well.
  [{ ...BIRTHDAY, dayOfMonth: 8, months: [6] }, "2025-07-02T10:00+02:00", "2026-07-21T09:00+02:00"],
  [{ ...EVENING, hour: 0, firstDay: "2029-03-01" }, "2026-12-21T10:20+01:00", "2029-03-01T00:00+01:00"],
  [{ ...EVENING, lastDay: "2027-03-01" }, "2027-03-01T17:00+01:00", "2027-03-01T18:00+01:00"],
  [{ ...EVENING, lastDay: "2027-03-01" }, "2027-03-01T18:00+01:00", null],
  [
    { type: "interval", every: 2, unit: "hour", firstDay: "2027-03-01" },
    "2026-12-21T10:20+01:00",
    "2027-03-01T02:00+01:00",
  ],
])("%j after %s", (given, from, next) => {
  const schedule = normalizeScheduleSpec(given);
  expect(schedule && computeNextRunAt(schedule, Date.parse(from))).toBe(next && new Date(next).toISOString());
});

it.each([
  [{ type: "weekly", weekday: 5, hour: 15 }, "2027-03-18T10:00Z", "2027-03-19T15:00+09:00"],
  [FORTNIGHT, "2027-03-18T10:00Z", "2027-03-19T15:00+09:00"],
  // It is past three in Tokyo, and the next run would come two weeks later.
  [FORTNIGHT, "2027-03-19T10:00Z", "2027-03-19T15:00+01:00"],
  [{ type: "once", at: "2027-03-19T15:00+01:00" }, "2027-03-18T10:00Z", "2027-03-19T15:00+01:00"],
  [{ ...FORTNIGHT, unit: "hour" }, "2027-03-18T10:00Z", "2027-03-19T15:00+01:00"],
  // It ran at nine in Berlin, and it is eight in New York.
  [
    { type: "weekly", weekday: 3, hour: 9 },
    "2027-03-17T12:00Z",
    "2027-03-24T09:00-04:00",
    "America/New_York",
  ],
  [{ type: "daily", hour: 9 }, "2027-03-17T12:00Z", "2027-03-18T09:00-04:00", "America/New_York"],
  // It was missed in Berlin, and nine o'clock is still to come in London, or has passed there as well.
  [{ type: "daily", hour: 9 }, "2027-03-18T08:20Z", "2027-03-18T09:00Z", "Europe/London"],
  [{ type: "weekly", weekday: 4, hour: 9 }, "2027-03-18T20:00Z", "2027-03-18T09:00Z", "Europe/London"],
  [WORKDAYS, "2027-03-19T20:00Z", "2027-03-19T10:00+01:00", "Europe/Helsinki"],
  // It is eleven in Tokyo, and this day has had no run.
  [{ type: "daily", hour: 9 }, "2027-03-18T02:00Z", "2027-03-18T09:00+01:00"],
])("%j, planned in Berlin, is due elsewhere after %s at %s", (given, from, next, zone = "Asia/Tokyo") => {
  const schedule = normalizeScheduleSpec(given);
  if (!schedule) throw new Error("refused");
  const plannedAt = computeNextRunAt(schedule, Date.parse("2027-03-17T10:00Z")) ?? "";
  vi.stubEnv("TZ", zone);
  onTestFinished(() => void vi.stubEnv("TZ", "Europe/Berlin"));
  expect(replannedRunAt(schedule, { plannedAt, timeZone: "Europe/Berlin" }, Date.parse(from))).toBe(
    new Date(next).toISOString(),
  );
});

it.each([
  { type: "daily", hour: 9 },
  { type: "weekly", weekday: 5, hour: 17 },
  { type: "weekdays_times", weekdays: [1, 2, 3, 4, 5], times: [{ hour: 9 }] },
  { type: "monthly", dayOfMonth: 1, hour: 7 },
])("%j keeps its day and hour on a flight around half the earth, and on the way back", (given) => {
  const schedule = normalizeScheduleSpec(given);
  if (!schedule) throw new Error("refused");
  onTestFinished(() => void vi.stubEnv("TZ", "Europe/Berlin"));
  const shown = (instant: string) => new Date(instant).toLocaleString("en");
  vi.stubEnv("TZ", "Asia/Shanghai");
  // A Saturday evening there.
  const now = Date.parse("2027-01-30T12:00Z");
  const atHome = computeNextRunAt(schedule, now) ?? "";
  const [day, back] = [shown(atHome), now + 60_000];
  vi.stubEnv("TZ", "America/New_York");
  const abroad = replannedRunAt(schedule, { plannedAt: atHome, timeZone: "Asia/Shanghai" }, now);
  expect(shown(abroad)).toBe(day);
  vi.stubEnv("TZ", "Asia/Shanghai");
  expect(replannedRunAt(schedule, { plannedAt: abroad, timeZone: "America/New_York" }, back)).toBe(atHome);
});

it.each([
  { type: "daily", hour: 9.5 },
  { type: "daily", hour: "" },
  { type: "weekly", hour: 9 },
  { type: "daily_times", times: [{ hour: 25 }] },
  { type: "interval", every: 3, unit: "weeks" },
  { ...FORTNIGHT, start: "Friday" },
  { type: "once", at: "9" },
  { ...WINDOW, endHour: 8 },
  // They would run on days that were to be left out.
  { ...EVENING, months: ["May"] },
  { ...EVENING, weeks: [1] },
  { ...EVENING, firstDay: "04-15" },
  { ...EVENING, except: ["Easter"] },
  { ...ON_THE_3RD, instead: "Friday" },
  { ...ON_THE_3RD, dayOfMonth: [15, 32] },
  { ...BIRTHDAY, calendar: "lunar" },
  { ...BIRTHDAY, type: "daily" },
])("refuses %j", (given) => expect(normalizeScheduleSpec(given)).toBeNull());
