/** In ISO 8601, with the offset of this machine. */
function localIsoTime(date: Date): string {
  const east = -date.getTimezoneOffset();
  const wallClock = new Date(date.getTime() + east * 60_000).toISOString().slice(0, 19);
  const offset = new Date(Math.abs(east) * 60_000).toISOString().slice(11, 16);
  return `${wallClock}${east < 0 ? "-" : "+"}${offset}`;
}

/** As its clock shows it, without an offset: read again, it is the same time of day in any zone. */
export const wallClockOf = (date: Date): string => localIsoTime(date).slice(0, 19);

/** As `wallClockOf`, by the clocks of another zone. Swedish writes a date as ISO 8601 does. */
export const wallClockIn = (timeZone: string, date: Date): string =>
  date.toLocaleString("sv-SE", { timeZone }).replace(" ", "T");

/** When the clocks of a zone show that. Null for a zone that is not known by this name. */
export function instantIn(timeZone: string, wallClock: string): Date | null {
  const shown = Date.parse(`${wallClock}Z`);
  const aheadAt = (instant: number) => Date.parse(`${wallClockIn(timeZone, new Date(instant))}Z`) - instant;
  try {
    // The first guess may lie on the other side of a change of the clocks.
    const instant = new Date(shown - aheadAt(shown - aheadAt(shown)));
    return Number.isNaN(instant.getTime()) ? null : instant;
  } catch {
    return null;
  }
}

/** The calendar day of this machine as "YYYY-MM-DD", which sorts as text. */
export const localDay = (date = new Date()): string => localIsoTime(date).slice(0, 10);

/** Local time with its offset and weekday: told in UTC, the model would place "tomorrow" on another day. */
export function localTimeOf(now: number): string {
  const date = new Date(now);
  return `${localIsoTime(date)}, ${date.toLocaleDateString("en-US", { weekday: "long" })}`;
}

/** When a mail was sent, as its reader's mail program shows it: in UTC, one of the evening has another day. */
export function mailTime(sent: string | Date | undefined): string {
  // Of "05/12/2026" nobody knows which is the month.
  const isUnclear = typeof sent === "string" && /^\s*\d\d?\/\d/.test(sent);
  const date = new Date(isUnclear ? Number.NaN : (sent ?? Number.NaN));
  return Number.isNaN(date.getTime()) ? "" : localIsoTime(date);
}
