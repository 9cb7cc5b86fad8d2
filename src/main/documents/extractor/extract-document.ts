/*
 * The extraction script: a path in, a JSON object out, and with several paths a line for each, which then names its
 * file. It runs as a child, since a stranger's file may hang or crash a reader.
 *
 * With `--text` first it prints the texts as they are, since a pager and `grep` take JSON for one line. How many words a Word
 * file has goes to standard error, since whoever counts them pipes the text on, with all that no reader would count. So does the
 * encoding of a text that is no UTF-8, which a script that changes the file has to keep.
 *
 * With `--own-words` first it leaves out what we write for the reader, such as notes, so that files can be compared.
 *
 * With `--to-judge` first it leaves out what tells how far to trust the text, so that a little room holds more of it.
 *
 * With `--for-user` first it writes the parts of a document as the user knows them, to compare it with what it was.
 *
 * `--contents FILE` answers in `text`, as JSON, what a file holds, without its words. `--packed ARCHIVE` does so with the texts of the
 * files in it.
 *
 * `--jpeg PHOTO` prints a phone's photo as a JPEG. `--attachments FOLDER MAIL` saves what came with a mail, and answers where.
 * `--mail FOLDER MAIL` answers its parts, and saves the pictures that stand in its text.
 *
 * `--words RESOLUTION SECONDS PICTURE…` answers where each word stands in a picture, by how many degrees one has to be turned whose words
 * don't stand upright, and null for one that is not read by then.
 * `--turns SECONDS PICTURE…` answers by how many degrees each has to be turned for its text to stand upright, and null where that is not
 * found by then.
 */

import { readFile } from "node:fs/promises";
import path from "node:path";
import { documentFormatOf, isPicture } from "../document-format.ts";
import { DUE_VARIABLE } from "../scan-progress.ts";
import { leaveOutAdvice, leaveOutOurWords, writeForUser } from "./markdown.ts";
import type { PackedText } from "./packed-files.ts";
import { readDocument, UnsupportedFile } from "./read-document.ts";
import { LAST_END_SECONDS, type WordCount } from "./reading.ts";
import { sideBySide } from "./side-by-side.ts";

const FILES_AT_ONCE = 4;
/** In which a packed scan tells what was read of it in time. */
const SECONDS_TO_TELL = 0.5;

/** `unread` names parts that could not be read, or not with certainty. */
type Answer =
  { ok: true; text: string; unread?: string; isUnreadTyped?: boolean } | { ok: false; error: string };

async function extract(filePath: string): Promise<Answer> {
  try {
    const { text, unread, isUnreadTyped, words, encoding } = await readDocument(filePath);
    if (isPlain && words) console.error(wordsLine(filePath, words));
    if (isPlain && encoding)
      console.error(
        `[${path.basename(filePath)} is written in ${encoding}, not in UTF-8: keep that when you change it]`,
      );
    return {
      ok: true,
      text: text.trim(),
      ...(unread && { unread, ...(isUnreadTyped && { isUnreadTyped }) }),
    };
  } catch (error) {
    if (error instanceof UnsupportedFile)
      return { ok: false, error: `UNSUPPORTED:${path.extname(filePath).toLowerCase()}` };
    return {
      ok: false,
      error: error instanceof Error ? `${error.name}: ${error.message}` : `Error: ${error}`,
    };
  }
}

/** Says where it is printed: who looks for it in a pipe would take 0 for the count. */
const wordsLine = (file: string, { all, inNotes }: WordCount): string =>
  `[stderr: ${path.basename(file)} has ${all} words as Word counts them, without deleted ones${inNotes ? `, ${inNotes} of them in notes` : ""}]`;

const UNKNOWN =
  "[Its content is not known. Look at it if you can see pictures, or ask for its text. A clearer photo helps only with print in Latin, Chinese or Arabic letters.]";

/** What is missing comes first, where a reader of the beginning sees it. */
function asText(answer: Answer): string {
  if (!answer.ok) return `[Not read: ${answer.error}]`;
  if (!answer.unread) return answer.text || "[No text found]";
  return `[Not recognised with certainty: ${answer.unread}]\n\n${answer.text || UNKNOWN}`;
}

// Libraries print their warnings, and standard output is for the answer alone.
console.log = console.error;
// The drawing library would read every font of the machine, and only pages without text are drawn.
process.env.DISABLE_SYSTEM_FONTS_LOAD = "1";
// A scan takes minutes, and nobody reads the answer once the caller has crashed.
const caller = process.ppid;
setInterval(() => process.ppid === caller || process.exit(1), 1000).unref();
// Whoever reads it, such as `head`, has enough.
process.stdout.on("error", () => process.exit(0));
const write = (text: string) => new Promise((resolve) => process.stdout.write(text, resolve));
const print = (answer: unknown) => write(`${JSON.stringify(answer)}\n`);
if (process.argv[2] === "--attachments") {
  const [folder = "", mail = ""] = process.argv.slice(3);
  const { saveAttachments } = await import("./mail.ts");
  const answer = await saveAttachments(mail, path.resolve(folder)).then(
    (answer) => ({ ok: true, ...answer }),
    (error: unknown) => ({ ok: false, error: String(error) }),
  );
  await print(answer);
  process.exit(answer.ok ? 0 : 1);
}
if (process.argv[2] === "--mail") {
  const { partsOfMail } = await import("./mail.ts");
  const [folder = "", mail = ""] = process.argv.slice(3);
  await print(await partsOfMail(mail, folder));
  process.exit(0);
}
if (process.argv[2] === "--contents") {
  const { readContents } = await import("./contents.ts");
  await print({ ok: true, text: JSON.stringify(await readContents(process.argv[3] ?? "")) });
  process.exit(0);
}
if (process.argv[2] === "--packed") {
  const { lookIntoArchive } = await import("./packed-files.ts");
  leaveOutAdvice();
  const look = async (file: string): Promise<PackedText> => {
    // A short look has no time for pictures, packed or alone.
    if (isPicture(file) && process.env[DUE_VARIABLE]) return { text: "", isUnread: false };
    try {
      const { text, unread, isUnreadTyped = false } = await readDocument(file);
      return { text: text.trim(), isUnread: unread !== "" && !isUnreadTyped };
    } catch {
      return { text: null, isUnread: documentFormatOf(file) !== null };
    }
  };
  const lastSecond = LAST_END_SECONDS + SECONDS_TO_TELL;
  const answer = await lookIntoArchive(process.argv[3] ?? "", look, lastSecond).then(
    (files) => ({ ok: true, text: JSON.stringify(files) }),
    (error: unknown) => ({ ok: false, error: String(error) }),
  );
  await print(answer);
  process.exit(0);
}
if (process.argv[2] === "--jpeg") {
  const { phonePhotoToJpeg } = await import("./phone-photo.ts");
  const photo = await phonePhotoToJpeg(await readFile(process.argv[3] ?? ""));
  await new Promise((resolve) => process.stdout.write(photo, resolve));
  process.exit(0);
}
const files = process.argv.slice(2);
const isPlain = files[0] === "--text";
if (isPlain) files.shift();
if (files[0] === "--own-words") {
  leaveOutOurWords();
  files.shift();
}
if (files[0] === "--to-judge") {
  leaveOutAdvice();
  files.shift();
}
if (files[0] === "--for-user") {
  writeForUser();
  files.shift();
}
if (files[0] === "--words") {
  const { placeWords } = await import("./recognition.ts");
  for await (const words of placeWords(files.slice(3), Number(files[1]), Number(files[2])))
    await print(words);
  process.exit(0);
}
if (files[0] === "--turns") {
  const { turnsOf } = await import("./recognition.ts");
  for await (const turn of turnsOf(files.slice(2), Number(files[1]))) await print(turn);
  process.exit(0);
}
let hasRead = false;
if (files.length === 0) await print({ ok: false, error: "USAGE" });
const isOneOfMany = files.length > 1;
/** The recognition of a scan leaves room for others. An Office file may need the memory for itself. */
const mayBeScan = (file: string) => isPicture(file) || documentFormatOf(file) === "pdf";
const answers = sideBySide(
  files,
  FILES_AT_ONCE,
  async (file) => ({ file, ...(await extract(file)) }),
  mayBeScan,
);
for await (const { file, ...answer } of answers) {
  // Printed at once, so that a file which takes too long costs none of those before it.
  if (isPlain) await write(`${isOneOfMany ? `==> ${file} <==\n` : ""}${asText(answer)}\n`);
  else await print(isOneOfMany ? { file, ...answer } : answer);
  hasRead ||= answer.ok;
}
process.exit(hasRead ? 0 : 1);
