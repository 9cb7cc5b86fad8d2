import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import path from "node:path";
import { isDataFolderInUse } from "../../shell/index.ts";
import { errorMessage, moveIntoPlaceSync } from "../base/index.ts";
import { messageDbPath, userDataPath } from "../config/index.ts";
import { isFolder, mergeDirectory } from "./directories.ts";
import { ARCHIVE_SUFFIX, holdsWorkspace, legacyUserDataRoots } from "./earlier-folders.ts";
import { mergeMessageDatabase } from "./merge-message-database.ts";
import { mergedParts, rememberMergedParts } from "./merge-progress.ts";
import { mergeSettingsFiles, migrateLegacyProjectsAndSessions } from "./merge-stored-files.ts";
import { reportFailure, tell, warn } from "./report.ts";
import { deletedSessionIds } from "./session-store.ts";

const FLUSH_TIMEOUT_MS = 30_000;
const CONVERSATIONS = "conversations";

const APP_DATA_DIRS = [
  "claude-bin",
  "tovix-bin",
  "claude-config",
  "tovix-config",
  "file-staging",
  "opencode-sessions",
  "opencode-shared",
  "runtime-bin",
  "skills-cache",
  "skills-backup",
  "session-guides",
  "session-messages",
  "session-messages.imported",
  "blobs",
  "session-summaries",
];

/** One part of a merge. It throws when it cannot be done whole, and answers whether it changed anything. */
type MergePart = [name: string, merge: (earlier: string) => boolean];

const MERGE_PARTS: readonly MergePart[] = [
  [CONVERSATIONS, migrateLegacyProjectsAndSessions],
  [
    "messages.db",
    (earlier) =>
      mergeMessageDatabase(path.join(earlier, "messages.db"), messageDbPath(), deletedSessionIds()),
  ],
  ["settings", mergeSettingsFiles],
  ...APP_DATA_DIRS.map((name): MergePart => [name, (earlier) => mergeFolder(earlier, name)]),
];

/**
 * Merges the data folders of earlier versions into today's, which wins wherever both have something. A merged
 * folder is renamed aside with all that it holds. One that could not be merged whole stays for the next start,
 * and so does one in which an application is running.
 */
export function migrateLegacyUserDataRoot(): void {
  for (const earlier of legacyUserDataRoots()) {
    if (isInUse(earlier)) continue;
    const merged = mergedParts(earlier);
    const before = merged.size;
    const changed = mergeMissingParts(earlier, merged);
    if (changed) tell(`migrated user data from ${earlier}`);
    const isWhole = merged.size === MERGE_PARTS.length;
    const mayMove = isWhole && !holdsWorkspace(earlier) && !isInUse(earlier);
    if (mayMove && archiveLegacyUserDataRoot(earlier, changed)) continue;
    if (merged.size > before) rememberMergedParts(earlier, merged);
  }
}

/** A lock that cannot be tried may be held. */
function isInUse(earlier: string): boolean {
  try {
    if (!isDataFolderInUse(earlier)) return false;
    tell(`left ${earlier} alone: an application is running in it`);
  } catch (error) {
    reportFailure(`cannot tell whether ${earlier} is in use`, error, earlier);
  }
  return true;
}

function mergeMissingParts(earlier: string, merged: Set<string>): boolean {
  let changed = false;
  for (const [name, merge] of MERGE_PARTS) {
    if (merged.has(name)) continue;
    try {
      changed = merge(earlier) || changed;
      merged.add(name);
    } catch (error) {
      reportFailure(`failed to merge legacy ${name}`, error, path.join(earlier, name));
    }
    // Messages without their conversations would be taken for lost ones and listed under the wrong workspace.
    if (!merged.has(CONVERSATIONS)) break;
  }
  return changed;
}

function mergeFolder(earlier: string, name: string): boolean {
  const target = userDataPath(name);
  const wasThere = existsSync(target);
  mergeDirectory(path.join(earlier, name), target, name === "blobs");
  return !wasThere && isFolder(target);
}

function archiveLegacyUserDataRoot(earlier: string, changed: boolean): boolean {
  const name = earlier + ARCHIVE_SUFFIX;
  const archive = existsSync(name) ? `${name}.${Date.now()}` : name;
  if (changed) flushToDisk();
  try {
    moveIntoPlaceSync(earlier, archive);
    tell(`archived legacy userData ${earlier} -> ${archive}`);
    return true;
  } catch (error) {
    warn(`failed to archive legacy userData ${earlier}: ${errorMessage(error)}`);
    return false;
  }
}

/** After the rename nobody looks at the originals again, so the copies must outlive a power cut. */
function flushToDisk(): void {
  if (process.platform !== "win32") spawnSync("sync", { stdio: "ignore", timeout: FLUSH_TIMEOUT_MS });
}
