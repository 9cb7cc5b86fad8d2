/* Whether a page that answers a form shows that it was taken. */
import { toldValuesIn } from "./controls.ts";
import { formSentTo, readableText, UNSEEN } from "./html.ts";

const COMPLAINT = "The system's answer marks an error, so it has probably refused the form. It says:";
const OPEN =
  "Read in the answer whether the system has taken the form, and look in the system before you send it again: the record may be there even where the answer says to try again. The answer says:";

/** Not a mere green badge. */
const SUCCESS =
  /<(div|ul|p|span)\b[^<>]*\b(?:id|class)=["'][^"']*(?:(?:alert|flash|message|toast|notif)[^"']*success|success[^"']*(?:alert|flash|message)|flash notice)[^<>]*>.*?<\/\1>/gis;

const COMPLAINTS =
  /<(div|ul|p|span|li|label|td|small|strong|em|h\d)\b[^<>]*\b(?:id|class)=(?:"[^"]*|'[^']*|[^\s"'<>]*)(?:error|invalid|alert-danger)[^<>]*>.*?<\/\1>/gis;

const noticesIn = (html: string, kind: RegExp) =>
  [...html.replace(UNSEEN, "").matchAll(kind)].map(([notice]) => readableText(notice)).filter(Boolean);

function hasNew(kind: RegExp, html: string, before: string): boolean {
  const earlier = noticesIn(before, kind);
  return noticesIn(html, kind).some((notice) => !earlier.includes(notice));
}

/** A badge "3 overdue" says nothing new with another number. */
const withoutNumbers = (line: string) => line.replace(/\d+/g, "");

/** A short number stands on any page. */
const isTelling = (value: string) => value.length >= (/^\d+$/.test(value) ? 4 : 2);

export interface Doubt {
  readonly text: string;
  /** The page itself marks what it says as an error. */
  readonly isComplaint: boolean;
}

/**
 * What the caller has to know of an answer that says something in place of the saved record or a notice of success, else
 * undefined. Only who understands the words can tell whether the form was taken: "saved" may stand in plain text above
 * the form, and "busy, try again later" may come after the record was saved.
 * `before` is the page of the form as it was.
 */
export function doubtAboutForm(
  html: string,
  actionUrl: string,
  body: string,
  before = "",
): Doubt | undefined {
  const earlier = readableText(before).split("\n").map(withoutNumbers);
  const fresh = readableText(html)
    .split("\n")
    .filter((line) => line && !earlier.includes(withoutNumbers(line)));
  const isFormAgain = formSentTo(html, actionUrl, actionUrl) !== undefined;
  if (hasNew(SUCCESS, html, before)) return undefined;
  if (isFormAgain && fresh.length === 0) return undefined;
  const told = toldValuesIn(before);
  const values = [...new URLSearchParams(body)].map(([name, value]) => told(name, value)).filter(isTelling);
  // A complaint may name a single value: "A-17 is too expensive".
  const isOfRecord = (line: string) =>
    values.filter((value) => line.includes(value)).length > (isFormAgain && !line.includes(" | ") ? 1 : 0);
  if (fresh.some(isOfRecord)) return undefined;
  const isComplaint = hasNew(COMPLAINTS, html, before);
  return { text: `${isComplaint ? COMPLAINT : OPEN}\n${fresh.join("\n")}`, isComplaint };
}
