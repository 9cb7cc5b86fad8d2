import { getDateLocale } from "../../base/index.ts";

const yearUnlessThis = (date: Date) =>
  date.getFullYear() !== new Date().getFullYear() && ({ year: "numeric" } as const);

/** "Friday, 4 September", with the year when it is another one. */
export const dayInWords = (date: Date): string =>
  date.toLocaleDateString(getDateLocale(), {
    weekday: "long",
    day: "numeric",
    month: "long",
    ...yearUnlessThis(date),
  });

/** With its weekday, so that a wrong day is seen before a task is made. "" for a value that is no date. */
export function timeInWords(iso: string | null | undefined): string {
  const date = new Date(iso ?? "");
  if (Number.isNaN(date.getTime())) return "";
  return date.toLocaleString(getDateLocale(), {
    weekday: "short",
    month: "short",
    day: "numeric",
    ...yearUnlessThis(date),
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  });
}
