import { localDay } from "../../shared/calendar/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";

const DAY_MS = 86_400_000;
const MONTHS = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];
const DISPLAY_FORM = new RegExp(
  `^(?:[A-Za-z]{3}\\s+)?(${MONTHS.join("|")})\\s+(\\d{1,2})\\b(?:\\s+(\\d{4}))?`,
);

export interface Counts {
  inputTokens: number;
  outputTokens: number;
  messageCount: number;
  turnCount: number;
}

/** Anything but a positive number counts as nothing. */
export const countOf = (value: unknown): number =>
  Number.isFinite(Number(value)) ? Math.max(0, Math.round(Number(value))) : 0;

/** Of our own records and of a stranger's: what is missing counts as nothing. */
export function sumOf(...rows: readonly unknown[]): Counts {
  const sum = (name: keyof Counts) =>
    rows.reduce<number>((all, row) => all + countOf(fieldsOf(row)[name]), 0);
  return {
    inputTokens: sum("inputTokens"),
    outputTokens: sum("outputTokens"),
    messageCount: sum("messageCount"),
    turnCount: sum("turnCount"),
  };
}

/** A service writes its days in several forms. One that begins with its day keeps that, whatever its zone. */
export function normalizeUsageDateKey(value: unknown, now = new Date()): string {
  const text = String(value || "");
  if (!text || /^\d{4}-\d\d-\d\d/.test(text)) return text.slice(0, 10);
  const [, month, day, year] = DISPLAY_FORM.exec(text) ?? [];
  if (month) {
    const inYear = (number: number) => new Date(number, MONTHS.indexOf(month), Number(day));
    const isAhead = inYear(now.getFullYear()).getTime() > now.getTime() + DAY_MS;
    return localDay(inYear(year ? Number(year) : now.getFullYear() - Number(isAhead)));
  }
  const date = new Date(typeof value === "number" ? value : text);
  return Number.isNaN(date.getTime()) ? text.slice(0, 10) : localDay(date);
}
