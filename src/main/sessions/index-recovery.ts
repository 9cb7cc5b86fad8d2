import path from "node:path";
import { errorMessage, getLogger, writeJsonFileAtomic } from "../base/index.ts";
import { deletedSessionsPath, sessionsIndexPath } from "../config/index.ts";
import type { SessionContext } from "./session-context.ts";
import type { SessionLists, SessionRecord } from "./session-record.ts";
import { deletedSessionIds } from "./tombstones.ts";

/** More lost entries than this point to a broken index; adding them all would flood the list. */
export const INDEXED_ORPHAN_RECOVERY_LIMIT = 3;

/** A conversation as the message database knows it; times in milliseconds, 0 when unknown. */
export interface StoredHistory {
  sessionId: string;
  messageCount: number;
  createdAt: number;
  updatedAt: number;
}

export interface IndexRecoveryInput {
  activeProject: { id: string } | null;
  /** The ids of all conversations in the index, archived and hidden ones included. */
  knownIds: ReadonlySet<string>;
  /** Changed in place. */
  sessions: SessionLists;
  /** The most recently active first. */
  listSessionSummaries(): StoredHistory[];
  deletedSessionsPath: string;
  recoveryManifestPath: string;
  title: string;
}

const log = getLogger("sessions");

/**
 * Gives conversations whose messages are stored, but which the index has lost, their entries back. Answers
 * how many; when there are too many, they are listed in a manifest instead.
 */
export function recoverIndexedMessageSessions(input: IndexRecoveryInput): number {
  const { activeProject, sessions } = input;
  if (!activeProject) return 0;
  const orphans = findOrphans(input);
  if (orphans.length === 0) return 0;
  if (orphans.length > INDEXED_ORPHAN_RECOVERY_LIMIT) {
    writeManifest(input.recoveryManifestPath, orphans);
    return 0;
  }
  const list = sessions.get(activeProject.id) ?? [];
  list.push(...orphans.map((history) => restoredEntry(history, activeProject.id, input.title)));
  sessions.set(activeProject.id, list);
  log.info("[sessions] recovered %d orphaned SQLite session history record(s)", orphans.length);
  return orphans.length;
}

export function recoverIndexedMessageSessionsForManager(
  { catalogue }: Pick<SessionContext, "catalogue">,
  histories: StoredHistory[],
  activeProject: IndexRecoveryInput["activeProject"],
  title: string,
): number {
  return recoverIndexedMessageSessions({
    activeProject,
    knownIds: new Set(catalogue.allStored().map(({ id }) => id)),
    sessions: catalogue.lists,
    listSessionSummaries: () => histories,
    deletedSessionsPath: deletedSessionsPath(),
    recoveryManifestPath: path.join(path.dirname(sessionsIndexPath()), "sqlite-message-recovery.json"),
    title,
  });
}

function findOrphans(input: IndexRecoveryInput): StoredHistory[] {
  const deletedIds = deletedSessionIds(input.deletedSessionsPath);
  return input
    .listSessionSummaries()
    .filter(({ sessionId }) => !input.knownIds.has(sessionId) && !deletedIds.has(sessionId));
}

function restoredEntry(history: StoredHistory, projectId: string, title: string): SessionRecord {
  const createdAt = history.createdAt || Date.now();
  return {
    id: history.sessionId,
    projectId,
    title,
    createdAt: new Date(createdAt).toISOString(),
    updatedAt: new Date(history.updatedAt || createdAt).toISOString(),
    status: "idle",
    messageCount: history.messageCount,
    recoveredFromMessageStore: true,
  };
}

function writeManifest(file: string, orphans: StoredHistory[]): void {
  const skippedBulkIndexedRecovery = {
    reason: "too_many_orphaned_message_store_sessions",
    count: orphans.length,
    limit: INDEXED_ORPHAN_RECOVERY_LIMIT,
    sessions: orphans.map(({ sessionId, messageCount, updatedAt }) => ({
      id: sessionId,
      messageCount,
      updatedAt: updatedAt ? new Date(updatedAt).toISOString() : null,
    })),
  };
  try {
    writeJsonFileAtomic(file, {
      schemaVersion: 1,
      updatedAt: new Date().toISOString(),
      skippedBulkIndexedRecovery,
    });
  } catch (error) {
    log.warn("[sessions] recovery manifest not written: %s", errorMessage(error));
  }
  log.warn(
    "[sessions] skipped %d orphaned SQLite histories; wrote recovery manifest instead of flooding the sidebar",
    orphans.length,
  );
}
