import { isAscii, isUtf8 } from "node:buffer";
import { buffer } from "node:stream/consumers";
import { decodeAsDeclared } from "../../../shared/charsets/index.ts";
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
  const terms = [unread && "is:unread", termIn("from", from), termIn("subject", subject), after, text];
  return terms.filter(Boolean).join(" ");
}

/** Without brackets only the first word counts for the field, and the others are looked for anywhere. */
function termIn(field: string, value: string): string {
  const words = value.replace(/[()"]/g, " ").split(/\s+/).filter(Boolean);
  return words.length > 1
    ? `${field}:(${words.join(" ")})`
    : words.map((word) => `${field}:${word}`).join("");
}

function headerOf(part: LooseRecord, lowerCaseName: string): string {
  return textOf(
    recordsOf(part.headers).findLast(({ name }) => textOf(name).toLowerCase() === lowerCaseName)?.value,
  );
}

function envelopeOf(message: LooseRecord) {
  const header = (name: string) => headerOf(fieldsOf(message.payload), name);
  return {
    ...{ id: textOf(message.id), threadId: textOf(message.threadId) },
    ...{ subject: header("subject"), from: header("from"), to: header("to"), date: header("date") },
    snippet: textOf(message.snippet),
  };
}

/** The first part of that type which has content, depth first. */
function bodyIn(part: LooseRecord, mimeType: string): string {
  const data = textOf(fieldsOf(part.body).data);
  if (part.mimeType === mimeType && data) return decodeBody(Buffer.from(data, "base64url"), part);
  const bodies = recordsOf(part.parts).map((inner) => bodyIn(inner, mimeType));
  return bodies.find(Boolean) ?? "";
}

/** A body may come as UTF-8 under its sender's charset. Plain ASCII proves nothing: ISO-2022-JP is written in it. */
function decodeBody(bytes: Buffer, part: LooseRecord): string {
  const isConverted = isUtf8(bytes) && !isAscii(bytes);
  return decodeAsDeclared(bytes, isConverted ? [] : [headerOf(part, "content-type")]);
}

/** This transport only composes. It keeps the Bcc header, from which Gmail takes those recipients. */
async function buildMailRaw(from: string, mail: OutgoingMail): Promise<string> {
  const { default: nodemailer } = await import("nodemailer");
  const composer = nodemailer.createTransport({ streamTransport: true, newline: "windows" });
  const { message } = await composer.sendMail(compositionOf(from, mail));
  return (Buffer.isBuffer(message) ? message : await buffer(message)).toString("base64url");
}
