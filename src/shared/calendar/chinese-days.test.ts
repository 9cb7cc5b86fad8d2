/*
 * Checks the text that `tellChineseDays` gives a model: the dates of Spring Festival, today's date
 * by the Chinese calendar, the warning of a month that the runtime has wrong, and silence for a
 * request without Chinese characters.
 */
import { expect, it } from "vitest";
import { tellChineseDays } from "./index.ts";

/**
 * Without an offset this is noon by the machine's clock, and the code reads the local date, so the
 * day is right in any time zone.
 */
const tell = (date: string) => tellChineseDays("过年", new Date(`${date}T12:00`));

it("knows the days of Spring Festival from 2000 to 2045", () => {
  const days =
    "02-05 01-24 02-12 02-01 01-22 02-09 01-29 02-18 02-07 01-26 02-14 02-03 01-23 02-10 01-31 02-19 02-08 01-28 02-16 02-05 01-25 02-12 02-01 01-22 02-10 01-29 02-17 02-06 01-26 02-13 02-03 01-23 02-11 01-31 02-19 02-08 01-28 02-15 02-04 01-24 02-12 02-01 01-22 02-10 01-30 02-17";
  const festivals = days.split(" ").map((day, index) => `${2000 + index}-${day}`);
  // `slice(1)` shifts the entries by one, so `index` is the festival of the year asked about and
  // `next` the one after: 0 gives 2000-02-05 and 2001-01-24.
  for (const [index, next] of festivals.slice(1).entries())
    expect(tell(`${2000 + index}-07-01`)).toContain(`春节 is on ${festivals[index]} and ${next}.`);
});

it.each([
  ["2025-10-06", "八月15日"],
  ["2025-07-25", "闰六月1日"],
  ["2026-12-31", "十一月23日"],
  ["2027-02-05", "腊月29日"],
  ["2027-02-06", "正月1日"],
  ["2030-02-02", "腊月30日"],
  ["2034-01-05", "闰十一月15日"],
])("knows which day %s is", (date, day) => {
  expect(tell(date)).toContain(`Today is 农历${day},`);
});

it("warns of a month that the runtime has a day off, until it is over", () => {
  // The runtime is asked first, as one that has this month right must give no warning at all.
  const format = new Intl.DateTimeFormat("zh-u-ca-chinese", { day: "numeric", timeZone: "UTC" });
  const isRight = format.format(new Date("2027-02-06")).startsWith("1");
  const warning = "`Intl`'s Chinese calendar has the month that begins on 2027-02-06 a day late.";
  // The month has 30 days from 6 February: on 7 March it is still the current one, on 8 March it
  // is over.
  expect(["2026-01-01", "2027-03-07", "2027-03-08"].map((date) => tell(date).includes(warning))).toEqual([
    ...[!isRight, !isRight, false],
  ]);
});

it("says nothing of it to others", () => {
  expect(tellChineseDays("Plan my week")).toBe("");
});
