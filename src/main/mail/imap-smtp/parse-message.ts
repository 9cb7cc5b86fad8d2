import { pipeline, type Readable } from "node:stream";
import { type AttachmentStream, type Headers, MailParser, type MessageText } from "mailparser";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { stripHtml } from "../strip-html.ts";

/** Reads a message as it arrives. Attachments are counted and dropped, so a large one is never held in memory. */
export async function parseMessage(source: Readable) {
  const parser = new MailParser({ skipHtmlToText: true, skipTextToHtml: true, skipTextLinks: true });
  let headers: Headers = new Map();
  parser.once("headers", (read: Headers) => {
    headers = read;
  });
  // A failure of the source ends the parser with it, and is thrown by the loop.
  pipeline(source, parser, () => undefined);

  const attachments: { filename: string; contentType: string; size: number }[] = [];
  let body: MessageText | undefined;
  for await (const part of parser as AsyncIterable<AttachmentStream | MessageText>) {
    if (part.type === "text") body = part;
    else attachments.push(await measure(part));
  }

  const date = headers.get("date");
  const spelled = (name: string) => [headers.get(name)].flat().map((one) => textOf(fieldsOf(one).text));
  const html = textOf(body?.html);
  return {
    date: (date instanceof Date && date.toJSON()) || "",
    subject: textOf(headers.get("subject")),
    from: spelled("from").join(", "),
    to: spelled("to").join(", "),
    messageId: textOf(headers.get("message-id")),
    text: body?.text || (await stripHtml(html)),
    html,
    attachments,
  };
}

async function measure(attachment: AttachmentStream) {
  let size = 0;
  for await (const piece of attachment.content as Readable) size += (piece as Buffer).length;
  attachment.release?.();
  return { filename: attachment.filename ?? "", contentType: attachment.contentType, size };
}
