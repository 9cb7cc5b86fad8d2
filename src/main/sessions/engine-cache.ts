import { copyFileSync, type Dirent, existsSync, mkdirSync, readdirSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { namesIn } from "../base/index.ts";
import {
  agentConfigDir,
  opencodeDbPath,
  opencodeSessionDir,
  opencodeSessionsDir,
  sessionGuideDir,
} from "../config/index.ts";

/** What earlier engines left in a conversation's configuration folder, beside its guide. */
export const ENGINE_ARTIFACT_DIRS = [
  "sessions",
  "backups",
  "projects",
  "tasks",
  "session-env",
  "telemetry",
  "plans",
  "plugins",
  "shell-snapshots",
] as const;
const ENGINE_ARTIFACT_FILE = ".claude.json";

/** Copies what an earlier, global layout holds of an engine session into the conversation's own folder. */
export function migrateGlobalResumeArtifacts(sessionId: string, resumeId: string): boolean {
  const globalDir = agentConfigDir();
  if (!sessionId || !resumeId || !existsSync(globalDir)) return false;
  const ownDir = sessionGuideDir(sessionId);
  let copied = false;
  for (const { relative, isFolder } of entriesBelow(globalDir, "skills")) {
    const target = path.join(ownDir, relative);
    if (isFolder || !relative.includes(resumeId) || existsSync(target)) continue;
    mkdirSync(path.dirname(target), { recursive: true });
    copyFileSync(path.join(globalDir, relative), target);
    copied = true;
  }
  return copied;
}

/** Whether resuming can work at all. The engine itself still decides whether it knows the id. */
export function hasResumeArtifacts(sessionId: string, resumeId: string | null | undefined): boolean {
  if (!resumeId) return false;
  try {
    if (isFilledFile(opencodeDbPath())) return true;
    if (isFilledFile(path.join(opencodeSessionDir(sessionId), "opencode.db"))) return true;
    return [sessionGuideDir(sessionId), agentConfigDir()].some((folder) => mentions(folder, resumeId));
  } catch {
    // What cannot be examined cannot be resumed either.
    return false;
  }
}

/**
 * Forgets what the engine kept for one conversation, so that its next runner starts afresh. The guide stays,
 * and so does the shared engine database, which every conversation uses.
 */
export function resetSessionEngineCache(sessionId: string): void {
  removeEngineFolder(sessionId);
  const ownDir = sessionGuideDir(sessionId);
  for (const name of [...ENGINE_ARTIFACT_DIRS, ENGINE_ARTIFACT_FILE]) {
    rmSync(path.join(ownDir, name), { recursive: true, force: true });
  }
}

/** Old engine folders hold nothing that is still needed, so a failure leaves only rubbish behind. */
export function removeEngineFolder(sessionId: string): boolean {
  try {
    rmSync(opencodeSessionDir(sessionId), { recursive: true, force: true });
    return true;
  } catch {
    return false;
  }
}

/** Removes the engine folders of conversations that no longer exist; gives their number. */
export function removeOrphanEngineFolders(knownIds: ReadonlySet<string>): number {
  return namesIn(opencodeSessionsDir()).filter((name) => !knownIds.has(name) && removeEngineFolder(name))
    .length;
}

function isFilledFile(file: string): boolean {
  const stats = statSync(file, { throwIfNoEntry: false });
  return Boolean(stats?.isFile() && stats.size > 0);
}

function mentions(folder: string, resumeId: string): boolean {
  for (const { relative } of entriesBelow(folder)) if (relative.includes(resumeId)) return true;
  return false;
}

/** Every entry at any depth; links are not followed, and folders that cannot be listed count as empty. */
function* entriesBelow(
  root: string,
  skippedFolder?: string,
  below = "",
): Generator<{ relative: string; isFolder: boolean }> {
  let entries: Dirent[];
  try {
    entries = readdirSync(path.join(root, below), { withFileTypes: true });
  } catch {
    return;
  }
  for (const entry of entries) {
    const relative = path.join(below, entry.name);
    const isFolder = entry.isDirectory();
    if (isFolder && entry.name === skippedFolder) continue;
    yield { relative, isFolder };
    if (isFolder) yield* entriesBelow(root, skippedFolder, relative);
  }
}
