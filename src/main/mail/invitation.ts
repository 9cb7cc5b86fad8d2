import { type Calendar, calendarLines, mailTime } from "../../shared/calendar/index.ts";
import { decodeText } from "../../shared/charsets/index.ts";

export const INVITATION_TYPE = "text/calendar";

const MAX_CHARS = 6000;

/** Without the method, many programs show a file in place of a meeting that can be accepted. */
export const invitationType = ({ method }: Calendar): string =>
  `${INVITATION_TYPE}; charset=utf-8; method=${method}`;

/**
 * What an invitation, its change or an answer to it says in the calendar's own lines. The words of the mail rarely tell
 * the time of the meeting, and never the new one.
 */
export function readInvitation(content: Uint8Array): string {
  const lines = calendarLines(decodeText(content));
  const events = lines.slice(lines.indexOf("BEGIN:VEVENT"), lines.lastIndexOf("END:VEVENT"));
  const told = events.filter((line) => !/^(?:DESCRIPTION|X-|UID|DTSTAMP|CREATED|LAST-MODIFIED)/.test(line));
  const isAttendee = (line: string) => line.startsWith("ATTENDEE");
  return [
    ...lines.filter((line) => line.startsWith("METHOD")),
    ...told.filter((line) => !isAttendee(line)),
    // A large meeting has hundreds of them.
    ...told.filter(isAttendee),
  ]
    .join("\n")
    .replace(
      /\b(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z/g,
      (utc, year, month, day, hour, minute, second) =>
        mailTime(new Date(`${year}-${month}-${day}T${hour}:${minute}:${second}Z`)) || utc,
    )
    .slice(0, MAX_CHARS);
}
