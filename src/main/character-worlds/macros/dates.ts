import { types } from "node:util";

export const DATE_MACROS = ["date", "time", "weekday", "isodate", "isotime"] as const;

export type DateFormatters = Readonly<Record<"date" | "time" | "weekday" | "parts", Intl.DateTimeFormat>>;

const INSTANT_TEXT = /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)(?:\.(\d{1,3}))?Z$/;
const MAX_INSTANT_MS = 8.64e15;

/** Milliseconds since 1970; null for what is no instant, such as the 30th of February. */
export function readInstant(value: unknown): number | null {
  if (typeof value === "string") {
    const [, seconds, fraction = ""] = INSTANT_TEXT.exec(value) ?? [];
    const exact = `${seconds}.${fraction.padEnd(3, "0")}Z`;
    const instant = new Date(exact);
    return instant.toJSON() === exact ? instant.getTime() : null;
  }
  const time = types.isDate(value) ? Date.prototype.getTime.call(value) : value;
  return typeof time === "number" && Math.abs(time) <= MAX_INSTANT_MS ? time : null;
}

/**
 * Null for a tag that would fall back to another, such as the host's, or that carries settings of its own. Throws for
 * a malformed tag or an unknown time zone.
 */
export function buildFormatters(locale: string, timeZone: string): DateFormatters | null {
  if (/(^|-)[ux]-/i.test(locale)) return null;
  const [tag] = Intl.DateTimeFormat.supportedLocalesOf(locale, { localeMatcher: "lookup" });
  if (!tag) return null;
  const formatter = (language: string, fields: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(language, { localeMatcher: "lookup", timeZone, ...fields });
  const dateFields = { year: "numeric", month: "2-digit", day: "2-digit" } as const;
  const timeFields = { hour: "2-digit", minute: "2-digit", second: "2-digit", hourCycle: "h23" } as const;
  const date = formatter(tag, dateFields);
  if (date.resolvedOptions().locale !== tag) return null;
  return {
    date,
    time: formatter(tag, timeFields),
    weekday: formatter(tag, { weekday: "long" }),
    parts: formatter("en-US-u-ca-gregory-nu-latn", { ...dateFields, ...timeFields }),
  };
}

/** Null when the context has no date settings. */
export function formatDateMacro(
  { formatters, now }: { readonly formatters?: DateFormatters; readonly now?: number },
  name: (typeof DATE_MACROS)[number],
): string | null {
  if (!formatters || now === undefined) return null;
  if (name !== "isodate" && name !== "isotime") return formatters[name].format(now);
  const parts = formatters.parts.formatToParts(now);
  const join = (fields: readonly string[], separator: string) =>
    fields.map((field) => parts.find(({ type }) => type === field)?.value).join(separator);
  return name === "isodate" ? join(["year", "month", "day"], "-") : join(["hour", "minute", "second"], ":");
}
