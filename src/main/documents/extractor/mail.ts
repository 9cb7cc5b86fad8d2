/*
 * Turns a saved mail, in the plain or the Outlook format, into text for reading, into files in a
 * folder, or into parts for a page. Both parsers answer the same Mail, so the rest needn't know
 * the format. For reading, attachments are written to a temporary folder and handed to the `read`
 * function that the caller passes in, which may come back here for a mail within a mail; the depth
 * is counted along. For a page, private signs mark the pictures' places, and an attachment's
 * position in the list ties its mark, width and file together.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import type { FormatCallback } from "html-to-text";
import type { AttachmentStream, Headers, MessageText } from "mailparser";
import { spellCorrespondents } from "../../../shared/addresses/index.ts";
import { mailTime } from "../../../shared/calendar/index.ts";
import { decodeText } from "../../../shared/charsets/index.ts";
import { mailAsRead } from "../../../shared/html-order/index.ts";
import { blockDirections, directionOf } from "../../../shared/text-direction/index.ts";
import { decodePercents, textOf } from "../../../shared/values/index.ts";
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { saveAttached } from "../../base/attached-files.ts";
import { isLetterInText, wordsOfMail } from "../../base/mail-words.ts";
import { SMALL_FORMATTERS, SMALL_SELECTORS } from "../../base/small-signs.ts";
import { documentFormatOf } from "../document-format.ts";
import { joinParts, ourWords } from "./markdown.ts";
import { LAST_START_SECONDS, type Reading } from "./reading.ts";
import { unclearNumbersNote } from "./seen-numbers.ts";

/**
 * Counted after repeated pictures are dropped. Those beyond it are only told as a number;
 * saveAttachments has no such limit.
 */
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
  /** By which the HTML says where that is. */
  readonly id?: string;
}

/**
 * What both parsers answer. A mail without HTML has an empty `html`, and one without a plain part
 * an undefined `text`.
 */
interface Mail {
  readonly fields: Readonly<Record<string, string | undefined>>;
  readonly text: string | undefined;
  readonly html: string;
  readonly attachments: readonly Attached[];
  /** The names of those that it doesn't hold, as a link to a shared file, or whose place in it is damaged. */
  readonly missing?: readonly string[];
}

/** Stands in a text for the attachment with this number. Of the signs for private use, mails have only others, as for bullets. */
const markOf = (position: number) => String.fromCodePoint(0xf0000 + position);
/**
 * Must cover what markOf gives: position 0 is U+F0000, position 5 is U+F0005.
 */
const MARKS = /[\u{f0000}-\u{ffffd}]/gu;

/** The converter would write them in capitals. */
const HEADINGS = ["h1", "h2", "h3", "h4", "h5", "h6"];

/**
 * Gets the depth of the file it reads, one more than that of the mail around it. It may throw:
 * readAttachment turns that into a reason.
 */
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
  // No markOf is passed, so the parser writes no marks into the text.
  const { attachments, missing = [] } = await parserFor(filePath)(await readFile(filePath));
  await mkdir(folder, { recursive: true });
  const saved: string[] = [];
  for (const { name, content } of attachments) saved.push(await saveAttached(folder, name, content));
  return { saved, ...(missing.length > 0 && { notInMail: missing }) };
}

/**
 * For a page that shows it, as `html`, or in plain words as `body`. The `pictures` are saved in the folder, and the `mark` of each stands
 * in its place, unless the HTML says by its `id` where that is.
 */
export async function partsOfMail(filePath: string, folder: string) {
  // Only parseMail uses markOf, for inline pictures between pieces of text. In an Outlook message
  // a place is known only by the id in the HTML.
  const mail = await parserFor(filePath)(await readFile(filePath), markOf);
  const { fields, text, html, attachments, missing = [] } = mail;
  // Filled while textOfHtml runs, so it may be read only after that. A key says that the HTML
  // shows the picture, even where its width is 0 because none, or one like 50%, is given.
  const widths = new Map<number, number>();
  const markPicture: FormatCallback = ({ attribs }, _walk, builder) => {
    const id = decodePercents(textOf(attribs?.src)).replace(/^cid:/i, "");
    const position = attachments.findIndex((one) => one.id === id);
    // A picture that the mail doesn't hold, such as one on the web, leaves nothing in the text.
    if (position < 0) return;
    widths.set(position, Number(attribs?.width) || 0);
    builder.addInline(markOf(position));
  };
  // The check of `id` matters: an empty one would be found in any HTML.
  const named = attachments
    .filter(({ id }, position) => (id && html.includes(id)) || html.includes(markOf(position)))
    .map(({ name, id = "" }) => `image ${name} cid ${id}`)
    .join(" ");
  // Outlook writes empty paragraphs between others, which have a line between them already.
  const shown = (await textOfHtml(html, markPicture)).replace(/\n(?:[^\S\n]*\n){2,}/g, "\n\n");
  // The HTML is converted already, marks included, so the callback hands over that result instead
  // of converting it again without them.
  const words = await wordsOfMail(text, html, async () => shown, named);
  // One that the HTML shows may also stand between the pieces of the text.
  let body = words.replace(MARKS, (mark, place) => (words.indexOf(mark) === place ? mark : "")).trim();
  const others: string[] = [];
  const pictures: { name: string; file: string; id: string; mark: string; width: number }[] = [];
  // Runs over the whole list, unfiltered, because the position must be the one that the mark was
  // made from.
  for (const [position, { name, content, isShown, id = "" }] of attachments.entries()) {
    const mark = markOf(position);
    const isPlaced = body.includes(mark);
    const isInHtml = widths.has(position) || html.includes(mark);
    // Neither shown nor placed anywhere, it is a plain attachment: only its name is answered, and
    // nothing is saved.
    if (!isShown && !isPlaced && !isInHtml) {
      others.push(name);
      continue;
    }
    // A picture without a place goes to the end, so that each one in `pictures` has its mark in
    // the body.
    if (!isPlaced) body += `\n\n${mark}`;
    const file = await saveAttached(folder, name, content);
    pictures.push({ name, file, id, mark, width: widths.get(position) ?? 0 });
  }
  // The plain text goes before the HTML where there is no HTML, or where the letter itself stands
  // in the text.
  const isLetter = text && (!html || isLetterInText(text, shown, named));
  return {
    ...{ fields, body, html: (isLetter ? textAsHtml(text) : "") + html },
    ...{ attachments: [...others, ...missing], pictures },
  };
}

/** Line by line as it is written, since blanks may set columns. What it quotes is grey. */
function textAsHtml(text: string): string {
  // Blank lines at the start and white space at the end go; blanks that indent the first written
  // line stay, as they may set a column.
  const lines = text
    .replace(/^(?:[^\S\n]*\n)+/, "")
    .trimEnd()
    .split(/\r?\n/);
  const directions = blockDirections(directionOf(text), lines);
  const written = lines.map((line, place) => {
    const colour = line.startsWith(">") ? "; color: #5b6573" : "";
    // Control signs except the tab become blanks. The marks are private signs, not control signs,
    // and pass through. An empty line gets a <br>, as an empty div would have no height.
    return `<div dir="${directions[place]}" style="white-space: pre-wrap${colour}">${escapeXml(line.replace(/(?!\t)\p{Cc}/gu, " ")) || "<br>"}</div>`;
  });
  return written.join("");
}

type Parse = (source: Buffer, markPicture?: typeof markOf) => Promise<Mail>;

/**
 * Whatever isn't a compound file is parsed as a plain mail.
 */
const parserFor = (filePath: string): Parse =>
  documentFormatOf(filePath) === "compound" ? parseOutlookMessage : parseMail;

async function parseOutlookMessage(bytes: Buffer): Promise<Mail> {
  const { default: library } = await import("@kenjiuno/msgreader");
  // Depending on how the module is loaded, the class is the default export or lies one `default`
  // deeper.
  const MsgReader = "default" in library ? (library.default as typeof library) : library;
  // A Buffer may be a view into a larger block of memory. Without its offset and length the reader
  // would start at that block's first byte.
  const reader = new MsgReader(new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  const found = reader.getFileData();
  // A recipient of no stated kind counts as "to". The SMTP address goes first, since `email` may
  // hold an internal Exchange name instead.
  const people = (kind: string) =>
    spellCorrespondents(
      (found.recipients ?? [])
        .filter(({ recipType = "to" }) => recipType === kind)
        .map(({ name = "", smtpAddress, email = "" }) => ({ name, address: smtpAddress ?? email })),
    );
  // From the most direct source to the least: the bytes, the decoded string, then the HTML wrapped
  // in rich text. An empty `bodyHtml` still counts as found, so the rich text isn't tried then.
  const html = found.html
    ? decodeText(Buffer.from(found.html))
    : (found.bodyHtml ?? (await htmlInOutlookText(found.compressedRtf)));
  const fields = {
    From: spellCorrespondents([
      { name: found.senderName ?? "", address: found.senderSmtpAddress ?? found.senderEmail ?? "" },
    ]),
    To: people("to"),
    Cc: people("cc"),
    Date: mailTime(found.messageDeliveryTime ?? found.clientSubmitTime),
    Subject: found.subject,
  };
  const attachments: Attached[] = [];
  const missing: string[] = [];
  // The try is within the loop, so that a damaged attachment costs only itself and is told by
  // name.
  for (const attachment of found.attachments ?? [])
    try {
      const { fileName, content } = reader.getAttachment(attachment);
      // Outlook hides from its list of attachments those that the body shows, so hidden means
      // shown here.
      const { attachmentHidden: isShown, pidContentId: id } = attachment;
      attachments.push({ name: fileName, content, isShown, id });
    } catch {
      missing.push(attachment.fileName ?? attachment.name ?? "attachment");
    }
  return { fields, text: found.body, html, attachments, missing };
}

async function htmlInOutlookText(compressed: Uint8Array | undefined): Promise<string> {
  if (!compressed) return "";
  const [{ default: library }, { htmlInRichText }] = await Promise.all([
    import("@kenjiuno/decompressrtf"),
    import("./rich-text.ts"),
  ]);
  try {
    // Latin-1 gives one character for each byte, so no byte is lost before the rich text's own
    // escapes are decoded.
    return htmlInRichText(Buffer.from(library.decompressRTF([...compressed])).toString("latin1"));
  } catch {
    // The text part has its words too.
    return "";
  }
}

/** The converter gives up on markup that is nested too deeply. */
async function textOfHtml(html: string, showPicture?: FormatCallback): Promise<string> {
  const { convert } = await import("html-to-text");
  const selectors = [
    { selector: "a", options: { hideLinkHrefIfSameAsText: true } },
    { selector: "img", format: showPicture ? "picture" : "skip" },
    { selector: "table", format: "dataTable", options: { uppercaseHeaderCells: false } },
    ...HEADINGS.map((selector) => ({ selector, options: { uppercase: false } })),
    ...SMALL_SELECTORS,
  ];
  const formatters = { ...SMALL_FORMATTERS, ...(showPicture && { picture: showPicture }) };
  try {
    // Without this the converter would break lines at 80 characters.
    return convert(html, { wordwrap: false, selectors, formatters });
  } catch {
    // Only the tags are cut: entities such as &amp; stay as they are written.
    return html.replace(/<[^<>]*>/g, "");
  }
}

async function parseMail(source: Buffer, markPicture?: typeof markOf): Promise<Mail> {
  const { correspondentsIn, createMailParser, writeInPlace } = await import("../../base/mail-parser.ts");
  // Only a caller that wants marks, as partsOfMail does, has plain text written as HTML by
  // textAsHtml.
  const parser = createMailParser(markPicture && textAsHtml);
  let headers: Headers = new Map();
  // Listens before the source is handed over, so that the event can't be missed.
  parser.once("headers", (read: Headers) => {
    headers = read;
  });
  parser.end(source);
  let words: MessageText | undefined;
  const attachments: Attached[] = [];
  // The parser waits at each attachment until its content is read and it is released. Leaving out
  // either would stall the loop.
  for await (const part of parser as AsyncIterable<AttachmentStream | MessageText>) {
    if (part.type === "text") {
      words = part;
      continue;
    }
    const { filename, contentType, contentDisposition, related: isShown, cid: id } = part;
    const isPicture = contentType.startsWith("image/");
    // The length is the position that this attachment is about to get, so the mark must be made
    // before the push.
    if (markPicture && isPicture && !isShown && contentDisposition === "inline")
      writeInPlace(parser, part, markPicture(attachments.length));
    const content = await buffer(part.content as Readable);
    // A nameless picture is called after its type: image/png becomes image.png. Other types stay
    // as they are.
    const name = filename ?? (isPicture ? contentType.replace("/", ".") : contentType);
    attachments.push({ name, content, isShown, id });
    part.release?.();
  }
  const spelled = (name: string) => correspondentsIn(headers, name);
  // Only a date that could be parsed is a Date; otherwise the header's own text is told.
  const date = headers.get("date");
  return {
    fields: {
      ...{ From: spelled("from"), To: spelled("to"), Cc: spelled("cc") },
      Date: date instanceof Date ? mailTime(date) : textOf(date),
      Subject: textOf(headers.get("subject")),
    },
    text: words?.text,
    html: words?.html || "",
    attachments,
  };
}

async function mailText(
  { fields, text, html, attachments: all, missing = [] }: Mail,
  depth: number,
  read: ReadFile,
): Promise<Reading> {
  // Fields that are missing or blank get no line.
  const head = Object.entries(fields).flatMap(([name, value]) => (value?.trim() ? `${name}: ${value}` : []));
  const { text: words, unclear } = mailAsRead((await wordsOfMail(text, html, textOfHtml)).trim(), html);
  // Each answer brings the sender's logo once more.
  const attachments = all.filter(
    ({ content, isShown }, position) =>
      !isShown || position === all.findIndex((other) => Buffer.compare(other.content, content) === 0),
  );
  const unread: string[] = [];
  const sections: string[] = [];
  // A folder for this mail alone, removed in the `finally` even when a write fails.
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-mail-"));
  try {
    for (const [position, { name, content, isShown }] of attachments.slice(0, MAX_ATTACHMENTS).entries()) {
      // Named by number, since a name from the mail may hold a slash or occur twice. The real name
      // appears only in the headings and notes.
      const file = path.join(folder, `${position + 1}`);
      await writeFile(file, content);
      const reading = await readAttachment(file, depth, read);
      // A picture within the text that yields no words gets one short line and isn't reported as
      // unread. Where the mail has no words of its own, the picture may be the whole message, so
      // it is treated as an attachment.
      if (isShown && words && !reading.text) {
        sections.push(ourWords(`[Picture, not read: ${name}]`));
        continue;
      }
      // A reading may have both text and an unread part: then the text is kept, and the rest is
      // reported with the attachment's name.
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
  // With 53 attachments this is 3; at 50 or fewer it isn't above 0, and nothing is said.
  const left = attachments.length - MAX_ATTACHMENTS;
  if (left > 0) unread.push(`${left} more attachments`);
  return {
    text: joinParts([unclearNumbersNote(unclear), head.join("\n"), words, ...sections]),
    unread: unread.join("; "),
  };
}

async function readAttachment(file: string, depth: number, read: ReadFile): Promise<Reading> {
  // If the outermost mail has depth 0, the mails within it have 1, 2 and 3, and the attachments of
  // the one at 3 stay unread.
  if (depth >= MAX_DEPTH) return { text: "", unread: "it lies too deep" };
  // Counts from the start of the process, not of this mail, so that all files share the time. A
  // reading that has begun isn't stopped.
  if (process.uptime() > LAST_START_SECONDS) return { text: "", unread: "there was no time left for it" };
  try {
    // The await keeps a failed reading within this try; a bare return would pass the rejection on
    // and end the whole mail.
    return await read(file, depth + 1);
  } catch (error) {
    return { text: "", unread: error instanceof Error ? error.message : String(error) };
  }
}
