import { existsSync, rmSync } from "node:fs";
import path from "node:path";
import { ensureWorkFolder, WORK_FOLDER, writeJsonFileAtomic } from "../../base/index.ts";

/* While this mark stands, an app's folder may hold files of two versions. It outlives a killed update. */

const MARK_FILE = "unfinished-update.json";
const markOf = (folder: string) => path.join(folder, WORK_FOLDER, MARK_FILE);

export const hasUnfinishedUpdate = (folder: string): boolean => existsSync(markOf(folder));

export function markUnfinishedUpdate(folder: string, backup: string): void {
  writeJsonFileAtomic(path.join(ensureWorkFolder(folder), MARK_FILE), { backup });
}

export const clearUnfinishedUpdate = (folder: string): void => rmSync(markOf(folder), { force: true });
