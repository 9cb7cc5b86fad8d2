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

export const namesTime = (heading: string): boolean =>
  YEAR.test(withPlainDigits(heading)) || monthsNamed(heading).size > 0;

/** From 1. Several where languages differ: "listopad" is October to some and November to others. */
export function monthsNamed(name: string): ReadonlySet<number> {
  months ??= monthsOfAllLanguages();
  return months.get(plainName(name)) ?? NONE;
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
