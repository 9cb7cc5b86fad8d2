import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";

const WORK_FOLDER = ".tovix-work";

/** Of the workspace around the call, which may stand in one of its folders: nobody looks for scratch files there. */
export const workFolderFor = (cwd: string): string => path.join(workspaceAround(cwd) ?? cwd, WORK_FOLDER);

const digestOf = (content: Uint8Array): string => createHash("sha256").update(content).digest("hex");

/** Whether the file is missing, or as a script of ours has once written it. Anything else may be the user's work. */
export const isAsMade = (file: string): boolean =>
  !existsSync(file) || noted(file).includes(digestOf(readFileSync(file)));

export function noteMade(file: string, content: Uint8Array): void {
  const note = noteOf(file);
  mkdirSync(path.dirname(note), { recursive: true });
  writeFileSync(note, [...noted(file), digestOf(content)].join("\n"));
}

/** All that it has been, since the user may take the last change back. */
function noted(file: string): string[] {
  const note = noteOf(file);
  return existsSync(note) ? readFileSync(note, "utf8").split("\n") : [];
}

/** One small file for each, since scripts may run side by side. */
function noteOf(file: string): string {
  const folder = path.dirname(file);
  const workspace = workspaceAround(folder) ?? workspaceAround(process.cwd()) ?? folder;
  return path.join(workspace, WORK_FOLDER, "made", digestOf(Buffer.from(file)).slice(0, 32));
}

/**
 * Only the folder that the application made has a `.gitignore`. The assistant makes others wherever its commands stand, and
 * from then on the notes in the first would be missed.
 */
const workspaceAround = (folder: string): string | null =>
  folderWith(path.join(WORK_FOLDER, ".gitignore"), folder) ?? folderWith(WORK_FOLDER, folder);

function folderWith(name: string, folder: string): string | null {
  if (existsSync(path.join(folder, name))) return folder;
  const parent = path.dirname(folder);
  return parent === folder ? null : folderWith(name, parent);
}
