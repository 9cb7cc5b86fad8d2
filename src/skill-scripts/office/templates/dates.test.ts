/*
 * Checks how days are read from text by their value, which of them a rewording takes out, and
 * where those still stand in other writings. Each step builds on the one before:
 * `finderOfOldDates` takes its days from `datesTakenOut`, which compares what `datesIn` reads in
 * the old and new wordings. Days are strings without leading zeros, such as "2027-1-15".
 */
import { expect, test } from "vitest";
import { datesIn, datesTakenOut, finderOfOldDates } from "./dates.ts";

test.each([
  ...["15 de enero del 2027", "15.1.27", "2027-01-15", "15th day of January 2027", "15. Jänner 2027"],
  ...["JANUARY 15TH, 2027", "2027年1月15", "2027 년 1월 15", "15 tháng 1, 2027", "15 stycznia 2027"],
  ...["١٥ يناير ٢٠٢٧", "15 كانون الثاني 2027", "15 בינואר 2027"],
])("%s is a day of January 2027", (written) => {
  // The 8 is a number too, and must not be joined to the date behind it.
  const text = `Before 8 am, on ${written}.`;
  const [date, ...others] = datesIn(text);
  expect(others).toEqual([]);
  // Other readings may stand beside it: "15.1.27" gives 1927-1-15 as well.
  expect(date?.days).toContain("2027-1-15");
  expect(text.slice(date?.start, date?.end)).toBe(written);
});

test("no day is read from a law, an hour, a clause or a price", () => {
  // Three numbers alone make no date: in "4.2.1" the last is no year, 250 is neither day nor
  // month, and 40/13/2027 fails in both orders.
  expect(
    datesIn("Law 29/1994, 10:30, clause 4.2.1, 2017 or 1/15, 31 in 2027, € 1.250.10 and 40/13/2027"),
  ).toEqual([]);
});

test("a day that comes back elsewhere, or goes with its whole clause, has not changed", () => {
  const [old, fresh] = ["Pay by 5/1/2027.", "Pay by 15/1/2027."];
  expect(datesTakenOut([[old, fresh]])).toContain("2027-1-5");
  // "5/1/2027" can also mean the first of May. That reading comes back nowhere and remains in the
  // set, so only the January day is checked, not the size.
  expect(
    datesTakenOut([
      [old, "Pay."],
      ["", "By January 5, 2027."],
    ]),
  ).not.toContain("2027-1-5");
  expect(datesTakenOut([[old, ""]]).size).toBe(0);
  // Where the same day stands unchanged, it is an old one that was forgotten.
  expect(
    datesTakenOut([
      [old, fresh],
      ["Ann pays by 5/1/2027.", "Bo pays by 5/1/2027."],
    ]),
  ).toContain("2027-1-5");
});

// In the first case 2026-9-1 is gone. "1 de septiembre" has its figure, the 3 beside the next
// month rules that one out, and 2027 is another year. A month with no figure beside it is left to
// a reader.
test.each([
  {
    was: "Firmado el 1 de septiembre de 2026 (uno de septiembre de dos mil veintiséis).",
    now: "Firmado el 15 de octubre de 2026 (uno de septiembre de dos mil veintiséis).",
    other:
      "Llaves el 1 de septiembre, no el 3 de septiembre, ni 15 días antes. Todo septiembre, sin septiembre de 2027.",
    left: ["uno de septiembre de dos mil veintiséis?", "1 de septiembre", "Todo septiembre?"],
  },
  {
    was: "2026年9月1日（二〇二六年九月一日）",
    now: "2026年9月15日（二〇二六年九月一日）",
    other: "9月1日交房，9月3日不交，九月底结束。",
    left: ["九月一日?", "九月底结束?", "9月1"],
  },
  {
    was: "Am 01.05.2026 (erster Mai zweitausend).",
    now: "Am 02.06.2026 (zweiter Juni zweitausend).",
    other: "You may go on 1 May, in 5 rooms.",
    left: ["1 May"],
  },
  {
    was: "By May 5, 2027.",
    now: "By May 7, 2027.",
    other: "You may come on the fifth of May, THE FIFTH OF MAY.",
    left: ["on the fifth of May?", "THE FIFTH OF MAY?"],
  },
  // Which day of the same month words say, only a reader knows. The new ones are no old date.
  {
    was: "A 12 de mayo de 2027 (doce de mayo de dos mil).",
    now: "A 20 de mayo de 2027 (veinte de mayo de dos mil).",
    other:
      "A doce de mayo. Vence el 12-V-2027. Firmado a los doce días de mayo de 2027. Ni el 12-V-2026 ni en mayo de 2026.",
    left: ["A doce de mayo?", "los doce días de mayo de?", "12-V-2027?"],
  },
  {
    was: "2026年9月1日（九月一日）",
    now: "2026年9月15日（九月十五日）",
    other: "九月一日交房。",
    left: ["九月一日交房?"],
  },
])(
  "an old day is found without its year, and where it may stand in words: $was",
  ({ was, now, other, left }) => {
    const find = finderOfOldDates([[was, now]]);
    // The new wording is searched too, as an old date in words may remain there. A "?" marks a
    // place in words.
    const found = [now, other].flatMap((text) =>
      find(text).map(({ start, end, isInWords }) => text.slice(start, end) + (isInWords ? "?" : "")),
    );
    // Order counts: months by name come before those in figures, so "9月1" is last although it
    // opens its text.
    expect(found).toEqual(left);
  },
);
