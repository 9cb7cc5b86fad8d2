/*
 * Checks that a moved meeting reads the same whether its mail comes as raw source or through the
 * Gmail executor. One calendar file feeds both ways, and both results are compared with one
 * expected message.
 */
import { Readable } from "node:stream";
import { expect, onTestFinished, test, vi } from "vitest";
import { parseMessage } from "./imap-smtp/parse-message.ts";
import { gmailExecutor } from "./oauth/gmail.ts";
import { readQuery } from "./requests.ts";

/** As a calendar program moves a meeting: the words of the mail are those of the first invitation. */
const MOVED = `BEGIN:VCALENDAR
METHOD:REQUEST
BEGIN:VTIMEZONE
DTSTART:16010101T000000
END:VTIMEZONE
BEGIN:VEVENT
SUMMARY:预算会
DESCRIPTION:Agenda
ATTENDEE;CN=Li Wei;PARTSTAT=ACCEPTED:mailto:li@exam
 ple.test
DTSTART:20270106T013000Z
DTEND;TZID=China Standard Time:20270106T110000
END:VEVENT
END:VCALENDAR`.replaceAll("\n", "\r\n");

test("an invitation tells when the meeting is, in local time", async () => {
  // The expected start depends on the local zone: 01:30 in UTC is told as 09:30+08:00. The end
  // carries a TZID and no Z, so it stays as written.
  vi.stubEnv("TZ", "Asia/Shanghai");
  onTestFinished(() => void vi.unstubAllEnvs());
  const source = `Content-Type: multipart/alternative; boundary=b

--b
Content-Type: text/plain

Agenda
--b
Content-Type: text/calendar; charset=utf-8; method=REQUEST
Content-Transfer-Encoding: base64

${Buffer.from(MOVED).toString("base64")}
--b--`;
  const message = {
    text: "Agenda",
    invitation: [
      "METHOD:REQUEST\nBEGIN:VEVENT\nSUMMARY:预算会\nDTSTART:2027-01-06T09:30:00+08:00",
      "DTEND;TZID=China Standard Time:20270106T110000",
      "ATTENDEE;CN=Li Wei;PARTSTAT=ACCEPTED:mailto:li@example.test",
    ].join("\n"),
  };
  expect(await parseMessage(Readable.from(source.replaceAll("\n", "\r\n")))).toMatchObject(message);

  const dataOf = (text: string) => ({ data: Buffer.from(text).toString("base64url") });
  const parts = [
    { mimeType: "text/plain", body: dataOf("Agenda") },
    { mimeType: "text/calendar", body: { attachmentId: "x" } },
  ];
  // The answers are taken in the order of the calls: first the message, whose calendar part holds
  // just an `attachmentId`, then the content of that attachment.
  const answers = [{ payload: { parts } }, dataOf(MOVED)];
  const gmail = gmailExecutor({ name: "", address: "ann@example.test" }, async () => answers.shift() ?? {});
  expect(await gmail.read(readQuery({ uid: "m1" }))).toMatchObject({ message });
});
