/* Calendar files (iCalendar, RFC 5545), as mails bring them. */
import { oneLine } from "../values/index.ts";
import { instantIn, localTimeOf } from "./local-time.ts";

/**
 * Its times are in ISO 8601: instants, days for what takes whole ones, or what any reader's clock shows. `zone` names the clock
 * that is meant, where it is one that only the file knows.
 */
export interface CalendarEntry {
  /** By which a calendar finds it again. */
  readonly uid?: string;
  readonly title: string;
  readonly place: string;
  readonly start: string;
  /** Empty where the file has none, or by another clock that only it knows, as a flight may have: nobody can compare these. */
  readonly end: string;
  readonly zone?: string;
  readonly isCanceled?: true;
  /** By which a calendar tells the newer state of an entry. Absent for 0. */
  readonly sequence?: number;
  /** What somebody who was invited tells their host. */
  readonly answer?: Answer;
}

const ANSWERS = ["ACCEPTED", "DECLINED", "TENTATIVE"] as const;
type Answer = (typeof ANSWERS)[number];

export interface Calendar {
  /** What its recipient's program is to do with it, such as "REQUEST". Empty for one that is merely read. */
  readonly method: string;
  readonly entries: readonly CalendarEntry[];
}

const ZONE = /;TZID=(?:"([^"]*)"|([^":;]*))/i;

interface Property {
  readonly value: string;
  readonly zone: string;
  /** Whether a guest comes. */
  readonly status: string;
}

/** Long lines are folded. */
export const calendarLines = (text: string): string[] => text.replace(/\r?\n[ \t]/g, "").split(/\r?\n/);

/** Null for another text. */
export function readCalendar(text: string): Calendar | null {
  const lines = calendarLines(text.replace(/^\uFEFF/, "").trimStart());
  if (lines[0]?.trim().toUpperCase() !== "BEGIN:VCALENDAR") return null;
  const open: string[] = [];
  const events: Map<string, Property>[] = [];
  let method = "";
  for (const line of lines) {
    const [, given = "", parameters = "", value = ""] =
      /^([\w-]+)((?:;[\w-]+=(?:"[^"]*"|[^":;])*)*):(.*)$/.exec(line) ?? [];
    const name = given.toUpperCase();
    if (name === "BEGIN") {
      open.push(value.trim().toUpperCase());
      if (open.at(-1) === "VEVENT") events.push(new Map());
    } else if (name === "END") open.pop();
    else if (name === "METHOD" && open.length === 1) method = /^[\w-]+/.exec(value)?.[0].toUpperCase() ?? "";
    // Its reminders have a text and a length of their own.
    else if (open.at(-1) === "VEVENT") {
      const zone = ZONE.exec(parameters);
      const status = /;PARTSTAT="?([\w-]+)/i.exec(parameters)?.[1]?.toUpperCase() ?? "";
      events.at(-1)?.set(name, { value, zone: zone?.[1] ?? zone?.[2] ?? "", status });
    }
  }
  return { method, entries: events.flatMap((event) => entryOf(event, method)) };
}

function entryOf(event: ReadonlyMap<string, Property>, method: string): CalendarEntry[] {
  const textIn = (name: string) =>
    oneLine((event.get(name)?.value ?? "").replace(/\\(.)/g, (_, sign) => (/n/i.test(sign) ? " " : sign)));
  const start = timeIn(event.get("DTSTART"));
  if (!start) return [];
  const end = timeIn(event.get("DTEND"));
  const uid = event.get("UID")?.value.trim();
  const isCanceled = method === "CANCEL" || textIn("STATUS").toUpperCase() === "CANCELLED";
  const sequence = Number.parseInt(textIn("SEQUENCE"), 10) || 0;
  const answer =
    method === "REPLY" ? ANSWERS.find((one) => one === event.get("ATTENDEE")?.status) : undefined;
  return [
    {
      ...{ title: textIn("SUMMARY"), place: textIn("LOCATION") },
      ...{ ...start, end: end?.zone === start.zone ? (end?.start ?? "") : "" },
      ...(uid && { uid }),
      ...(isCanceled && { isCanceled }),
      ...(sequence && { sequence }),
      ...(answer && { answer }),
    },
  ];
}

function timeIn(
  { value, zone }: Pick<Property, "value" | "zone"> = { value: "", zone: "" },
): Pick<CalendarEntry, "start" | "zone"> | null {
  const [, year, month, date, time, hour, minute, second, utc = ""] =
    /^(\d{4})(\d\d)(\d\d)(T(\d\d)(\d\d)(\d\d)(Z?))?\s*$/.exec(value) ?? [];
  const day = `${year}-${month}-${date}`;
  const start = time ? `${day}T${hour}:${minute}:${second}${utc}` : day;
  if (Number.isNaN(Date.parse(start))) return null;
  if (!time || utc || !zone) return { start };
  const instant = instantIn(zone, start);
  return instant ? { start: instant.toISOString() } : { start, zone };
}

const WRITTEN_TIME = /\b\d{8}T\d{6}Z?(?!\w)/g;

/**
 * The file's text as a model is to hold it against others, which would take "T090000Z" for nine o'clock: with its times by this machine's
 * clock. Any other text stays as it is.
 */
export function withLocalTimes(text: string): string {
  if (!/^\s*BEGIN:VCALENDAR/i.test(text)) return text;
  const lines = calendarLines(text).map((line) => {
    const [, quoted, zone = quoted ?? ""] = ZONE.exec(line) ?? [];
    return line.replace(WRITTEN_TIME, (time) => {
      const { start = "" } = timeIn({ value: time, zone }) ?? {};
      if (!start.endsWith("Z")) return time;
      const local = localTimeOf(Date.parse(start));
      return zone ? `${time} = ${local}` : local;
    });
  });
  return lines.join("\n");
}

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * As one of the evening does whose end was written as midnight of the same day: calendars refuse it, or show something else. Clocks that
 * only one of both times tells can't be compared.
 */
export function endsBeforeStart({ start, end }: Pick<CalendarEntry, "start" | "end">): boolean {
  return end !== "" && start.endsWith("Z") === end.endsWith("Z") && Date.parse(end) < Date.parse(start);
}

const sideBySide = (parts: readonly string[]): string => parts.join(" · ");

/** What, when by this machine's clock, and where. A page joins them so that each keeps its own direction. */
export function tellEntry(
  { title, place, start, end, zone }: CalendarEntry,
  locale: string,
  joinParts = sideBySide,
): string {
  const isTimed = start.includes("T");
  const format = new Intl.DateTimeFormat(locale, {
    ...{ weekday: "short", day: "numeric", month: "long", year: "numeric" },
    ...(isTimed ? { hour: "numeric", minute: "2-digit" } : { timeZone: "UTC" }),
  });
  const from = Date.parse(start);
  // The day at which it ends is not part of it.
  const until = Math.max(from, end ? Date.parse(end) - (isTimed ? 0 : DAY_MS) : from);
  // As a range, "6 – 12 PM" would look like an evening.
  const shown = endsBeforeStart({ start, end })
    ? `${format.format(from)} – ${format.format(Date.parse(end))}`
    : format.formatRange(from, until);
  const time = shown + (zone ? ` (${zone})` : "");
  return joinParts([title, time, place].filter(Boolean));
}
