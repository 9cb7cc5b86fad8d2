import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import type { AttachmentStream, Headers, MessageText } from "mailparser";
import { spellCorrespondents } from "../../../shared/addresses/index.ts";
import { mailTime } from "../../../shared/calendar/index.ts";
import { decodeText } from "../../../shared/charsets/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { saveAttached } from "../../base/attached-files.ts";
import { wordsOfMail } from "../../base/mail-words.ts";
import { SMALL_FORMATTERS, SMALL_SELECTORS } from "../../base/small-signs.ts";
import { documentFormatOf } from "../document-format.ts";
import { joinParts, ourWords } from "./markdown.ts";
import { LAST_START_SECONDS, type Reading } from "./reading.ts";

const MAX_ATTACHMENTS = 50;
/** A mail may hold a mail that holds a mail. */
const MAX_DEPTH = 3;

const MISSING =
  "[Not read: the mail does not hold this file, or only a damaged one. It may be a link to a shared file: ask the user for the file itself.]";

interface Attached {
  readonly name: string;
  readonly content: Uint8Array;
  /** Stands between the words: a pasted screenshot, or a logo. */
  readonly isShown?: boolean;
}

interface Mail {
  readonly fields: Readonly<Record<string, string | undefined>>;
  readonly body: string;
  readonly attachments: readonly Attached[];
  /** The names of those that it doesn't hold, as a link to a shared file, or whose place in it is damaged. */
  readonly missing?: readonly string[];
}

type ReadFile = (filePath: string, depth: number) => Promise<Reading>;

/** With the text of its attachments. */
export async function readMail(filePath: string, depth: number, read: ReadFile): Promise<Reading> {
  return await mailText(await parseMail(await readFile(filePath)), depth, read);
}

/** As Outlook saves a mail. */
export async function readOutlookMessage(filePath: string, depth: number, read: ReadFile): Promise<Reading> {
  return await mailText(await parseOutlookMessage(await readFile(filePath)), depth, read);
}

/** What came with a mail goes into a folder, under the names that are answered. */
export async function saveAttachments(filePath: string, folder: string) {
  const { attachments, missing = [] } = await parserFor(filePath)(await readFile(filePath));
  await mkdir(folder, { recursive: true });
  const saved: string[] = [];
  for (const { name, content } of attachments) saved.push(await saveAttached(folder, name, content));
  return { saved, ...(missing.length > 0 && { notInMail: missing }) };
}

/** For a page that shows it. `pictures` stand between its words, and so do logos. */
export async function partsOfMail(filePath: string) {
  const { fields, body, attachments, missing = [] } = await parserFor(filePath)(await readFile(filePath));
  const namesOf = (areShown: boolean) =>
    attachments.flatMap(({ name, isShown = false }) => (isShown === areShown ? name : []));
  return { fields, body, attachments: [...namesOf(false), ...missing], pictures: namesOf(true) };
}

const parserFor = (filePath: string) =>
  documentFormatOf(filePath) === "compound" ? parseOutlookMessage : parseMail;

async function parseOutlookMessage(bytes: Buffer): Promise<Mail> {
  const { default: library } = await import("@kenjiuno/msgreader");
  const MsgReader = "default" in library ? (library.default as typeof library) : library;
  const reader = new MsgReader(new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  const found = reader.getFileData();
  const people = (kind: string) =>
    spellCorrespondents(
      (found.recipients ?? [])
        .filter(({ recipType = "to" }) => recipType === kind)
        .map(({ name = "", smtpAddress, email = "" }) => ({ name, address: smtpAddress ?? email })),
    );
  const html = found.html ? decodeText(Buffer.from(found.html)) : (found.bodyHtml ?? "");
  const fields = {
    From: spellCorrespondents([
      { name: found.senderName ?? "", address: found.senderSmtpAddress ?? found.senderEmail ?? "" },
    ]),
    To: people("to"),
    Cc: people("cc"),
    Date: mailTime(found.messageDeliveryTime ?? found.clientSubmitTime),
    Subject: found.subject,
  };
  const body = await wordsOfMail(found.body, html, textOfHtml);
  const attachments: Attached[] = [];
  const missing: string[] = [];
  for (const attachment of found.attachments ?? [])
    try {
      const { fileName, content } = reader.getAttachment(attachment);
      attachments.push({ name: fileName, content, isShown: attachment.attachmentHidden });
    } catch {
      missing.push(attachment.fileName ?? attachment.name ?? "attachment");
    }
  return { fields, body, attachments, missing };
}

/** The converter gives up on markup that is nested too deeply. */
async function textOfHtml(html: string): Promise<string> {
  const { convert } = await import("html-to-text");
  const selectors = [
    { selector: "a", options: { hideLinkHrefIfSameAsText: true } },
    { selector: "img", format: "skip" },
    { selector: "table", format: "dataTable" },
    ...SMALL_SELECTORS,
  ];
  try {
    return convert(html, { wordwrap: false, selectors, formatters: SMALL_FORMATTERS });
  } catch {
    return html.replace(/<[^<>]*>/g, "");
  }
}

async function parseMail(source: Buffer): Promise<Mail> {
  const { correspondentsIn, createMailParser } = await import("../../base/mail-parser.ts");
  const parser = createMailParser();
  let headers: Headers = new Map();
  parser.once("headers", (read: Headers) => {
    headers = read;
  });
  parser.end(source);
  let words: MessageText | undefined;
  const attachments: Attached[] = [];
  for await (const part of parser as AsyncIterable<AttachmentStream | MessageText>) {
    if (part.type === "text") {
      words = part;
      continue;
    }
    const { filename, contentType, related: isShown } = part;
    const content = await buffer(part.content as Readable);
    attachments.push({ name: filename ?? contentType, content, isShown });
    part.release?.();
  }
  const spelled = (name: string) => correspondentsIn(headers, name);
  const date = headers.get("date");
  return {
    fields: {
      ...{ From: spelled("from"), To: spelled("to"), Cc: spelled("cc") },
      Date: date instanceof Date ? mailTime(date) : textOf(date),
      Subject: textOf(headers.get("subject")),
    },
    body: await wordsOfMail(words?.text, words?.html || "", textOfHtml),
    attachments,
  };
}

async function mailText(
  { fields, body, attachments: all, missing = [] }: Mail,
  depth: number,
  read: ReadFile,
): Promise<Reading> {
  const head = Object.entries(fields).flatMap(([name, value]) => (value?.trim() ? `${name}: ${value}` : []));
  const words = body.trim();
  // Each answer brings the sender's logo once more.
  const attachments = all.filter(
    ({ content, isShown }, position) =>
      !isShown || position === all.findIndex((other) => Buffer.compare(other.content, content) === 0),
  );
  const unread: string[] = [];
  const sections: string[] = [];
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-mail-"));
  try {
    for (const [position, { name, content, isShown }] of attachments.slice(0, MAX_ATTACHMENTS).entries()) {
      const file = path.join(folder, `${position + 1}`);
      await writeFile(file, content);
      const reading = await readAttachment(file, depth, read);
      if (isShown && words && !reading.text) {
        sections.push(ourWords(`[Picture, not read: ${name}]`));
        continue;
      }
      if (reading.unread) unread.push(`attachment ${name}: ${reading.unread}`);
      const text = reading.text || ourWords(`[Not read: ${reading.unread || "it holds no text"}]`);
      sections.push(joinParts([ourWords(`## Attachment: ${name} (${content.length} bytes)`), text]));
    }
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
  for (const name of missing) {
    unread.push(`attachment ${name}`);
    sections.push(joinParts([ourWords(`## Attachment: ${name}`), ourWords(MISSING)]));
  }
  const left = attachments.length - MAX_ATTACHMENTS;
  if (left > 0) unread.push(`${left} more attachments`);
  return { text: joinParts([head.join("\n"), words, ...sections]), unread: unread.join("; ") };
}

async function readAttachment(file: string, depth: number, read: ReadFile): Promise<Reading> {
  if (depth >= MAX_DEPTH) return { text: "", unread: "it lies too deep" };
  if (process.uptime() > LAST_START_SECONDS) return { text: "", unread: "there was no time left for it" };
  try {
    return await read(file, depth + 1);
  } catch (error) {
    return { text: "", unread: error instanceof Error ? error.message : String(error) };
  }
}
