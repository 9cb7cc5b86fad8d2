import { withPlainDigits } from "../../../shared/values/index.ts";
import { listedCells } from "./listed-cells.ts";

export const DAY_SECONDS = 86_400;

/** Without quoted words, colours and escaped characters, which are no part of a date or time. */
const codeOf = (format: string) => format.replace(/"[^"]*"|\[(?!h+\]|m+\]|s+\])[^\]]*\]|\\./gi, "");

export const showsDays = (format: string): boolean => /[yd]|mmm|aaa/i.test(codeOf(format));

export const showsTime = (format: string): boolean => /[hs]/i.test(codeOf(format));

/** The part of a day that a text such as "8:30" stands for: as a text, it would be left out of every sum. */
export function timeNumber(text: string): number | null {
  const [, hours, minutes, seconds = 0] =
    /^(\d{1,4}):([0-5]\d)(?::([0-5]\d))?$/.exec(withPlainDigits(text)) ?? [];
  return hours ? (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) / DAY_SECONDS : null;
}

export const DAY_MS = 86_400_000;

/** Excel shows earlier days as "####", and those of early 1900 shifted, since it gives that year a 29 February. */
export const FIRST_DAY = Date.UTC(1900, 2, 1);

/** What is told of cells that hold earlier ones. */
export const datesTooEarly = (cells: readonly string[]) =>
  cells.length && {
    datesTooEarly: listedCells(cells),
    note: "Excel has no dates before March 1900, so those in datesTooEarly are texts. It sorts them behind real dates, and no formula counts with them. Where the column's others look different, write them so, and tell the user.",
  };

/** With plain digits. Null for what is no day such as "2026-11-30". 30 February would become 2 March. */
export function dayIn(text: string): string | null {
  const day = withPlainDigits(text);
  return /^\d{4}-\d\d-\d\d$/.test(day) && new Date(day).toJSON()?.startsWith(day) ? day : null;
}

/** A day, and the part of it that has passed by then: of "2026-11-30 18:00", three quarters. Null for anything else. */
export function momentIn(text: string): { readonly day: string; readonly time: number } | null {
  const [, date = text, clock = "0:00", fraction = ""] =
    /^(.{10})[ T](\d\d?:\d\d(?::\d\d)?)(\.\d+)?$/.exec(withPlainDigits(text)) ?? [];
  const [day, time] = [dayIn(date), timeNumber(clock)];
  return day && time !== null && time < 1 ? { day, time: time + Number(fraction) / DAY_SECONDS } : null;
}

/** A day such as "1775-05-03", as a cell with that format shows it. Null where the format names its month, or more. */
export function shownDay(day: string, format: string): string | null {
  const [year = "", month, date] = day.split("-");
  let isPlain = true;
  const [forDays = ""] = format.replace(/\[[^\]]*\]/g, "").split(";");
  const shown = forDays.replace(
    /"([^"]*)"|\\(.)|y+|([md])\3*|\p{L}/giu,
    (token, quoted?: string, escaped?: string) => {
      const kind = token[0]?.toLowerCase();
      if (quoted !== undefined || escaped) return quoted ?? escaped ?? "";
      if (kind === "y") return year;
      isPlain &&= (kind === "m" || kind === "d") && token.length < 3;
      return String(Number(kind === "m" ? month : date)).padStart(token.length, "0");
    },
  );
  return isPlain && shown.includes(year) ? shown : null;
}

const LONGEST_NAMES: Readonly<Record<string, string>> = {
  ddd: "Wed",
  dddd: "Wednesday",
  mmm: "Sept",
  mmmm: "September",
  aaa: "三",
  aaaa: "星期三",
};

/** What a cell with that format shows of any day and time, at its longest. */
export const longestDay = (format: string): string =>
  (
    format
      .replace(/\[[^\]]*\]/g, "")
      .replace(/AM\/PM/i, '"PM"')
      .split(";")[0] ?? ""
  ).replace(
    /"([^"]*)"|\\(.)|([ymdhs])\3*|aaaa?/gi,
    (token, quoted?: string, escaped?: string) =>
      quoted ?? escaped ?? LONGEST_NAMES[token.toLowerCase()] ?? "0".repeat(Math.max(2, token.length)),
  );

/** The same of a time: hours that are added up have as many digits as they need, as in "[h]:mm". */
export const longestTime = (time: number, format: string): string =>
  longestDay(
    format.replace(/\[([hms])+\]/i, (_, unit: string) =>
      String(Math.floor(Math.abs(time) * (UNITS_PER_DAY[unit.toLowerCase()] ?? 1))).padStart(2, "0"),
    ),
  );

const UNITS_PER_DAY: Readonly<Record<string, number>> = { h: 24, m: 24 * 60, s: DAY_SECONDS };
