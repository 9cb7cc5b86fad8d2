import type { SendMailOptions } from "nodemailer";
import type { OutgoingMail } from "./types.ts";

/** The message as the mail library takes it. The library reads the files from disk while it sends. */
export function compositionOf(from: string, mail: OutgoingMail): SendMailOptions {
  const { to, cc, bcc, subject, text, html } = mail;
  return {
    ...{ from, to, cc, bcc, subject },
    ...(text && { text }),
    ...(html && { html }),
    attachments: mail.attachments.map(({ path, filename }) => ({ path, filename })),
    disableUrlAccess: true,
  };
}
