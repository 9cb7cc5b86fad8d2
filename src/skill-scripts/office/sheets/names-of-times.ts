/* Headings such as "Mar", "三月" or "Q1 2026". Their language is not known, so the names are those of every one. */
import { withPlainDigits } from "../../../shared/values/index.ts";

const YEAR = /(?<!\d)(?:19|20)\d\d(?!\d)/;
const LETTERS = [..."abcdefghijklmnopqrstuvwxyz"];

let months: ReadonlySet<string> | undefined;

export const namesTime = (heading: string): boolean => {
  const text = withPlainDigits(heading);
  if (YEAR.test(text)) return true;
  months ??= monthsOfAllLanguages();
  return months.has(plainName(text));
};

const plainName = (name: string) => name.toLowerCase().replace(/[\s.]/g, "");

function monthsOfAllLanguages(): ReadonlySet<string> {
  const codes = LETTERS.flatMap((first) => LETTERS.map((second) => first + second));
  const names = new Set<string>();
  for (const language of Intl.DateTimeFormat.supportedLocalesOf(codes))
    for (const month of ["short", "long"] as const) {
      const format = new Intl.DateTimeFormat(language, { month, calendar: "gregory", timeZone: "UTC" });
      for (let index = 0; index < 12; index += 1) {
        const name = plainName(withPlainDigits(format.format(Date.UTC(2026, index))));
        // Some languages only number them, as one does with anything.
        if (/\p{L}/u.test(name)) names.add(name);
      }
    }
  return names;
}
