/*
 * Runs `findWrongWeekdays` over sample letters at one fixed time. The first table holds texts in
 * which one weekday is wrong, the second texts that must be left alone although weekdays and dates
 * stand close together.
 */
import { expect, it } from "vitest";
import { findWrongWeekdays } from "./index.ts";

/**
 * Fixed, because a date without a year depends on it: "9 January" is 6.5 days ahead in 2027, but
 * over 350 days away in 2026 and 2028, so only 2027 is meant.
 */
const NOW = Date.parse("2027-01-02T12:00:00Z");
const found = (text: string) => findWrongWeekdays(text, NOW).map(({ written, day }) => `${written}: ${day}`);

it.each([
  ["Please write back by Friday, 9 January 2027.", "Friday, 9 January 2027: 2027-01-09"],
  ["by Friday, 9 January", "Friday, 9 January: 2027-01-09"],
  ["FRIDAY EVENING, JANUARY 9TH", "FRIDAY EVENING, JANUARY 9TH: 2027-01-09"],
  ["Fri. the 9th of Jan, 6 pm", "Fri. the 9th of Jan: 2027-01-09"],
  ["We open on 9 January 2027 (Friday).", "9 January 2027 Friday: 2027-01-09"],
  ["From Friday, 8 January to Friday,\n9 January", "Friday, 9 January: 2027-01-09"],
  ["请在1月9日（周五）前回复", "1月9日 周五: 2027-01-09"],
  ["下周五（2027年1月9日）", "周五 2027年1月9日: 2027-01-09"],
  ["2027-01-09 星期五", "2027-01-09 星期五: 2027-01-09"],
  ["يوم الجمعة الموافق ٩ يناير ٢٠٢٧", "الجمعة الموافق ٩ يناير ٢٠٢٧: 2027-01-09"],
  ["الأحد، 9 كانون الثاني", "الأحد، 9 كانون الثاني: 2027-01-09"],
  ["الجمعة 9/1/2027", "الجمعة 9/1/2027: 2027-01-09"],
])("%s has another weekday", (text, told) => expect(found(text)).toEqual([told]));

// The first string only names the case. "Thursday, 3 September" passes because both 2026 and 2027
// are near enough, and in 2026 it was a Thursday.
it.each([
  ["right ones", "Saturday, 9 January 2027; Sat 9 Jan; 2027年1月9日星期六; السبت 9 يناير"],
  ["each day with its own", "1月8日 周五 1月9日 周六\n周五 1月8日 周六 1月9日\nFri 8 Jan Sat 9 Jan"],
  [
    "ranges",
    "Monday to Friday, 4 January to 5 March; 周一至周五（1月4日至8日）; 1月4日至1月8日（周一至周五）",
  ],
  ["lists", "Friday and Saturday, 8 and 9 January; 1月8日、1月9日（周五、周六）; Sunday, 8–10 January"],
  ["another date behind", "Come on Friday. 9 January is too late.\n会议改到周五，1月9日前请回复"],
  ["a day that was lately, or is no day", "On Thursday, 3 September we met. Friday, 31 February"],
  ["other words", "On Friday 9 may come, and they sat 9 March long. Friday, 9 October 1517"],
])("finds nothing wrong in %s", (_, text) => expect(found(text)).toEqual([]));
