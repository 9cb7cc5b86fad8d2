import type { EarlierMail } from "../records/index.ts";
import { firstNames, type MessageParams } from "../values/index.ts";

/** What the user is told of a mail that was sent before. */
export function tellOfMail({ to, subject, at, isConfirmed, isSame }: EarlierMail, locale: string) {
  const time = new Date(at).toLocaleString(locale, { dateStyle: "medium", timeStyle: "short" });
  const params: MessageParams = { subject, to: firstNames(to), time };
  const code = isConfirmed ? (isSame ? "MAIL_SENT_BEFORE" : "MAIL_WENT_OUT") : "MAIL_IN_DOUBT";
  return { code, params };
}
