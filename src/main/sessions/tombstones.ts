import { fieldsOf } from "../../shared/values/index.ts";
import { isPlainRecord, recordDocument } from "../base/index.ts";
import type { SessionRecord } from "./session-record.ts";

/** The ids of deleted conversations: nothing that is left of one may bring it back. */
export function deletedSessionIds(file: string): Set<string> {
  return new Set(Object.keys(tombstonesIn(recordDocument(() => file).readOr({}))));
}

/**
 * This is what deletes a conversation: the next load finishes whatever is left to do. Throws when it is not stored.
 * Titles are the user's words, so none is kept, nor any that an earlier version wrote here.
 */
export function markDeletedSessions(file: string, deleted: readonly SessionRecord[]): void {
  const deletedAt = new Date().toISOString();
  const tombstones = deleted.map(({ id, projectId }) => [
    id,
    { id, projectId: projectId || null, deletedAt },
  ]);
  recordDocument(() => file).update((stored) => ({
    schemaVersion: 1,
    updatedAt: deletedAt,
    sessions: Object.fromEntries(
      [...Object.entries(tombstonesIn(stored)), ...tombstones].map(([id, tombstone]) => [
        id,
        { ...fieldsOf(tombstone), title: null },
      ]),
    ),
  }));
}

function tombstonesIn(document: Record<string, unknown> | undefined): Record<string, unknown> {
  return isPlainRecord(document?.sessions) ? document.sessions : {};
}
