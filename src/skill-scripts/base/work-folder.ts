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
 * from then on the notes in the first would be missed. One among the temporary files was left by some other work.
 */
export function workspaceAround(folder: string): string | null {
  const own = folderWith(path.join(WORK_FOLDER, ".gitignore"), folder);
  if (own !== null) return own;
  const other = folderWith(WORK_FOLDER, folder);
  return other === tmpdir() ? null : other;
}

function folderWith(name: string, folder: string): string | null {
  if (existsSync(path.join(folder, name))) return folder;
  const parent = path.dirname(folder);
  return parent === folder ? null : folderWith(name, parent);
}
