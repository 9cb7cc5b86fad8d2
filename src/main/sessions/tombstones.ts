import {
  errorMessage,
  getLogger,
  isPlainRecord,
  readJsonFile,
  setAsideDamagedFile,
  writeJsonFileAtomic,
} from "../base/index.ts";
import type { SessionRecord } from "./session-record.ts";

interface SessionTombstone {
  id: string;
  projectId: string | null;
  title: string | null;
  deletedAt: string;
}

/** The ids of deleted conversations: nothing that is left of one may bring it back. */
export function deletedSessionIds(file: string): Set<string> {
  const read = readJsonFile(file);
  return new Set(read.state === "ok" ? Object.keys(tombstonesIn(read.value)) : []);
}

/** A file that cannot be written is logged and does not stop the deletion. */
export function markDeletedSession(file: string, session: SessionRecord): void {
  if (!session.id) return;
  try {
    const read = readJsonFile(file);
    if (read.state === "damaged") setAsideDamagedFile(file);
    const deletedAt = new Date().toISOString();
    const tombstone: SessionTombstone = {
      id: session.id,
      projectId: session.projectId || null,
      title: session.title || null,
      deletedAt,
    };
    const sessions = { ...(read.state === "ok" ? tombstonesIn(read.value) : {}), [session.id]: tombstone };
    writeJsonFileAtomic(file, { schemaVersion: 1, updatedAt: deletedAt, sessions });
  } catch (error) {
    getLogger("sessions").warn("[sessions] failed to write %s: %s", file, errorMessage(error));
  }
}

function tombstonesIn(document: unknown): Record<string, unknown> {
  return isPlainRecord(document) && isPlainRecord(document.sessions) ? document.sessions : {};
}
