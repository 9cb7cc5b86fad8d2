import { buffer } from "node:stream/consumers";
import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../../shared/values/index.ts";
import { compositionOf } from "../composition.ts";
import type { MailExecutor, MailQuery, OutgoingMail } from "../types.ts";
import { type CallApi, messageUrl } from "./request.ts";

const MESSAGES = "https://gmail.googleapis.com/gmail/v1/users/me/messages";
const METADATA = `format=metadata${["Subject", "From", "To", "Date"].map((name) => `&metadataHeaders=${name}`).join("")}`;

export function gmailExecutor(address: string, call: CallApi): Omit<MailExecutor, "test"> {
  const provider = "gmail";
  return {
    async search(query) {
      const q = buildGmailQuery(query);
      const listing = await call(
        `${MESSAGES}?${new URLSearchParams({ maxResults: String(query.limit), ...(q && { q }) })}`,
      );
      const messages = [];
      for (const { id } of recordsOf(listing.messages).slice(0, query.limit))
        messages.push(envelopeOf(await call(`${messageUrl(MESSAGES, { id: textOf(id) })}?${METADATA}`)));
      return { provider, messages };
    },
    async read(query) {
      const message = await call(`${messageUrl(MESSAGES, query)}?format=full`);
      const payload = fieldsOf(message.payload);
      const text =
        bodyIn(payload, "text/plain") ||
        (await (await import("../strip-html.ts")).stripHtml(bodyIn(payload, "text/html")));
      return { provider, message: { ...envelopeOf(message), text } };
    },
    async send(mail) {
      const { id } = await call(`${MESSAGES}/send`, { raw: await buildMailRaw(address, mail) });
      return { provider, id: textOf(id) || null };
    },
  };
}

function buildGmailQuery({ unread, since, from, subject, text }: MailQuery): string {
  const after = since && `after:${Math.floor(since.getTime() / 1000)}`;
  return [unread && "is:unread", from && `from:${from}`, subject && `subject:${subject}`, after, text]
    .filter(Boolean)
    .join(" ");
}

function envelopeOf(message: LooseRecord) {
  const headers = new Map(
    recordsOf(fieldsOf(message.payload).headers).map(({ name, value }) => [
      textOf(name).toLowerCase(),
      value,
    ]),
  );
  const header = (name: string) => textOf(headers.get(name));
  return {
    ...{ id: textOf(message.id), threadId: textOf(message.threadId) },
    ...{ subject: header("subject"), from: header("from"), to: header("to"), date: header("date") },
    snippet: textOf(message.snippet),
  };
}

/** The first part of that type which has content, depth first. */
function bodyIn(part: LooseRecord, mimeType: string): string {
  const data = textOf(fieldsOf(part.body).data);
  if (part.mimeType === mimeType && data) return Buffer.from(data, "base64url").toString("utf8");
  const bodies = recordsOf(part.parts).map((inner) => bodyIn(inner, mimeType));
  return bodies.find(Boolean) ?? "";
}

/** This transport only composes. It keeps the Bcc header, from which Gmail takes those recipients. */
async function buildMailRaw(from: string, mail: OutgoingMail): Promise<string> {
  const { default: nodemailer } = await import("nodemailer");
  const composer = nodemailer.createTransport({ streamTransport: true, newline: "windows" });
  const { message } = await composer.sendMail(compositionOf(from, mail));
  return (Buffer.isBuffer(message) ? message : await buffer(message)).toString("base64url");
}
