/*
 * Carries the JSON files of an earlier data folder into today's. Projects and conversations are
 * merged entry by entry, the listed settings files are copied whole, and skill states are joined
 * by key. Projects go before conversations, because the conversation merge needs the project list
 * that comes out of the first step. A file that can't be used throws UnusableFile, which ends the
 * running function at that point. Both exported functions return true when they have written
 * something.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { fieldsOf } from "../../shared/values/index.ts";
import {
  copyFileAtomic,
  isPlainRecord,
  OWNER_ONLY,
  readJsonFile,
  setAsideDamagedFile,
  writeJsonFileAtomic,
} from "../base/index.ts";
import { projectsConfigPath, sessionsIndexPath, userDataPath } from "../config/index.ts";
import { mergeProjectsJson, projectsIn } from "./merge-projects.ts";
import { mergeSessionsJson } from "./merge-sessions.ts";
import { UnusableFile } from "./report.ts";
import {
  deletedSessionIds,
  type JsonRecord,
  readRecord,
  sessionStorePath,
  waitsForBackup,
} from "./session-store.ts";

/** Model settings hold keys, so the copies are for the owner only; the others don't mind. */
const COPIED_FILES = [
  "mcp-active.json",
  "model-settings.json",
  "permission-settings.json",
  "deleted-sessions.json",
];

export function migrateLegacyProjectsAndSessions(earlier: string): boolean {
  const earlierProjects = readOrStop(path.join(earlier, "projects.json"));
  const earlierStores = ["sessions-index.json", "sessions.json"]
    .map((name) => readSessionStore(path.join(earlier, name)))
    .filter((store) => store !== undefined);
  // All that is needed is readable before anything is written.
  for (const [file, member] of [
    [projectsConfigPath(), "projects"],
    [sessionsIndexPath(), "sessions"],
  ] as const) {
    // Stops ahead of the first write, so neither list changes while one of the two still waits.
    if (waitsForBackup(file, member)) throw new UnusableFile(file, "It is restored from its backup first.");
  }
  const currentProjects = readOrStop(projectsConfigPath());
  const storePath = sessionStorePath();
  const currentStore = readOrStop(storePath);

  // Written to disk at once when something was added. Its document is then the merged list,
  // against which the conversations below are placed.
  const projects = mergeProjects(currentProjects, earlierProjects);
  let store: JsonRecord | undefined = currentStore;
  let added = 0;
  for (const earlierStore of earlierStores) {
    // Each pass builds on the result of the one before, so sessions.json is merged into what
    // sessions-index.json already gave. The list is written once, after both.
    const result = mergeSessionsJson(store, earlierStore, {
      currentProjects: projectsIn(projects.document),
      earlierProjects: projectsIn(earlierProjects),
      activeProjectId: projects.document?.activeProjectId,
      deletedIds: deletedSessionIds(),
    });
    store = { ...result.merged };
    added += result.added;
  }
  if (store && added > 0) writeJsonFileAtomic(storePath, store);
  return projects.changed || added > 0;
}

function mergeProjects(
  current: JsonRecord | undefined,
  earlier: JsonRecord | undefined,
): { document: JsonRecord | undefined; changed: boolean } {
  if (!earlier) return { document: current, changed: false };
  const { merged, added } = mergeProjectsJson(current, earlier);
  // An empty list would keep a new installation from getting its default workspace.
  if (added === 0) return { document: current, changed: false };
  writeJsonFileAtomic(projectsConfigPath(), merged);
  return { document: { ...merged }, changed: true };
}

/** The list of conversations has a backup, which lags one write behind. */
function readSessionStore(file: string): JsonRecord | undefined {
  try {
    return readOrStop(file);
  } catch (error) {
    // Consulted only after the main file has thrown; a missing main file gives undefined without a
    // look at the backup. If the backup yields nothing either, the first error goes on, naming the
    // main file.
    const backup = readRecord(`${file}.bak`);
    if (backup) return backup;
    throw error;
  }
}

/** Nothing for a missing file. A damaged one stops the merge: to go on would mean to give up what it holds. */
function readOrStop(file: string): JsonRecord | undefined {
  const read = readJsonFile(file);
  if (read.state === "missing") return undefined;
  // Content that parses but is no record, such as a bare number, throws too, with the fixed reason
  // below.
  if (read.state === "ok" && isPlainRecord(read.value)) return read.value;
  throw new UnusableFile(file, read.state === "damaged" ? read.reason : "The file holds no record.");
}

export function mergeSettingsFiles(earlier: string): boolean {
  const copied = COPIED_FILES.filter((name) =>
    copySettingsFile(path.join(earlier, name), userDataPath(name)),
  );
  // The skills merge has to stand on the left: behind the `||` it would be skipped as soon as one
  // settings file was copied.
  return mergeSkillsState(path.join(earlier, "skills-state.json")) || copied.length > 0;
}

/** Takes the earlier file where today's is missing, or damaged while the earlier one is not. */
function copySettingsFile(earlier: string, current: string): boolean {
  if (!existsSync(earlier)) return false;
  const read = readJsonFile(current);
  // An unreadable file is neither set aside nor replaced; the throw also keeps the remaining names
  // from being copied.
  if (read.state === "damaged" && read.isUnreadable) throw new UnusableFile(current, read.reason);
  const { state } = read;
  // A sound current file stays. A damaged one gives way only to an earlier file that reads well. A
  // missing one takes the earlier file without a check of its content.
  if (state === "ok" || (state === "damaged" && readJsonFile(earlier).state !== "ok")) return false;
  if (state === "damaged") setAsideDamagedFile(current);
  copyFileAtomic(earlier, current, { mode: OWNER_ONLY });
  return true;
}

function mergeSkillsState(earlierFile: string): boolean {
  if (!existsSync(earlierFile)) return false;
  const file = userDataPath("skills-state.json");
  const read = readJsonFile(file);
  if (read.state === "damaged" && read.isUnreadable) throw new UnusableFile(file, read.reason);
  if (read.state === "damaged") setAsideDamagedFile(file);
  // Anything but a readable record starts from a new document with no skills.
  const current = read.state === "ok" && isPlainRecord(read.value) ? read.value : { schemaVersion: 1 };
  const skills = fieldsOf(current.skills);
  const earlier = readRecord(earlierFile)?.skills;
  // Today's entries win: earlier {a, b} and today's {b} give a from the earlier file and b from
  // today's.
  const merged = { ...fieldsOf(earlier), ...skills };
  // The merged object holds all of today's keys, so an equal count means the earlier file added
  // none.
  if (read.state === "ok" && Object.keys(merged).length === Object.keys(skills).length) return false;
  writeJsonFileAtomic(file, { ...current, skills: merged });
  return true;
}
