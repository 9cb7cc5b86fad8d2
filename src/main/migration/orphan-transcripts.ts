/*
 * Looks for transcript files whose id belongs neither to a stored conversation nor to a deleted
 * one, and adds a conversation for each to the active workspace, or else to the first one. The
 * list is read once, changed in memory by the pruning and then by the additions, and written at
 * most once at the end. When too many orphans stand beside an existing list, none is added and a
 * manifest records them instead.
 */
import { statSync } from "node:fs";
import path from "node:path";
import { fieldsOf, listOf } from "../../shared/values/index.ts";
import { isPlainRecord, namesIn, readJsonFile, writeJsonFileAtomic } from "../base/index.ts";
import { projectsConfigPath, sessionMessagesDir, sessionsIndexPath } from "../config/index.ts";
import { persistedSessions } from "../sessions/index.ts";
import { projectsIn } from "./merge-projects.ts";
import {
  ORPHAN_RECOVERY_AUTO_LIMIT,
  pruneRecoveredLegacySessionFlood,
  RECOVERED_LEGACY_TITLE,
} from "./recovered-sessions.ts";
import { writeRecoveryManifest } from "./recovery-manifest.ts";
import { tell, warn } from "./report.ts";
import {
  deletedSessionIds,
  type JsonRecord,
  readRecord,
  sessionStorePath,
  waitsForBackup,
} from "./session-store.ts";

/**
 * `file` is the bare name within the messages folder, not a path. The count covers only entries
 * that are records, and is above zero for the orphans that orphanTranscripts returns.
 */
interface OrphanTranscript {
  id: string;
  file: string;
  messageCount: number;
}

/**
 * Gives transcripts that no conversation owns a conversation, so that the message store imports them. True when
 * the list of conversations was written.
 */
export function recoverOrphanLegacyMessageSessions(): boolean {
  const projectId = targetWorkspace();
  // Without a workspace id there is no key in the store to put the conversations under.
  if (!projectId || waitsForBackup(sessionsIndexPath(), "sessions")) return false;
  const file = sessionStorePath();
  const read = readJsonFile(file);
  // A damaged list is left to the session manager, which has a backup.
  if (read.state === "damaged" || (read.state === "ok" && !isPlainRecord(read.value))) return false;
  const store: JsonRecord = read.state === "ok" && isPlainRecord(read.value) ? read.value : {};

  // Changes the store in place, so it has to run before the single write below. It alters entries
  // without removing them from their lists.
  const archived = pruneRecoveredLegacySessionFlood(store);
  const orphans = orphanTranscripts(store);
  // Beside a list, many orphans are what earlier versions left of deleted conversations. Without one, they are all there is.
  const listWasLost = persistedSessions(store).length === 0;
  // All or nothing: beside a list, three orphans are recovered and four are not, not even in part.
  // With the list lost, the limit doesn't apply.
  const recovered = listWasLost || orphans.length <= ORPHAN_RECOVERY_AUTO_LIMIT ? orphans : [];
  if (recovered.length > 0) addSessions(store, projectId, recovered, listWasLost);
  // The null is a default only; an activeSessionId in the store overrides it.
  if (recovered.length > 0 || archived > 0) writeJsonFileAtomic(file, { activeSessionId: null, ...store });

  if (recovered.length < orphans.length) refuseFlood(orphans);
  if (recovered.length > 0) {
    tell(`recovered ${recovered.length} orphan legacy session(s) from copied messages`);
  }
  if (archived > 0) tell(`archived ${archived} synthetic recovered session(s) from old migrations`);
  return recovered.length > 0 || archived > 0;
}

function targetWorkspace(): string | null {
  const document = readRecord(projectsConfigPath());
  const projects = projectsIn(document);
  // An active id that matches no project falls back to the first one.
  const target = projects.find((project) => project.id === document?.activeProjectId) ?? projects[0];
  return typeof target?.id === "string" && target.id ? target.id : null;
}

function orphanTranscripts(store: JsonRecord): OrphanTranscript[] {
  // Deleted ids count as owned; otherwise a transcript left on disk would bring its conversation
  // back.
  const owned = new Set([...persistedSessions(store).map((session) => session.id), ...deletedSessionIds()]);
  // A file named just ".json" would give an empty id. Owned ids are dropped before the counting,
  // which has to read and parse each remaining file.
  return namesIn(sessionMessagesDir())
    .filter((name) => name.endsWith(".json") && name !== ".json")
    .map((file) => ({ id: file.slice(0, -".json".length), file }))
    .filter(({ id }) => !owned.has(id))
    .map((orphan) => ({ ...orphan, messageCount: countMessages(orphan.file) }))
    .filter(({ messageCount }) => messageCount > 0);
}

function addSessions(
  store: JsonRecord,
  projectId: string,
  orphans: readonly OrphanTranscript[],
  listWasLost: boolean,
): void {
  const sessions = fieldsOf(store.sessions);
  const list = sessions[projectId];
  const added = orphans.map(({ id, file, messageCount }) => {
    // Both times are the same on purpose: pruning takes a later updatedAt as the sign that
    // somebody went on with the conversation. The listWasLost flag, set only when true, exempts it
    // from pruning; without it, two of five recovered at once could be archived at the next start.
    const time = lastChange(file);
    return {
      id,
      projectId,
      title: RECOVERED_LEGACY_TITLE,
      createdAt: time,
      updatedAt: time,
      status: "idle",
      messageCount,
      recoveredFromLegacyMessages: true,
      ...(listWasLost && { listWasLost }),
    };
  });
  store.sessions = { ...sessions, [projectId]: [...listOf(list), ...added] };
}

function refuseFlood(orphans: readonly OrphanTranscript[]): void {
  writeRecoveryManifest({
    skippedBulkOrphanRecovery: {
      reason: "too_many_orphan_legacy_message_files",
      count: orphans.length,
      limit: ORPHAN_RECOVERY_AUTO_LIMIT,
      sessions: orphans,
    },
  });
  warn(
    `skipped ${orphans.length} orphan legacy message file(s); wrote recovery manifest instead of flooding the sidebar`,
  );
}

function countMessages(name: string): number {
  const read = readJsonFile(path.join(sessionMessagesDir(), name));
  const content = read.state === "ok" ? read.value : null;
  // Takes both forms of a transcript, a record with a `messages` list and a bare list. A file that
  // can't be read counts as 0 and so is no orphan.
  const messages = isPlainRecord(content) ? content.messages : content;
  return Array.isArray(messages) ? messages.filter(isPlainRecord).length : 0;
}

function lastChange(name: string): string {
  const time = statSync(path.join(sessionMessagesDir(), name), { throwIfNoEntry: false })?.mtimeMs;
  // A file that has gone, or one with a time of 0, gets the present time.
  return new Date(time || Date.now()).toISOString();
}
