import { createHash } from "node:crypto";
import { lstat, mkdir } from "node:fs/promises";
import path from "node:path";

/** Holds the assistant's own scratch files, and folders of our programs. */
export const WORK_FOLDER = ".tovix-work";

const NAME_LETTERS = 6;

/**
 * Where in the work folder a conversation's scratch files lie. The guides name these alike for all, and a conversation that
 * runs its script again would run what another has written there since. A sub-agent has a folder of its own.
 */
export const scratchFolderOf = (sessionID: string): string =>
  createHash("sha256").update(sessionID).digest("hex").slice(0, NAME_LETTERS);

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
