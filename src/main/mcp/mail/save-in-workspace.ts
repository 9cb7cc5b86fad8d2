import { mkdir, readFile, realpath, writeFile } from "node:fs/promises";
import path from "node:path";
import { errorCode, isFolderOrInside } from "../../base/index.ts";
import { numberedName, safeAttachmentName } from "../../files/staged-name.ts";

const FOLDERS: Readonly<Record<string, string>> = {
  en: "Mail attachments",
  "zh-CN": "邮件附件",
  ar: "مرفقات البريد",
};
const MAX_NUMBER = 1000;
/** What file systems allow. */
const MAX_NAME_BYTES = 255;

/**
 * Writes an attachment into a folder of its own in the workspace, and replaces no file. One that lies there already,
 * with the same content, is answered as it is.
 */
export async function saveInWorkspace(workspace: string, filename: string, content: Buffer) {
  const folder = path.join(workspace, FOLDERS[process.env.TOVIX_LOCALE ?? ""] ?? "Mail attachments");
  await mkdir(folder, { recursive: true });
  // The folder may be a link.
  if (!isFolderOrInside(await realpath(workspace), await realpath(folder)))
    throw new Error(`this folder leads out of the workspace: ${folder}`);
  const name = nameFor(filename);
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
    if (isWritten || (await readFile(file).catch(() => null))?.equals(content))
      return { path: file, size: content.length };
  }
  throw new Error(`too many files of this name lie in ${folder}`);
}

/**
 * The name comes from whoever sent the mail. The engine takes instructions from files of certain names, such as
 * AGENTS.md, that lie beside a file it reads; with a word before them they are files like any other.
 */
function nameFor(filename: string): string {
  const name = safeAttachmentName(filename)
    .replace(/[\p{Cc}\u202a-\u202e\u2066-\u2069<>:"|?*]/gu, "_")
    .replace(/^[.\s]+/, "");
  if (!name) return "attachment";
  return /\.md$/i.test(name) ? `attached ${name}` : name;
}
