/* A workbook keeps dates as numbers of days, and only a cell's number format tells them from other numbers. */

type DateKind = "date" | "duration";

const DAY_SECONDS = 86_400;
const DAYS_BEFORE_1970 = { from1900: 25_569, from1904: 24_107 };
/** The 1900 system counts a 29 February 1900, which did not exist. */
const MISCOUNTED_DAY = 60;
const LAST_DAY = 2_958_465;

const BUILT_IN_DURATION = 46;
/** Those from 27 to 36 and from 50 on are the East Asian ones. */
const BUILT_IN_DATES = [
  [14, 22],
  [27, 36],
  [45, 47],
  [50, 58],
] as const;

/** Null for a format that shows no date or time. `code` is given for the workbook's own formats. */
export function dateFormatKind(id: number, code: string | undefined): DateKind | null {
  if (code === undefined) {
    if (id === BUILT_IN_DURATION) return "duration";
    return BUILT_IN_DATES.some(([first, last]) => id >= first && id <= last) ? "date" : null;
  }
  if (/\[(?:h+|m+|s+)\]/i.test(code)) return "duration";
  const withoutLiterals = code.replace(/"[^"]*"|\[[^\]]*\]|[\\_*]./g, "");
  return /[dmyhs]|aaa/i.test(withoutLiterals) ? "date" : null;
}

/** "2024-03-01", "2024-03-01 09:30:00" or "09:30:00". Empty for a number that is no date. */
export function serialDateText(days: number, kind: DateKind, countsFrom1904: boolean): string {
  if (days < 0 || days > LAST_DAY) return "";
  const seconds = Math.round(days * DAY_SECONDS);
  if (kind === "duration" || days < 1)
    return [seconds / 3600, (seconds / 60) % 60, seconds % 60]
      .map((part) => String(Math.floor(part)).padStart(2, "0"))
      .join(":");
  const offset = countsFrom1904
    ? DAYS_BEFORE_1970.from1904
    : DAYS_BEFORE_1970.from1900 - (days < MISCOUNTED_DAY ? 1 : 0);
  const moment = new Date((seconds - offset * DAY_SECONDS) * 1000).toISOString();
  return moment.slice(0, 19).replace("T00:00:00", "").replace("T", " ");
}
