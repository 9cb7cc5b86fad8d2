import { isUtf8 } from "node:buffer";
import { readFile, statfs } from "node:fs/promises";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import { BODY_KEYS } from "../file-tools.ts";

/** Told with what the engine has read of a file that is no UTF-8 text. */
export const ENCODING_NOTE =
  "[tovix] This file is no UTF-8 text, so characters of it are shown as \ufffd here; in the file they are intact. Read it with tovix_file_intelligence extract_file_range, and change it with a script that reads and writes it in its own encoding.";

export const isUtf8File = async (file: string): Promise<boolean> => isUtf8(await readFile(file));

/** Why the engine's tool would take more of the file than the model wants changed; null when it would not. */
export async function whyDestructive(
  tool: string,
  args: unknown,
  file: string,
  size: number,
): Promise<Error | null> {
  const given = fieldsOf(args);
  const bodies = BODY_KEYS.map((key) => textOf(given[key]));
  const isWhole = tool === "write";
  // The engine writes every file as UTF-8, and what it could not read as "\ufffd". Other programs may need the old encoding.
  if (!(await isUtf8File(file)))
    return refusal(
      "FILE_NOT_UTF8",
      `${file} is no UTF-8 text, and this change would destroy characters of it or its encoding. Change it with a script that keeps the encoding, unless the user wants another.`,
    );
  // It empties a file before it writes it: on a full disk a piece of the new text would be all that is left.
  const needed = bodies.reduce((sum, text) => sum + Buffer.byteLength(text), isWhole ? 0 : size);
  return (await hasRoom(file, needed))
    ? null
    : refusal("DISK_FULL", `The disk has no room to change ${file}.`);
}

const refusal = (code: string, message: string) =>
  Object.assign(new Error(`${code}: ${message} It was left as it is.`), { code });

async function hasRoom(file: string, bytes: number): Promise<boolean> {
  // Some network drives do not tell.
  const { blocks, bavail, bsize } = await statfs(file).catch(() => ({ blocks: 0, bavail: 0, bsize: 0 }));
  return blocks === 0 || bytes <= bavail * bsize;
}
