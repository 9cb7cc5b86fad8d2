/* Whether a page that answers a form shows that it was taken. */
import { toldValuesIn } from "./controls.ts";
import { formSentTo, readableText, UNSEEN } from "./html.ts";

const SHOWN_AGAIN = "The system showed the form again, so it has probably refused it. It says:";
const NOT_SHOWN_AS_SAVED =
  "The system's answer shows neither the saved record nor a success. The record may be there all the same, even where it says to try again. It says:";

/** Not a mere green badge. */
const SUCCESS =
  /<(div|ul|p|span)\b[^<>]*\b(?:id|class)=["'][^"']*(?:(?:alert|flash|message|toast|notif)[^"']*success|success[^"']*(?:alert|flash|message)|flash notice)[^<>]*>.*?<\/\1>/gis;

const successesIn = (html: string) =>
  [...html.replace(UNSEEN, "").matchAll(SUCCESS)].map(([notice]) => readableText(notice)).filter(Boolean);

/** A badge "3 overdue" says nothing new with another number. */
const withoutNumbers = (line: string) => line.replace(/\d+/g, "");

/** A short number stands on any page. */
const isTelling = (value: string) => value.length >= (/^\d+$/.test(value) ? 4 : 2);

/**
 * What the caller has to know of an answer that says something in place of the saved record or a notice of success, else undefined. Only who understands
 * the words can tell whether the form was taken: "busy, try again later" may come after the record was saved.
 * `before` is the page of the form as it was.
 */
export function doubtAboutForm(
  html: string,
  actionUrl: string,
  body: string,
  before = "",
): string | undefined {
  const earlier = readableText(before).split("\n").map(withoutNumbers);
  const fresh = readableText(html)
    .split("\n")
    .filter((line) => line && !earlier.includes(withoutNumbers(line)));
  const isFormAgain = formSentTo(html, actionUrl, actionUrl) !== undefined;
  const hadSuccesses = successesIn(before);
  if (successesIn(html).some((notice) => !hadSuccesses.includes(notice))) return undefined;
  if (isFormAgain && fresh.length === 0) return undefined;
  const told = toldValuesIn(before);
  const values = [...new URLSearchParams(body)].map(([name, value]) => told(name, value)).filter(isTelling);
  // A complaint may name a single value: "A-17 is too expensive".
  const isOfRecord = (line: string) =>
    values.filter((value) => line.includes(value)).length > (isFormAgain && !line.includes(" | ") ? 1 : 0);
  return fresh.some(isOfRecord)
    ? undefined
    : `${isFormAgain ? SHOWN_AGAIN : NOT_SHOWN_AS_SAVED}\n${fresh.join("\n")}`;
}
