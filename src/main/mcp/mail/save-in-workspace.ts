import { existsSync } from "node:fs";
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
  const ownName = FOLDERS[process.env.TOVIX_LOCALE ?? ""] ?? "Mail attachments";
  // After a change of language, what came before and what comes now lie together.
  const names = [ownName, ...Object.values(FOLDERS)];
  const folder = path.join(
    workspace,
    names.find((name) => existsSync(path.join(workspace, name))) ?? ownName,
  );
  await mkdir(folder, { recursive: true });
  // The folder may be a link.
  if (!isFolderOrInside(await realpath(workspace), await realpath(folder)))
    throw new Error(`this folder leads out of the workspace: ${folder}`);
  return { path: await saveAttached(folder, filename, content), size: content.length };
}
