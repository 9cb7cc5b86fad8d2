import { statSync } from "node:fs";
import path from "node:path";
import { isPlainRecord, recordDocument } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";

/** These change whenever an earlier version is used again: what it stored since then is merged, too. */
const WATCHED_FILES = [
  "projects.json",
  "sessions-index.json",
  "sessions.json",
  "messages.db",
  "messages.db-wal",
];

const progress = recordDocument(() => userDataPath("earlier-folders.json"));

/**
 * Which parts of an earlier folder have been merged while the folder had to stay where it is. Without this
 * each start would bring back the workspaces and skills that the user has removed since.
 */
export function mergedParts(folder: string): Set<string> {
  const known = progress.readOr({})[folder];
  if (!isPlainRecord(known) || known.stamp !== stampOf(folder) || !Array.isArray(known.merged))
    return new Set();
  return new Set(known.merged.map(String));
}

export function rememberMergedParts(folder: string, merged: ReadonlySet<string>): void {
  progress.update((known) => ({ ...known, [folder]: { stamp: stampOf(folder), merged: [...merged] } }));
}

function stampOf(folder: string): string {
  return WATCHED_FILES.map((name) => {
    const found = statSync(path.join(folder, name), { throwIfNoEntry: false });
    return found && found.size > 0 ? `${found.size}:${Math.trunc(found.mtimeMs)}` : "";
  }).join(" ");
}
