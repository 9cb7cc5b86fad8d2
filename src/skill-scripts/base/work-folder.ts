import { existsSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";

export const WORK_FOLDER = ".tovix-work";

/**
 * Of the workspace around the folder. What lies in it is no file of the user's: nobody looks for it there, and it is in no
 * version and in no list of changes.
 */
export const workFolderFor = (folder: string): string =>
  path.join(workspaceAround(folder) ?? folder, WORK_FOLDER);

/**
 * Only the folder that the application made has a `.gitignore`. The assistant makes others wherever its commands stand, and
 * from then on the notes in the first would be missed. One in or above the folder for temporary files was left by other work.
 */
export const workspaceAround = (folder: string): string | null =>
  folderWith(path.join(WORK_FOLDER, ".gitignore"), folder) ?? folderWith(WORK_FOLDER, folder, tmpdir());

function folderWith(name: string, folder: string, end?: string): string | null {
  if (folder === end) return null;
  if (existsSync(path.join(folder, name))) return folder;
  const parent = path.dirname(folder);
  return parent === folder ? null : folderWith(name, parent, end);
}
