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
 * of each workspace that nobody has gone on with, in the given store, and brings back those that somebody had; the
 * caller writes it. Gives the number of changes.
 */
export function pruneRecoveredLegacySessionFlood(store: JsonRecord): number {
  const lists = isPlainRecord(store.sessions) ? Object.values(store.sessions) : [];
  const recovered = lists.map((list) => listOf(list).filter(isPlainRecord).filter(isRecovered));
  const wronged = recovered.flat().filter((one) => one.recoveryArchivedByMigration && isWanted(one));
  for (const session of wronged) {
    session.status = "idle";
    delete session.archivedAt;
    delete session.recoveryArchivedByMigration;
  }
  return wronged.length + archiveSurplus(store, recovered);
}

function archiveSurplus(store: JsonRecord, recovered: readonly JsonRecord[][]): number {
  const surplus = recovered.flatMap((list) =>
    list
      .filter((session) => session.status !== "archived" && !isWanted(session))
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

/** Somebody has gone on with it since its recovery, or it is all that was left of a lost list. */
function isWanted({ createdAt, updatedAt, listWasLost }: JsonRecord): boolean {
  return listWasLost === true || Date.parse(String(updatedAt)) > Date.parse(String(createdAt));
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
