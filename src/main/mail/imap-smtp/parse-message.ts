/*
 * Turns the raw stream of a mail into the fields that the rest of the mail code uses, or fetches a
 * single attachment from it. Both ways in pipe the source into a streaming parser and loop over
 * its parts as they arrive. An attachment has to be read to its end and released before the parser
 * goes on to the next part, so the work on a part is awaited inside the loop. Both ways also name
 * attachments through the same generator, so that a listed name can be asked for later.
 */
import { pipeline, type Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import type { AttachmentStream, HeaderLines, Headers, MailParser, MessageText } from "mailparser";
import { mailTime } from "../../../shared/calendar/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { correspondentsIn, createMailParser } from "../../base/mail-parser.ts";
import { wordsOfMail } from "../../base/mail-words.ts";
import { wayOutOf } from "../addresses.ts";
import { attachmentMissing, createAttachmentNames, isSameName } from "../attachments.ts";
import { INVITATION_TYPE, readInvitation } from "../invitation.ts";
import { stripHtml } from "../strip-html.ts";
import type { AttachmentEntry, FetchedAttachment } from "../types.ts";

/**
 * Bounds what is kept of an invitation or an enclosed mail. The check comes before a piece is
 * added, so the total can pass the limit by less than one piece: with 250 KiB held, a piece of 64
 * KiB is still kept whole, and the next one is not.
 */
const MAX_KEPT_BYTES = 256 * 1024;

/** Reads a message as it arrives. Attachments are counted and dropped, so a large one is never held in memory. */
export async function parseMessage(source: Readable) {
  const parser = parserOf(source);
  // The parser tells the headers by events, apart from the parts it yields, so the listeners must
  // be in place before the loop below starts. If the event never comes, the map stays empty and
  // the lookups give undefined.
  let headers: Headers = new Map();
  parser.once("headers", (read: Headers) => {
    headers = read;
  });
  let unsubscribe = "";
  parser.once("headerLines", (lines: HeaderLines) => {
    const { line = "" } = lines.find(({ key }) => key === "list-unsubscribe") ?? {};
    unsubscribe = wayOutOf(line);
  });
  const attachments: AttachmentEntry[] = [];
  let body: MessageText | undefined;
  let invitation = "";
  const enclosed: string[] = [];
  for await (const part of partsOf(parser)) {
    if (part.type === "text") {
      body = part;
      continue;
    }
    const pieces: Buffer[] = [];
    // The first calendar part that yields any text wins. A later one is still listed among the
    // attachments, but its bytes are not kept.
    const isInvitation = part.contentType === INVITATION_TYPE && !invitation;
    const isMail = part.contentType === "message/rfc822";
    attachments.push(await measure(part, isInvitation || isMail ? pieces : undefined));
    if (isInvitation) invitation = readInvitation(Buffer.concat(pieces));
    if (isMail)
      enclosed.push(...idsIn(/^message-id:.*(?:\r?\n[ \t].*)*/im.exec(String(Buffer.concat(pieces)))?.[0]));
  }

  const date = headers.get("date");
  const spelled = (name: string) => correspondentsIn(headers, name);
  const html = textOf(body?.html);
  const inReplyTo = textOf(headers.get("in-reply-to"));
  const references = [...idsIn(headers.get("references")), ...enclosed];
  return {
    date: mailTime(date instanceof Date ? date : undefined),
    subject: textOf(headers.get("subject")),
    ...{ from: spelled("from"), to: spelled("to"), cc: spelled("cc"), replyTo: spelled("reply-to") },
    // Only the copy of a mail that the user has sent has it.
    ...(headers.has("bcc") && { bcc: spelled("bcc") }),
    messageId: textOf(headers.get("message-id")),
    ...(inReplyTo && { inReplyTo }),
    // Also the mails that it encloses, as one that comes back does.
    ...(references.length > 0 && { references }),
    text: await wordsOfMail(body?.text, html, stripHtml),
    html,
    ...(invitation && { invitation }),
    ...(unsubscribe && { unsubscribe }),
    attachments,
  };
}

/** Reads the message up to the attachment of that name, and holds this one alone. */
export async function attachmentIn(source: Readable, wanted: string): Promise<FetchedAttachment> {
  const others: AttachmentEntry[] = [];
  for await (const part of partsOf(parserOf(source))) {
    if (part.type === "text") continue;
    if (!isSameName(part.filename, wanted)) {
      others.push(await measure(part));
      continue;
    }
    // The return below also closes the generator. That destroys the parser, and the pipeline then
    // destroys the source, so the rest of the message is not read.
    const content = await buffer(part.content as Readable);
    part.release?.();
    const { filename, contentType } = part;
    return { filename, contentType, size: content.length, content };
  }
  throw attachmentMissing(wanted, others);
}

/**
 * An array turns into text joined by commas, and the angle brackets mark the ids, so "<a@x>,<b@x>"
 * gives two of them. A missing header gives an empty list.
 */
const idsIn = (header: unknown): string[] => String(header ?? "").match(/<[^<>\s]+>/g) ?? [];

function parserOf(source: Readable): MailParser {
  const parser = createMailParser();
  // A failure of the source ends the parser with it, and is thrown by the loop over its parts.
  pipeline(source, parser, () => undefined);
  return parser;
}

async function* partsOf(parser: MailParser) {
  const nameOf = createAttachmentNames();
  for await (const part of parser as AsyncIterable<AttachmentStream | MessageText>) {
    if (part.type === "attachment") part.filename = nameOf(part.filename ?? "", part.contentType);
    yield part as MessageText | (AttachmentStream & { filename: string });
  }
}

/** Puts the beginning into `kept`. */
async function measure(
  { filename, contentType, content, release }: AttachmentStream & { filename: string },
  kept?: Buffer[],
) {
  let size = 0;
  // The loop runs to the end even when nothing is kept, since the parser waits for the content to
  // be consumed and the size has to count all of it.
  for await (const piece of content as Readable) {
    if (size < MAX_KEPT_BYTES) kept?.push(piece as Buffer);
    size += (piece as Buffer).length;
  }
  release?.();
  return { filename, contentType, size };
}
