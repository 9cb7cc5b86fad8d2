import { lstat, mkdir, readdir } from "node:fs/promises";
import path from "node:path";
import { errorMessage, getLogger, renameWithRetry, resolveContainedPath } from "../../base/index.ts";
import { workspaceAppExportInfo } from "../packs/app-manifest.ts";
import { claimFolder, removeFolder } from "../packs/new-workspace.ts";
import { isUnderAny } from "../packs/relative-paths.ts";
import { readBroughtFiles } from "./brought-files.ts";
import { clearUnfinishedUpdate, hasUnfinishedUpdate, markUnfinishedUpdate } from "./unfinished-update.ts";

/**
 * Moves the staged files of a new version into an app's folder, and answers the folder beside it that holds what they
 * replaced. The user's own files are never moved, unless one is in the way. What lies in the app's data folders counts
 * as the user's, also when a pack brought it. After a failure every file is where it was, or the folder is marked
 * as unfinished until an update succeeds.
 */
export async function updateInPlace(staged: string, folder: string): Promise<string> {
  const dataPaths = [staged, folder].flatMap((one) => workspaceAppExportInfo(one)?.dataPaths ?? []);
  const stamp = new Date().toISOString().replace(/[:.]/g, "-");
  const backup = await claimFolder(path.dirname(folder), `${path.basename(folder)}.backup-${stamp}`);
  const moves: [from: string, to: string][] = [];
  const presentAt = (relPath: string) => lstat(path.join(folder, relPath)).catch(() => null);

  async function move(relPath: string, fromRoot: string, toRoot: string): Promise<void> {
    const [from, to] = [path.join(fromRoot, relPath), path.join(toRoot, relPath)];
    await mkdir(path.dirname(to), { recursive: true });
    await renameWithRetry(from, to);
    moves.push([from, to]);
  }

  async function merge(parent: string): Promise<void> {
    for (const entry of await readdir(path.join(staged, parent), { withFileTypes: true })) {
      const relPath = path.posix.join(parent, entry.name);
      const present = await presentAt(relPath);
      if (present?.isDirectory() && entry.isDirectory()) await merge(relPath);
      else if (!present || !isUnderAny(relPath, dataPaths)) await replace(relPath, present !== null);
    }
  }

  async function replace(relPath: string, isTaken: boolean): Promise<void> {
    if (isTaken) await move(relPath, folder, backup);
    await move(relPath, staged, folder);
  }

  /** What the old version brought and the new one does not. */
  async function retire(relPath: string): Promise<void> {
    if (isUnderAny(relPath, dataPaths) || !resolveContainedPath(folder, relPath)) return;
    if ((await presentAt(relPath))?.isFile()) await move(relPath, folder, backup);
  }

  const wasWhole = !hasUnfinishedUpdate(folder);
  try {
    markUnfinishedUpdate(folder, backup);
    const kept = new Set(readBroughtFiles(staged));
    const retired = readBroughtFiles(folder).filter((relPath) => !kept.has(relPath));
    for (const relPath of retired) await retire(relPath);
    await merge("");
  } catch (error) {
    if ((await undo(moves, backup)) && wasWhole) clearUnfinishedUpdate(folder);
    throw error;
  }
  clearUnfinishedUpdate(folder);
  return backup;
}

/** False when it failed. The backup goes only when nothing of the app is left in it. */
async function undo(moves: readonly [from: string, to: string][], backup: string): Promise<boolean> {
  try {
    for (const [from, to] of moves.toReversed()) await renameWithRetry(to, from);
    await removeFolder(backup);
    return true;
  } catch (error) {
    getLogger("apps").error(
      "a failed update was not undone, its files are in %s: %s",
      backup,
      errorMessage(error),
    );
    return false;
  }
}
