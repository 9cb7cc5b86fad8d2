import { buffer } from "node:stream/consumers";
import type { SendMailOptions } from "nodemailer";
import type { OutgoingMail, Sender, Thread } from "./types.ts";

/** The message as the mail library takes it. The library reads the files from disk while it sends. */
export function compositionOf(from: Sender, mail: OutgoingMail, thread?: Thread | null): SendMailOptions {
  const { to, cc, bcc, subject, text, html } = mail;
  return {
    ...{ from, to, cc, bcc, subject },
    ...thread,
    ...(text && { text }),
    ...(html && { html }),
    attachments: mail.attachments.map(({ path, filename }) => ({ path, filename })),
    disableUrlAccess: true,
  };
}

/** This transport only composes. It keeps the Bcc header. */
export async function composeMail(composition: SendMailOptions): Promise<Buffer> {
  const { default: nodemailer } = await import("nodemailer");
  const composer = nodemailer.createTransport({ streamTransport: true, newline: "windows" });
  const { message } = await composer.sendMail(composition);
  return Buffer.isBuffer(message) ? message : buffer(message);
}

/** From the headers of the message that is answered. Null when it has no id to refer to. */
export function threadAfter(messageId: string, references: string): Thread | null {
  const id = messageId.trim();
  if (!id) return null;
  const earlier = references.match(/<[^<>\s]+>/g) ?? [];
  return { inReplyTo: id, references: [...earlier.filter((one) => one !== id), id] };
}
