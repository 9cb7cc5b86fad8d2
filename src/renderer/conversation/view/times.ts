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
export const timeInWords = (iso: string | null | undefined): string => spanInWords(iso, iso);

/** From one time to another, with what both have in common said once. "" unless both are dates. */
export function spanInWords(from: string | null | undefined, to: string | null | undefined): string {
  const [start, end] = [new Date(from ?? ""), new Date(to ?? "")];
  if (Number.isNaN(start.getTime()) || Number.isNaN(end.getTime())) return "";
  return new Intl.DateTimeFormat(getDateLocale(), {
    weekday: "short",
    month: "short",
    day: "numeric",
    ...yearUnlessThis(start),
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  }).formatRange(start, end);
}
