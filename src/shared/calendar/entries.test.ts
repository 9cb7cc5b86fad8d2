/*
 * Checks how calendar files are read and told: times by the reader's clock, answers to
 * invitations, titles and places. Most cases run a small file through `readCalendar` and
 * `tellEntry`; `withLocalTimes`, which rewrites the file's text instead, has a test of its own.
 * The reader's clock is the machine's, so the time zone is fixed for the whole file.
 */
import { afterAll, expect, it, vi } from "vitest";
import { readCalendar, tellEntry, withLocalTimes } from "./index.ts";

vi.stubEnv("TZ", "Europe/Berlin");
afterAll(() => vi.unstubAllEnvs());

/**
 * Wraps the lines in a single event. An event that is refused gives an empty list.
 */
const told = (...event: string[]) => {
  const lines = [
    "BEGIN:VCALENDAR",
    "METHOD:REQUEST",
    "BEGIN:VEVENT",
    ...event,
    "END:VEVENT",
    "END:VCALENDAR",
  ];
  const entries = readCalendar(lines.join("\r\n"))?.entries ?? [];
  // `Intl` may put narrow or no-break spaces into times and ranges; they become plain ones, so
  // that the expected texts can be typed.
  return entries.map((entry) => tellEntry(entry, "en").replace(/\s/g, " "));
};

// The end of whole days is exclusive: from the 13th to the 16th is shown as 13 to 15, and to the
// 14th as one day. An end that can't be compared with its start is left out.
it.each([
  [["DTSTART:20270113T230000Z", "DTEND:20270113T234500Z"], "Thu, January 14, 2027, 12:00 – 12:45 AM"],
  // The clocks of New York change two weeks before those of Berlin.
  [["DTSTART;TZID=America/New_York:20270314T030000"], "Sun, March 14, 2027 at 8:00 AM"],
  [['DTSTART;X-A="b:c";TZID="Asia/Tokyo":20270113T110000'], "Wed, January 13, 2027 at 3:00 AM"],
  [["DTSTART;TZID=Head Office:20270113T110000"], "Wed, January 13, 2027 at 11:00 AM (Head Office)"],
  [["DTSTART:20270113T110000"], "Wed, January 13, 2027 at 11:00 AM"],
  [["DTSTART;VALUE=DATE:20270113", "DTEND;VALUE=DATE:20270114"], "Wed, January 13, 2027"],
  [["DTSTART;VALUE=DATE:20270113", "DTEND;VALUE=DATE:20270116"], "Wed, January 13 – Fri, January 15, 2027"],
  [
    ["DTSTART:20270113T180000", "DTEND:20270113T000000"],
    "Wed, January 13, 2027 at 6:00 PM – Wed, January 13, 2027 at 12:00 AM",
  ],
  // Nobody knows which of these is earlier.
  [
    ["DTSTART;TZID=Head Office:20270113T110000", "DTEND:20270113T080000Z"],
    "Wed, January 13, 2027 at 11:00 AM (Head Office)",
  ],
  [
    ["DTSTART;TZID=Tokyo Standard Time:20270113T170000", "DTEND;TZID=Pacific Standard Time:20270113T100000"],
    "Wed, January 13, 2027 at 5:00 PM (Tokyo Standard Time)",
  ],
])("%j is told by the reader's clock", (times, time) => expect(told(...times)).toEqual([time]));

// A time in UTC is replaced. One with a known zone stays, as its TZID still stands in front, and
// gets the local time added: 05:00 in New York is 11:00 in Berlin. With an unknown zone nothing is
// changed.
it("gives a model the times of an invitation as the reader's clock shows them", () => {
  const file = (...times: string[]) => ["BEGIN:VCALENDAR", ...times, "SUMMARY:Talk"].join("\n");
  expect(
    withLocalTimes(
      file(
        "DTSTART:20270113T090000Z",
        "DTEND;TZID=America/New_York:20270113T050000",
        "DTEND;TZID=Head Office:20270113T110000",
      ),
    ),
  ).toBe(
    file(
      "DTSTART:2027-01-13T10:00:00+01:00, Wednesday",
      "DTEND;TZID=America/New_York:20270113T050000 = 2027-01-13T11:00:00+01:00, Wednesday",
      "DTEND;TZID=Head Office:20270113T110000",
    ),
  );
  expect(withLocalTimes("Log of 20270113T090000Z")).toBe("Log of 20270113T090000Z");
});

it("knows an answer to an invitation from the invitation", () => {
  // The quoted name has a semicolon, which must not end the parameter, or PARTSTAT would be lost.
  const answerIn = (method: string, status: string) =>
    readCalendar(
      `BEGIN:VCALENDAR\nMETHOD:${method}\nBEGIN:VEVENT\nDTSTART:20270113T110000Z\nATTENDEE;CN="Li; Hu";PARTSTAT=${status}:mailto:li@a.test\nEND:VEVENT`,
    )?.entries[0]?.answer;
  expect([answerIn("REPLY", "DECLINED"), answerIn("REPLY", "accepted")]).toEqual(["DECLINED", "ACCEPTED"]);
  // A guest's status in a request is not an answer, whatever it says.
  expect(answerIn("REQUEST", "ACCEPTED")).toBeUndefined();
});

it("tells an entry's own title and place, not those of its reminder", () => {
  const reminder = ["BEGIN:VALARM", "SUMMARY:Wake up", "END:VALARM"];
  // The fold in "Ward manager" goes together with the space that marks it, and the backslash
  // before the comma is dropped.
  expect(
    told("DTSTART:20270113T110000Z", "SUMMARY:Ward man", " ager", "LOCATION:Clinic\\, room B3", ...reminder),
  ).toEqual(["Ward manager · Wed, January 13, 2027 at 12:00 PM · Clinic, room B3"]);
  // Month 13 is no date, and without a start there is no entry.
  expect(told("DTSTART:20271399T110000Z")).toEqual([]);
  // Year 0 does parse, so the entry has to get through zone and format without an error; its text
  // is left open.
  expect(told("DTSTART;TZID=Asia/Tokyo:00000101T110000")).toHaveLength(1);
  expect(readCalendar("Dear Li,\nBEGIN:VCALENDAR")).toBeNull();
});
