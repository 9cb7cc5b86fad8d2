/*
 * The extraction script: a path in, a JSON object out, and with several paths a line for each, which then names its
 * file. It runs as a child, since a stranger's file may hang or crash a reader.
 *
 * With `--text` first it prints the texts as they are, since a pager and `grep` take JSON for one line.
 *
 * `--attachments FOLDER MAIL` saves what came with a mail, and answers where. `--words RESOLUTION PICTURE…` answers where
 * each word stands in a picture.
 */

import path from "node:path";
import { readDocument, UnsupportedFile } from "./read-document.ts";

/** `unread` names parts that are pictures whose characters could not be recognised with certainty. */
type Answer = { ok: true; text: string; unread?: string } | { ok: false; error: string };

async function extract(filePath: string): Promise<Answer> {
  try {
    const { text, unread } = await readDocument(filePath);
    return { ok: true, text: text.trim(), ...(unread && { unread }) };
  } catch (error) {
    if (error instanceof UnsupportedFile)
      return { ok: false, error: `UNSUPPORTED:${path.extname(filePath).toLowerCase()}` };
    return {
      ok: false,
      error: error instanceof Error ? `${error.name}: ${error.message}` : `Error: ${error}`,
    };
  }
}

/** What is missing comes first, where a reader of the beginning sees it. */
function asText(answer: Answer): string {
  if (!answer.ok) return `[Not read: ${answer.error}]`;
  const unread = answer.unread ? `[Not recognised with certainty: ${answer.unread}]\n\n` : "";
  return unread + (answer.text || "[No text found]");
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
    (saved) => ({ ok: true, saved }),
    (error: unknown) => ({ ok: false, error: String(error) }),
  );
  await print(answer);
  process.exit(answer.ok ? 0 : 1);
}
const files = process.argv.slice(2);
const isPlain = files[0] === "--text";
if (isPlain) files.shift();
if (files[0] === "--words") {
  const { placeWords } = await import("./recognition.ts");
  for await (const words of placeWords(files.slice(2), Number(files[1]))) await print(words);
  process.exit(0);
}
let hasRead = false;
if (files.length === 0) await print({ ok: false, error: "USAGE" });
for (const file of files) {
  // Printed at once, so that a file which takes too long costs none of those before it.
  const answer = await extract(file);
  const isOneOfMany = files.length > 1;
  if (isPlain) await write(`${isOneOfMany ? `==> ${file} <==\n` : ""}${asText(answer)}\n`);
  else await print(isOneOfMany ? { file, ...answer } : answer);
  hasRead ||= answer.ok;
}
process.exit(hasRead ? 0 : 1);
