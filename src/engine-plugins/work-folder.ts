import { lstat, mkdir } from "node:fs/promises";
import path from "node:path";

/** Holds the assistant's own scratch files, which every conversation calls `report.md` or `data.json`. */
export const WORK_FOLDER = ".tovix-work";

/** The folder of that name in the workspace's work folder. */
export async function makeWorkFolder(workspace: string, name: string): Promise<string> {
  let folder = workspace;
  for (const each of [WORK_FOLDER, name]) {
    folder = path.join(folder, each);
    await mkdir(folder, { recursive: true });
    // A link that came with the workspace would lead our files out of it.
    if ((await lstat(folder)).isSymbolicLink()) throw new Error(`${folder} is a link`);
  }
  return folder;
}
