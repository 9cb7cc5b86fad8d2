import { listOf } from "../../shared/values/index.ts";
import { isPlainRecord } from "../base/index.ts";
import { persistedSessions } from "../sessions/index.ts";
import { writeRecoveryManifest } from "./recovery-manifest.ts";
import { type JsonRecord, timeOf } from "./session-store.ts";

export const RECOVERED_LEGACY_TITLE = "恢复的历史会话";

/** How many recovered conversations may show up by themselves: more of them would bury the user's own. */
export const ORPHAN_RECOVERY_AUTO_LIMIT = 3;

/**
 * Earlier versions made conversations for orphan transcripts by the hundred. Archives all but the newest three
 * of each workspace, in the given store; the caller writes it. Gives the number archived.
 */
export function pruneRecoveredLegacySessionFlood(store: JsonRecord): number {
  const lists = isPlainRecord(store.sessions) ? Object.values(store.sessions) : [];
  const surplus = lists.flatMap((list) =>
    listOf(list)
      .filter(isPlainRecord)
      .filter((session) => isRecovered(session) && session.status !== "archived")
      .sort(newestFirst)
      .slice(ORPHAN_RECOVERY_AUTO_LIMIT),
  );
  if (surplus.length === 0) return 0;

  for (const session of surplus) {
    session.status = "archived";
    session.archivedAt ||= new Date().toISOString();
    session.recoveryArchivedByMigration = true;
  }
  if (surplus.some((session) => session.id === store.activeSessionId)) {
    const visible = persistedSessions(store).filter((session) => session.id && session.status !== "archived");
    store.activeSessionId = visible.sort(newestFirst)[0]?.id ?? null;
  }
  writeRecoveryManifest({ archivedSyntheticSessions: surplus.map(summaryOf) });
  return surplus.length;
}

function isRecovered(session: JsonRecord): boolean {
  return session.recoveredFromLegacyMessages === true || session.title === RECOVERED_LEGACY_TITLE;
}

function newestFirst(left: JsonRecord, right: JsonRecord): number {
  return timeOf(right) - timeOf(left);
}

function summaryOf(session: JsonRecord) {
  return {
    id: session.id,
    projectId: session.projectId,
    title: session.title || RECOVERED_LEGACY_TITLE,
    messageCount: Number.isInteger(session.messageCount) ? session.messageCount : 0,
    updatedAt: session.updatedAt || session.createdAt || null,
  };
}
