import { withPlainDigits } from "../../../shared/values/index.ts";

const DAY_SECONDS = 86_400;

/** Without quoted words, colours and escaped characters, which are no part of a date or time. */
const codeOf = (format: string) => format.replace(/"[^"]*"|\[(?!h+\]|m+\]|s+\])[^\]]*\]|\\./gi, "");

export const showsDays = (format: string): boolean => /[yd]/i.test(codeOf(format));

export const showsTime = (format: string): boolean => /[hs]/i.test(codeOf(format));

/** The part of a day that a text such as "8:30" stands for: as a text, it would be left out of every sum. */
export function timeNumber(text: string): number | null {
  const [, hours, minutes, seconds = 0] =
    /^(\d{1,4}):([0-5]\d)(?::([0-5]\d))?$/.exec(withPlainDigits(text)) ?? [];
  return hours ? (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) / DAY_SECONDS : null;
}
