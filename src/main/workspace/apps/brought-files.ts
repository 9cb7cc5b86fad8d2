import path from "node:path";
import {
  ensureWorkFolder,
  readJsonFile,
  statOrNull,
  WORK_FOLDER,
  writeJsonFileAtomic,
} from "../../base/index.ts";
import type { Extraction } from "../packs/extraction.ts";
import { normalizePathList } from "../packs/relative-paths.ts";

/* Which files of an app's folder came with its pack. All others are the user's, and an update leaves them alone. */

const LIST_FILE = "app-files.json";

export function noteBroughtFiles(folder: string, { files }: Extraction): void {
  writeJsonFileAtomic(path.join(ensureWorkFolder(folder), LIST_FILE), [...files.keys()]);
}

/** What has changed since then, somebody else has changed. Null when the list is lost. */
export const broughtAt = (folder: string): Date | null =>
  statOrNull(path.join(folder, WORK_FOLDER, LIST_FILE))?.mtime ?? null;

/** None when the list is lost: every file then counts as the user's. */
export function readBroughtFiles(folder: string): string[] {
  const read = readJsonFile(path.join(folder, WORK_FOLDER, LIST_FILE));
  return read.state === "ok" ? normalizePathList(read.value) : [];
}
