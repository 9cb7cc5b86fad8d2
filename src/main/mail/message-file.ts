import { Readable } from "node:stream";
import type { FetchedAttachment } from "./types.ts";

const END_OF_HEAD = "\r\n\r\n";

/** As mail programs save and open it, with the name of its subject. */
export async function messageAsFile(content: Buffer): Promise<FetchedAttachment> {
  const { parseMessage } = await import("./imap-smtp/parse-message.ts");
  const end = content.indexOf(END_OF_HEAD);
  const head = end < 0 ? content : content.subarray(0, end + END_OF_HEAD.length);
  const { subject } = await parseMessage(Readable.from([head]));
  // "Re: Rent 5/2027" would be the file "2027" in a folder.
  const name = subject.replace(/[\\/:\s]+/g, " ").trim() || "mail";
  return { filename: `${name}.eml`, contentType: "message/rfc822", size: content.length, content };
}
