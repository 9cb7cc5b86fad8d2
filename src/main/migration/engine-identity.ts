import { statSync } from "node:fs";
import { listOf } from "../../shared/values/index.ts";
import { errorMessage, writeJsonFileAtomic } from "../base/index.ts";
import { appVersion, resolveOpencodeCommand, userDataPath } from "../config/index.ts";
import { persistedSessions } from "../sessions/index.ts";
import { tell, warn } from "./report.ts";
import { readRecord, sessionStorePath } from "./session-store.ts";

interface EngineIdentity {
  size: number;
  mtimeMs: number;
  appVersion: string;
}

/** What ties a conversation to a session of the engine. The marks say that old history was replayed into it. */
const RESUME_LINK = [
  "agentResumeId",
  "claudeSessionId",
  "legacyContextHydratedAgentResumeId",
  "legacyContextHydratedAt",
];

/**
 * Another engine may not understand the sessions of the former one: then every conversation starts a new
 * session with its next message. Without an engine nothing happens. False when the same engine and the same
 * version of ours ran last.
 */
export function migrateEngineSessionCompatibility(
  resetSessionEngineCache: (sessionId: string) => void,
): boolean {
  const current = bundledEngineFingerprint();
  if (!current) return true;
  const file = userDataPath("engine-identity.json");
  const previous = readRecord(file);
  if (
    previous?.size === current.size &&
    previous.mtimeMs === current.mtimeMs &&
    previous.appVersion === current.appVersion
  )
    return false;
  clearAllSessionResumeIds(resetSessionEngineCache);
  writeJsonFileAtomic(file, current);
  if (previous) tell("engine bundle identity changed — cleared session resume state");
  return true;
}

export function bundledEngineFingerprint(): EngineIdentity | null {
  try {
    const executable = resolveOpencodeCommand();
    if (!executable) return null;
    const { size, mtimeMs } = statSync(executable);
    return { size, mtimeMs: Math.trunc(mtimeMs), appVersion: appVersion() };
  } catch {
    return null;
  }
}

/** Gives the number of conversations that lost a resume id. */
export function clearAllSessionResumeIds(resetSessionEngineCache: (sessionId: string) => void): number {
  const file = sessionStorePath();
  const store = readRecord(file);
  if (!store) return 0;
  let cleared = 0;
  for (const session of persistedSessions(store)) {
    if (typeof session.id !== "string" || !session.id) continue;
    if ("agentResumeId" in session || "claudeSessionId" in session) {
      // The engine keeps the session, which must still be found when the conversation is deleted.
      const { formerEngineSessionIds: former, agentResumeId } = session;
      if (agentResumeId) session.formerEngineSessionIds = [...listOf(former), agentResumeId];
      for (const member of RESUME_LINK) delete session[member];
      cleared += 1;
    }
    try {
      resetSessionEngineCache(session.id);
    } catch (error) {
      // What stays is only rubbish: nothing refers to it any more.
      warn(`engine files of ${session.id} stay: ${errorMessage(error)}`);
    }
  }
  if (cleared > 0) {
    writeJsonFileAtomic(file, store);
    tell(`cleared resume ids for ${cleared} session(s)`);
  }
  return cleared;
}
