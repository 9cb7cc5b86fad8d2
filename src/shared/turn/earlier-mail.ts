import type { EarlierMail } from "../records/index.ts";
import { firstNames, type MessageParams } from "../values/index.ts";

/** What the user is told of a mail that was sent before. */
export function tellOfMail(mail: EarlierMail, locale: string, tellNames = firstNames) {
  const { to, subject, at, isConfirmed, isSame, answersSame, sameFiles = [], isFromElsewhere } = mail;
  const params: MessageParams = {
    ...{ subject, to: firstNames(to), time: timeOfMail(at, locale) },
    names: tellNames(sameFiles),
  };
  const wrote = isFromElsewhere ? "MAIL_FROM_ELSEWHERE" : "MAIL_WENT_OUT";
  const broughtSame = sameFiles.length > 0 ? "MAIL_BROUGHT_SAME" : wrote;
  const went = answersSame ? "MAIL_ANSWERED" : broughtSame;
  const code = isConfirmed ? (isSame ? "MAIL_SENT_BEFORE" : went) : "MAIL_IN_DOUBT";
  return { code, params };
}

/** With the month as a word: an Arabic date in figures holds signs that nobody sees, which a question spells out. */
export const timeOfMail = (at: string | number, locale: string): string =>
  new Date(at).toLocaleString(locale, {
    ...{ day: "numeric", month: "short", year: "numeric" },
    ...{ hour: "numeric", minute: "2-digit" },
  });
