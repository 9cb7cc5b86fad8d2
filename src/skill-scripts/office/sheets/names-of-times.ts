/* Headings such as "Mar", "三月" or "Q1 2026". Their language is not known, so the names are those of every one. */
import { withPlainDigits } from "../../../shared/values/index.ts";

const YEAR = /(?<!\d)(?:19|20)\d\d(?!\d)/;
const LETTERS = [..."abcdefghijklmnopqrstuvwxyz"];
/** All that may be the code of a language or region. */
export const TWO_LETTERS = LETTERS.flatMap((first) => LETTERS.map((second) => first + second));
const LOOKS: readonly Intl.DateTimeFormatOptions[] = [
  { month: "short" },
  { month: "long" },
  // Many languages bend the name within a date.
  { month: "long", day: "numeric", year: "numeric" },
];
const NONE: ReadonlySet<number> = new Set();

let months: ReadonlyMap<string, ReadonlySet<number>> | undefined;
let halves: ReadonlyMap<string, number> | undefined;

export const namesTime = (heading: string): boolean =>
  YEAR.test(withPlainDigits(heading)) || monthsNamed(heading).size > 0;

/** "alone" where headings differ only in their times, "among words" where others may differ too, as "Leeds 2025" and "Hull 2025" do. */
export type Times = "none" | "among words" | "alone";

export function timesIn(headings: readonly string[]): Times {
  if (headings.length < 2 || !headings.every(namesTime)) return "none";
  if (new Set(headings.map(wordsBesideTime)).size === 1) return "alone";
  const years = headings.map((heading) => Number(YEAR.exec(withPlainDigits(heading))));
  const steps = years.slice(1).map((year, index) => year - (years[index] ?? 0));
  // Time does not go to and fro, as in "Leeds 2025", "Leeds 2026", "Hull 2025".
  return steps.some((step) => step > 0) && steps.some((step) => step < 0) ? "none" : "among words";
}

/** Nothing in "12 May 2026", and "Leeds" in "Leeds 2026". */
function wordsBesideTime(heading: string): string {
  const words = heading.match(/[\p{L}\p{M}]+/gu) ?? [];
  if (monthsNamed(words.join("")).size > 0) return "";
  return words.filter((word) => monthsNamed(word).size === 0).join(" ");
}

/** From 1. Several where languages differ: "listopad" is October to some and November to others. */
export function monthsNamed(name: string): ReadonlySet<number> {
  months ??= monthsOfAllLanguages();
  return months.get(plainName(name)) ?? NONE;
}

/** The hour with which the half of a day begins that is called so, as "PM", "下午" and "م" are: 0 or 12. */
export function halfOfDay(name: string): number | undefined {
  halves ??= halvesOfAllLanguages();
  return halves.get(plainName(name));
}

function halvesOfAllLanguages(): ReadonlyMap<string, number> {
  const names = new Map<string, number>();
  for (const language of Intl.DateTimeFormat.supportedLocalesOf(TWO_LETTERS)) {
    const format = new Intl.DateTimeFormat(language, { hour: "numeric", hourCycle: "h12", timeZone: "UTC" });
    for (const [hour, start] of [
      [9, 0],
      [14, 12],
    ] as const) {
      const parts = format.formatToParts(Date.UTC(2026, 0, 1, hour));
      const name = plainName(parts.find(({ type }) => type === "dayPeriod")?.value ?? "");
      // A single letter may stand for minutes, metres or noon.
      if (!/^[a-z]?$/.test(name)) names.set(name, start);
    }
  }
  return names;
}

const plainName = (name: string) => withPlainDigits(name).toLowerCase().replace(/[\s.]/g, "");

function monthsOfAllLanguages(): ReadonlyMap<string, ReadonlySet<number>> {
  const regions = new Intl.DisplayNames("en", { type: "region", fallback: "none" });
  // Syria and Morocco have other names than Egypt, and Austria one of its own.
  const ofRegions = TWO_LETTERS.map((code) => code.toUpperCase())
    .filter((region) => regions.of(region))
    .map((region) => `${new Intl.Locale(`und-${region}`).maximize().language}-${region}`);
  const names = new Map<string, Set<number>>();
  for (const language of Intl.DateTimeFormat.supportedLocalesOf([...TWO_LETTERS, ...ofRegions]))
    for (const look of language.includes("-") ? LOOKS.slice(-1) : LOOKS) {
      const format = new Intl.DateTimeFormat(language, { ...look, calendar: "gregory", timeZone: "UTC" });
      for (let month = 1; month <= 12; month += 1) {
        const name = plainName(monthIn(format.formatToParts(Date.UTC(2026, month - 1))));
        // Some languages only number them, as one does with anything.
        if (/\p{L}/u.test(name)) names.set(name, (names.get(name) ?? new Set()).add(month));
      }
    }
  return names;
}

/** With the letters that are joined to it, as in Hebrew. */
function monthIn(parts: readonly Intl.DateTimeFormatPart[]): string {
  const at = parts.findIndex(({ type }) => type === "month");
  const [before, name, behind] = [at - 1, at, at + 1].map((index) => parts[index]?.value ?? "");
  return `${/\p{L}*$/u.exec(before ?? "")}${name}${/^\p{L}*/u.exec(behind ?? "")}`;
}
