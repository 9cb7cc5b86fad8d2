import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { errorCode } from "./records.ts";

/** What file systems allow. A Chinese character takes three. */
const MAX_NAME_BYTES = 255;
const MAX_NUMBER = 1000;

/** The last component of a name that came from outside; empty when that is no name. It never leads elsewhere. */
export function safeAttachmentName(name: string): string {
  const base = path.posix.basename(name.replaceAll("\\", "/"));
  return base === "." || base === ".." ? "" : base;
}

export function withExtension(name: string, extension: string): string {
  return path.extname(name) ? name : name + extension;
}

/** The name itself for 0, then "report-1.pdf", "report-2.pdf" and so on. */
export function numberedName(name: string, extension: string, number: number): string {
  if (number === 0) return name;
  let base = extension && name.endsWith(extension) ? name.slice(0, -extension.length) : name;
  const ending = `-${number}${extension}`;
  while (base && Buffer.byteLength(base + ending) > MAX_NAME_BYTES) base = [...base].slice(0, -1).join("");
  return base + ending;
}

/**
 * Writes what came with a mail into a folder that is there, and replaces no file. One that lies there already, with the
 * same content, is answered as it is.
 */
export async function saveAttached(folder: string, filename: string, content: Uint8Array): Promise<string> {
  const name = harmlessName(filename);
  // A numbered name is also a shortened one.
  const first = Buffer.byteLength(name) > MAX_NAME_BYTES ? 1 : 0;
  for (let number = first; number < MAX_NUMBER; number += 1) {
    const file = path.join(folder, numberedName(name, path.extname(name), number));
    const isWritten = await writeFile(file, content, { flag: "wx" }).then(
      () => true,
      (error: unknown) => {
        if (errorCode(error) !== "EEXIST") throw error;
        return false;
      },
    );
    if (isWritten || (await readFile(file).catch(() => null))?.equals(content)) return file;
  }
  throw new Error(`too many files of this name lie in ${folder}`);
}

/**
 * The name comes from whoever sent the mail. The engine takes instructions from files of certain names, such as
 * AGENTS.md, that lie beside a file it reads; with a word before them they are files like any other.
 */
function harmlessName(filename: string): string {
  const name = safeAttachmentName(filename)
    .replace(/[\p{Cc}\u202a-\u202e\u2066-\u2069<>:"|?*]/gu, "_")
    .replace(/^[.\s]+/, "");
  if (!name) return "attachment";
  return /\.md$/i.test(name) ? `attached ${name}` : name;
}
