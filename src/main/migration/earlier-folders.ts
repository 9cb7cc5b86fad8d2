import { existsSync, readdirSync, realpathSync, statSync } from "node:fs";
import path from "node:path";
import { isFolderOrInside, isPlainRecord, readJsonFile } from "../base/index.ts";
import { defaultWorkspacePath, ENV_KEYS, userDataPath } from "../config/index.ts";
import { isFolder } from "./directories.ts";
import { UnusableFile } from "./report.ts";

/** What the data folder was called in earlier versions, newest name first. */
export const LEGACY_USER_DATA_DIR_NAMES = [
  "Tovix Workbench",
  "青岚",
  "tovix-desktop",
  "tovix-agent",
] as const;

export const ARCHIVE_SUFFIX = ".migrated-backup";

const LEGACY_MARKER_FILES = ["sessions-index.json", "messages.db", "model-settings.json", "projects.json"];
/** An old name says much already, so that the store of the oldest versions is enough there. */
const OLD_NAME_MARKER_FILES = [...LEGACY_MARKER_FILES, "sessions.json"];
/** Earlier versions made no such file. Whatever its name, a folder that has one is another profile of this version. */
const PRESENT_MARKER_FILE = "instance.lock";
const LEGACY_MARKER_DIRS = [
  "opencode-sessions",
  "opencode-shared",
  "tovix-config",
  "claude-config",
  "skills-cache",
];

/**
 * The data folders of earlier versions that are still to be merged. Only folders beside today's one are looked
 * at, and on Windows those in both application-data folders. Whoever names a data folder gets that one alone.
 *
 * Workspaces are never among them: one may bear the product's name, too, and it is the user's own.
 */
export function legacyUserDataRoots(): string[] {
  if (process.env[ENV_KEYS.userData]) return [];
  const current = path.resolve(userDataPath());
  const parent = path.dirname(current);
  const taken = new Map<string, string>();
  const take = (candidate: string) => {
    const identity = identityOf(candidate);
    if (!identity || taken.has(identity) || !isFolder(candidate)) return;
    if (path.basename(candidate).includes(ARCHIVE_SUFFIX) || holds(candidate, current)) return;
    if (hasAny(candidate, [PRESENT_MARKER_FILE])) return;
    taken.set(identity, candidate);
  };

  for (const name of LEGACY_USER_DATA_DIR_NAMES) {
    const candidate = path.join(parent, name);
    if (hasAny(candidate, OLD_NAME_MARKER_FILES)) take(candidate);
  }
  const { APPDATA, LOCALAPPDATA } = process.env;
  for (const folder of new Set([parent, APPDATA, LOCALAPPDATA])) {
    if (!folder) continue;
    for (const name of foldersIn(folder)) {
      const candidate = path.join(folder, name);
      if (looksLikeTovixUserDataRoot(candidate)) take(candidate);
    }
  }
  if (taken.size === 0) return [];

  const workspaces = [current, ...taken.values()]
    .flatMap(registeredWorkspaces)
    .concat(defaultWorkspacePath());
  for (const workspace of workspaces) taken.delete(identityOf(workspace) ?? "");
  return [...taken.values()];
}

function looksLikeTovixUserDataRoot(folder: string): boolean {
  return hasAny(folder, LEGACY_MARKER_FILES) && hasAny(folder, LEGACY_MARKER_DIRS);
}

const hasAny = (folder: string, names: readonly string[]) =>
  names.some((name) => existsSync(path.join(folder, name)));

/** Renaming such a folder would take the user's files away from the workspace. */
export function holdsWorkspace(folder: string): boolean {
  return registeredWorkspaces(userDataPath()).some((workspace) => holds(folder, workspace));
}

/** Throws when today's list is there but unreadable: then nobody can tell which folders are workspaces. */
function registeredWorkspaces(dataFolder: string): string[] {
  const file = path.join(dataFolder, "projects.json");
  const read = readJsonFile(file);
  if (read.state === "damaged" && dataFolder === path.resolve(userDataPath())) {
    throw new UnusableFile(file, read.reason);
  }
  const projects = read.state === "ok" && isPlainRecord(read.value) ? read.value.projects : undefined;
  if (!Array.isArray(projects)) return [];
  return projects.flatMap((project) =>
    isPlainRecord(project) && typeof project.path === "string" && project.path ? [project.path] : [],
  );
}

/** Tells a folder however its path is spelled: by other letters' case, or through a link. */
function identityOf(folder: string): string | null {
  try {
    const { dev, ino } = statSync(folder, { bigint: true });
    return `${dev}:${ino}`;
  } catch {
    return null;
  }
}

function holds(folder: string, candidate: string): boolean {
  try {
    return isFolderOrInside(realpathSync.native(folder), realpathSync.native(candidate));
  } catch {
    return false;
  }
}

/** Links to folders don't count. */
function foldersIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
      entry.isDirectory() ? [entry.name] : [],
    );
  } catch {
    return [];
  }
}
