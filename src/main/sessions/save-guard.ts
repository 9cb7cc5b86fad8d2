import { type DocumentRead, getLogger, keepCopy } from "../base/index.ts";
import type { SessionCatalogue } from "./catalogue.ts";
import { persistedSessions, type StoredIndex } from "./index-file.ts";

const log = getLogger("sessions");

/**
 * Whether the catalogue may replace the index on disk. This is the last defence against a load that failed
 * unnoticed: an almost empty catalogue must not wipe a full index. Conversations that were removed on purpose
 * don't count as lost.
 */
export function maySave(
  file: string,
  onDisk: DocumentRead<StoredIndex>,
  catalogue: SessionCatalogue,
): boolean {
  if (process.env.TOVIX_DISABLE_SESSION_SAVE_GUARD === "1") return true;
  // The write itself fails over an unreadable file, and whoever asked for it is told.
  if (onDisk.state === "missing" || onDisk.state === "unreadable") return true;
  const sessions = catalogue.allStored();

  if (onDisk.state === "damaged") {
    // It may still be repaired by hand, so it gives way to real work alone.
    if (sessions.length >= 2 || sessions.some(({ messageCount }) => messageCount > 0)) return true;
    log.error("[sessions] BLOCKED overwrite of an unreadable index with a near-empty store");
    return false;
  }

  const expected = persistedSessions(onDisk.value).filter(
    ({ id }) => !catalogue.removedIds.has(String(id)),
  ).length;
  if (expected < 3 || sessions.length > 1) return true;
  log.error(
    "[sessions] BLOCKED session-index overwrite: on-disk has %d sessions, in-memory has %d — likely a failed load. Preserved %s (backup: %s). Override with TOVIX_DISABLE_SESSION_SAVE_GUARD=1.",
    expected,
    sessions.length,
    file,
    keepCopy(file, "guard-backup"),
  );
  return false;
}
