import { getLocale } from "../../base/index.ts";

/** "Friday, 4 September", with the year when it is another one. */
export const dayInWords = (date: Date): string =>
  date.toLocaleDateString(getLocale(), {
    weekday: "long",
    day: "numeric",
    month: "long",
    ...(date.getFullYear() !== new Date().getFullYear() && { year: "numeric" }),
  });

/** Day and time, as a tooltip and beside what ran without the user; "" for a message that has none. */
export function timeInWords(timestamp: string | null | undefined): string {
  const date = new Date(timestamp ?? Number.NaN);
  if (Number.isNaN(date.getTime())) return "";
  return date.toLocaleString(getLocale(), { dateStyle: "medium", timeStyle: "short" });
}
