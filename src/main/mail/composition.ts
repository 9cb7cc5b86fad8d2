import { readFile } from "node:fs/promises";
import { buffer } from "node:stream/consumers";
import type { SendMailOptions } from "nodemailer";
import type { Correspondent } from "../../shared/addresses/index.ts";
import { withTextsInOrder } from "../../shared/calendar/index.ts";
import { decodeText } from "../../shared/charsets/index.ts";
import { withOrderInHtml } from "../../shared/html-order/index.ts";
import { directionOfLine, directionOfPart, withOrderSigns } from "../../shared/text-direction/index.ts";
import { escapeXml } from "../../shared/xml-text/index.ts";
import { invitationType } from "./invitation.ts";
import type { MailAttachment, OutgoingMail, Thread } from "./types.ts";

/** Servers and filters distrust a message that names nobody. */
const NOBODY_NAMED = "undisclosed-recipients:;";

/** The message as the mail library takes it. The library reads most files from disk while it sends. */
export function compositionOf(
  from: Correspondent,
  mail: OutgoingMail,
  thread?: Thread | null,
): SendMailOptions {
  const { to, cc, bcc, subject, text, html } = mail;
  return {
    ...{ from, to: to.length + cc.length > 0 ? to : NOBODY_NAMED, cc, bcc, subject },
    ...thread,
    ...(text && { text }),
    ...(html && { html }),
    attachments: mail.attachments.map(({ path, filename, contentId: cid, calendar, content }) => ({
      ...(content === undefined ? { path } : { content }),
      filename,
      ...(cid && { cid }),
      ...(calendar?.method && { contentType: invitationType(calendar) }),
    })),
    disableUrlAccess: true,
  };
}

/**
 * As its card shows it: programs that know nothing but its signs would turn the numbers of an Arabic text. An answer keeps the
 * subject, by which some providers find its thread.
 */
export async function inWrittenOrder(mail: OutgoingMail): Promise<OutgoingMail> {
  const text = withOrderSigns(mail.text);
  return {
    ...mail,
    subject: mail.repliesTo
      ? mail.subject
      : withOrderSigns(mail.subject, directionOfPart(mail.subject, mail.text)),
    text,
    html: mail.html ? withOrderInHtml(mail.html, mail.text) : pageFromRight(text),
    attachments: await Promise.all(mail.attachments.map(withEntriesInOrder)),
  };
}

const WEB_ADDRESS = /(https?:\/\/[^\s<>"،؛؟]*[^\s<>"،؛؟.,:;!?)])/i;

/**
 * Many programs show a text without markup from the left, whatever its words, and an Arabic line with an English word would be read
 * in a wrong order. Empty for a text that runs from there. Each line of `text` begins with the sign that it needs.
 */
function pageFromRight(text: string): string {
  const around = directionOfPart(text, text);
  if (around === "ltr") return "";
  const lines = text.split("\n").map((line) => {
    const words = line
      // Blanks may set columns, and a page shows only one of several.
      .replace(/^ | (?= )/g, "\u00a0")
      .split(WEB_ADDRESS)
      .map((part) => escapeXml(part))
      .map((part, index) => (index % 2 ? `<a href="${part}">${part}</a>` : part));
    // A telephone number alone stands where the lines around it do.
    const isForeign = /\p{L}/u.test(line) && directionOfLine(around, line) === "ltr";
    return `<div${isForeign ? ' dir="ltr"' : ""}>${words.join("") || "<br>"}</div>`;
  });
  return `<div dir="rtl" style="font-family: Arial, sans-serif">\n${lines.join("\n")}\n</div>`;
}

/** Of an invitation or a contact. Any other file goes out as it is. */
async function withEntriesInOrder(file: MailAttachment): Promise<MailAttachment> {
  if (!file.calendar && !/\.vcf$/i.test(file.path)) return file;
  const written = decodeText(await readFile(file.path));
  const content = withTextsInOrder(written);
  return content === written ? file : { ...file, content };
}

/**
 * Whoever writes the HTML places an attached picture by its file name, as in `cid:winter.jpg`. Mail programs find it by a
 * content id, in which not all signs of a name may stand.
 */
export function placePictures(html: string, files: readonly MailAttachment[]) {
  let placed = html;
  const attachments = files.map((file, index) => {
    const contentId = `picture-${index + 1}@mail`;
    const before = placed;
    for (const name of [file.filename, encodeURI(file.filename), encodeURIComponent(file.filename)])
      placed = placed.replaceAll(`cid:${name}`, `cid:${contentId}`);
    return placed === before ? file : { ...file, contentId };
  });
  return { html: placed, attachments };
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
