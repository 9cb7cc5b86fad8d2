/* The mails that a conversation has read. Whoever judges what it writes has to know what its model knows from there. */

import { ownToolOf } from "../../../shared/turn/index.ts";
import { fieldsOf, parseJson, plainText, textOf } from "../../../shared/values/index.ts";
import { everyPartOf, sharesOf } from "../../base/index.ts";

export interface MailRead {
  /** By which an answer names it. */
  readonly place: string;
  readonly text: string;
  /** Where an attachment was saved. It has no text yet. */
  readonly file?: string;
}

/** The latest ones: whoever looks through a full mailbox reads hundreds. */
const MOST_MAILS = 20;
/** In bytes, of all together: some 5,000 tokens. */
const MOST_SHOWN = 20_000;
/** Of these the one that is answered gets so much before all others. */
const MOST_OF_ANSWERED = 10_000;

const HEAD = ["from", "to", "cc", "date", "subject"];

const placeOf = ({ accountId, mailbox }: Readonly<Record<string, unknown>>, uid: unknown): string =>
  JSON.stringify([accountId, mailbox || "INBOX", plainText(uid).trim()]);

/** Null for a part of the engine's history that is no such call, or one that has brought nothing. */
export function mailReadBy({ tool, state }: Readonly<Record<string, unknown>>): MailRead | null {
  const { input, output } = fieldsOf(state);
  const call = fieldsOf(input);
  const place = placeOf(call, call.uid);
  const name = ownToolOf(textOf(tool))?.tool;
  const { message, path: file, numbersUnclear } = fieldsOf(parseJson(output));
  if (name === "save_attachment" && textOf(file)) return { place, text: "", file: textOf(file) };
  if (name !== "read_mail" || !textOf(output)) return null;
  const { text, html, invitation, ...mail } = fieldsOf(message);
  const head = HEAD.flatMap((name) => (mail[name] ? `${name}: ${textOf(mail[name])}` : []));
  const words = textOf(text).trim() || textOf(html).replace(/<[^<>]*>/g, " ");
  // Else the right order of a number would seem to contradict the mail.
  const all = [head.join("\n"), words.trim(), textOf(invitation), textOf(numbersUnclear)];
  return {
    place,
    // The engine shortens a very long answer, which is then no record.
    text: message ? all.filter(Boolean).join("\n\n") : textOf(output),
  };
}

/** What came with the mail that `mail` answers, such as an offer, as far as the conversation has saved it. */
export const attachmentsAnswered = (
  all: readonly MailRead[],
  mail: Readonly<Record<string, unknown>>,
): string[] =>
  all.flatMap(({ place, file }) => (file && place === placeOf(mail, mail.replyToUid) ? file : []));

/**
 * The latest of these, and the one that `mail` answers. Where all have room, it is the same text for each mail of a turn, which a joined
 * question has once.
 */
export function showMailsRead(all: readonly MailRead[], mail: Readonly<Record<string, unknown>>): string {
  const texts = new Map(all.filter(({ text }) => text).map(({ place, text }) => [place, text]));
  const answered = placeOf(mail, mail.replyToUid);
  const shown = [...texts].filter(([place], index) => place === answered || index >= texts.size - MOST_MAILS);
  const ofAnswered = everyPartOf(texts.get(answered) ?? "", MOST_OF_ANSWERED);
  const shares = sharesOf(
    shown.map(([place, text]) => (place === answered ? 0 : Buffer.byteLength(text))),
    MOST_SHOWN - Buffer.byteLength(ofAnswered),
  );
  return shown
    .map(([place, text], index) => (place === answered ? ofAnswered : everyPartOf(text, shares[index] ?? 0)))
    .join("\n\n---\n\n");
}
