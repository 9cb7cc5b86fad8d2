import { mkdir, realpath } from "node:fs/promises";
import path from "node:path";
import { isFolderOrInside, saveAttached } from "../../base/index.ts";

const FOLDERS: Readonly<Record<string, string>> = {
  en: "Mail attachments",
  "zh-CN": "邮件附件",
  ar: "مرفقات البريد",
};

/** Writes an attachment into a folder of its own in the workspace. */
export async function saveInWorkspace(workspace: string, filename: string, content: Buffer) {
  const folder = path.join(workspace, FOLDERS[process.env.TOVIX_LOCALE ?? ""] ?? "Mail attachments");
  await mkdir(folder, { recursive: true });
  // The folder may be a link.
  if (!isFolderOrInside(await realpath(workspace), await realpath(folder)))
    throw new Error(`this folder leads out of the workspace: ${folder}`);
  return { path: await saveAttached(folder, filename, content), size: content.length };
}
