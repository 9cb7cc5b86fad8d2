/*
 * Searches, reads and sends mail through Gmail's REST interface, with each request going through
 * the `call` handed in. No message is kept between actions, so listing a mail's files and fetching
 * one of them each load the message anew. Answers are loose records, and a message is a tree of
 * MIME parts that is walked for its headers, bodies and files. A search takes several requests: a
 * listing that gives ids, one request for the headers of each message, and a second listing that
 * tells which have files.
 */
import type { Correspondent } from "../../../shared/addresses/index.ts";
import { mailTime } from "../../../shared/calendar/index.ts";
import { decodeMail } from "../../../shared/charsets/index.ts";
import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../../shared/values/index.ts";
import { wordsOfMail } from "../../base/mail-words.ts";
import { wayOutOf } from "../addresses.ts";
import { attachmentMissing, createAttachmentNames, isSameName } from "../attachments.ts";
import { composeMail, compositionOf, threadAfter } from "../composition.ts";
import { INVITATION_TYPE, readInvitation } from "../invitation.ts";
import { type AttachmentEntry, type MailExecutor, type MailQuery, MORE_FOUND } from "../types.ts";
import { type CallApi, messageUrl } from "./request.ts";

const MESSAGES = "https://gmail.googleapis.com/gmail/v1/users/me/messages";
/**
 * Gmail wants the parameter once for each header: `metadata("To", "Date")` gives
 * `format=metadata&metadataHeaders=To&metadataHeaders=Date`.
 */
const metadata = (...names: string[]) =>
  `format=metadata${names.map((name) => `&metadataHeaders=${name}`).join("")}`;
const METADATA = metadata("Subject", "From", "To", "Date");
const THREADING = metadata("Message-ID", "References");

export function gmailExecutor(sender: Correspondent, call: CallApi): Omit<MailExecutor, "test"> {
  const provider = "gmail";
  /** A short one comes with the message. */
  async function contentOf(address: string, part: LooseRecord): Promise<Buffer> {
    const { attachmentId, data } = fieldsOf(part.body);
    const body = attachmentId
      ? await call(`${address}/attachments/${encodeURIComponent(textOf(attachmentId))}`)
      : { data };
    // Either way `body` is a record with `data`, which Gmail encodes as base64url.
    return Buffer.from(textOf(body.data), "base64url");
  }
  return {
    async search(query) {
      // An empty `q` is left out of the address, since spreading an empty string adds no field.
      const list = (q: string) =>
        call(`${MESSAGES}?${new URLSearchParams({ maxResults: String(query.limit), ...(q && { q }) })}`);
      const listing = await list(buildGmailQuery(query));
      const messages: (ReturnType<typeof envelopeOf> & { hasAttachments?: true })[] = [];
      // The listing has no headers, so each message costs one more request. They run one after
      // another, which keeps the order of the listing.
      for (const { id } of recordsOf(listing.messages).slice(0, query.limit))
        messages.push(envelopeOf(await call(`${messageUrl(MESSAGES, { id: textOf(id) })}?${METADATA}`)));
      // An envelope does not tell it, and the newest with files include all of these that have some.
      const withFiles = messages.length ? await list(`${buildGmailQuery(query)} has:attachment`.trim()) : {};
      const ids = new Set(recordsOf(withFiles.messages).map(({ id }) => id));
      // The flag is only ever set to true. A message without files has no such field.
      for (const message of messages) if (ids.has(message.id)) message.hasAttachments = true;
      return { provider, messages, ...(textOf(listing.nextPageToken) && { more: MORE_FOUND }) };
    },
    async read(query) {
      const address = messageUrl(MESSAGES, query);
      const message = await call(`${address}?format=full`);
      const payload = fieldsOf(message.payload);
      const { stripHtml } = await import("../strip-html.ts");
      const text = await wordsOfMail(bodyIn(payload, "text/plain"), bodyIn(payload, "text/html"), stripHtml);
      const [cc, bcc, replyTo] = ["cc", "bcc", "reply-to"].map((name) => headerOf(payload, name));
      // `part` is Gmail's own record, which `attachment` needs for loading the content but the
      // reader of a mail does not.
      const attachments = attachmentsIn(payload).map(({ part: _part, ...entry }) => entry);
      // The walk begins at the message itself, so a mail that is nothing but an invitation is
      // found too.
      const event = partsIn(payload).find(({ mimeType }) => mimeType === INVITATION_TYPE);
      const invitation = event && { invitation: readInvitation(await contentOf(address, event)) };
      const unsubscribe = wayOutOf(headerOf(payload, "list-unsubscribe"));
      const found = { cc, ...(bcc && { bcc }), replyTo, text, ...invitation };
      const more = { ...(unsubscribe && { unsubscribe }), attachments };
      return { provider, message: { ...envelopeOf(message), ...found, ...more } };
    },
    async attachment(query) {
      const address = messageUrl(MESSAGES, query);
      // The list is built just as in `read`, so the name asked for is compared with the names
      // given there.
      const attachments = attachmentsIn(fieldsOf((await call(`${address}?format=full`)).payload));
      const found = attachments.find(({ filename }) => isSameName(filename, query.filename));
      if (!found) throw attachmentMissing(query.filename, attachments);
      const { part, filename, contentType } = found;
      const content = await contentOf(address, part);
      return { filename, contentType, size: content.length, content };
    },
    async source(query) {
      const { raw } = await call(`${messageUrl(MESSAGES, query)}?format=raw`);
      return Buffer.from(textOf(raw), "base64url");
    },
    async send(mail) {
      const { repliesTo } = mail;
      // Without a mail to answer this stays undefined, no request is made, and neither a thread
      // nor a `threadId` is passed on below.
      const answered =
        repliesTo && (await call(`${messageUrl(MESSAGES, { id: repliesTo.uid })}?${THREADING}`));
      const header = (name: string) => headerOf(fieldsOf(answered?.payload), name);
      const thread = answered && threadAfter(header("message-id"), header("references"));
      const raw = (await composeMail(compositionOf(sender, mail, thread))).toString("base64url");
      // Gmail files the reply by `threadId`, while other mail programs go by the headers within
      // the mail.
      const message = { raw, ...(answered && { threadId: textOf(answered.threadId) }) };
      const { id } = await call(`${MESSAGES}/send`, message);
      return { provider, id: textOf(id) || null };
    },
  };
}

/**
 * Unread mail from "Ann Lee" since the start of 2026 in UTC becomes `is:unread from:(Ann Lee)
 * after:1767225600`. Terms that are not asked for are falsy and drop out. `text` goes in as it
 * stands, so Gmail's search operators work in it.
 */
function buildGmailQuery({ unread, since, before, from, subject, text }: MailQuery): string {
  // Gmail reads a bare number here as whole seconds, so the milliseconds of a date are cut off.
  const dates = Object.entries({ after: since, before }).map(
    ([name, date]) => date && `${name}:${Math.floor(date.getTime() / 1000)}`,
  );
  const terms = [unread && "is:unread", termIn("from", from), termIn("subject", subject), ...dates, text];
  return terms.filter(Boolean).join(" ");
}

/** Without brackets only the first word counts for the field, and the others are looked for anywhere. */
function termIn(field: string, value: string): string {
  // Brackets and quotes would break the group built below, so they become spaces. A value with
  // nothing else in it gives an empty term.
  const words = value.replace(/[()"]/g, " ").split(/\s+/).filter(Boolean);
  return words.length > 1
    ? `${field}:(${words.join(" ")})`
    : words.map((word) => `${field}:${word}`).join("");
}

/**
 * Names are compared without regard to case, but only the mail's side is lowered, so the caller
 * has to pass lower case. Of several headers with one name the last counts.
 */
function headerOf(part: LooseRecord, lowerCaseName: string): string {
  return textOf(
    recordsOf(part.headers).findLast(({ name }) => textOf(name).toLowerCase() === lowerCaseName)?.value,
  );
}

/**
 * Serves `metadata` and `full` answers alike, as both carry the headers in `payload`. If the
 * `Date` header gives no time, `internalDate` steps in, which Gmail sends as a string of
 * milliseconds.
 */
function envelopeOf(message: LooseRecord) {
  const header = (name: string) => headerOf(fieldsOf(message.payload), name);
  return {
    ...{ id: textOf(message.id), threadId: textOf(message.threadId) },
    ...{ subject: header("subject"), from: header("from"), to: header("to") },
    date: mailTime(header("date")) || mailTime(new Date(Number(message.internalDate))),
    snippet: textOf(message.snippet),
  };
}

/**
 * A part comes before those inside it, and siblings keep their order, on which the order of the
 * attachments rests.
 */
const partsIn = (part: LooseRecord): LooseRecord[] => [part, ...recordsOf(part.parts).flatMap(partsIn)];

/** The parts with content of their own that are no body, in the order of the message. */
function attachmentsIn(payload: LooseRecord): (AttachmentEntry & { part: LooseRecord })[] {
  const nameOf = createAttachmentNames();
  return partsIn(payload)
    .filter(({ filename, body }) => filename || fieldsOf(body).attachmentId)
    .map((part) => {
      const contentType = textOf(part.mimeType);
      // A missing size would be NaN, and counts as 0.
      const size = Number(fieldsOf(part.body).size) || 0;
      return { filename: nameOf(textOf(part.filename), contentType), contentType, size, part };
    });
}

/** The first part of that type which has content, depth first. */
function bodyIn(part: LooseRecord, mimeType: string): string {
  // Content that Gmail holds apart has an `attachmentId` and no `data` here, so such a part is
  // passed over as a body.
  const data = textOf(fieldsOf(part.body).data);
  // It may come as UTF-8 under its sender's charset, and "×" would pass for a Chinese character.
  if (part.mimeType === mimeType && data)
    return decodeMail(Buffer.from(data, "base64url"), ["charset=utf-8", headerOf(part, "content-type")]);
  // An empty result lets the next sibling have its turn, and without any body the answer is an
  // empty string.
  const bodies = recordsOf(part.parts).map((inner) => bodyIn(inner, mimeType));
  return bodies.find(Boolean) ?? "";
}
