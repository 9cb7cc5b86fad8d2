import { rmSync } from "node:fs";
import { errorMessage, getLogger } from "../base/index.ts";
import { openChangesPath, sessionGuideDir } from "../config/index.ts";
import { removeEngineFolder } from "./engine-cache.ts";
import { engineSessionsOf } from "./resume-links.ts";
import type { SessionContext } from "./session-context.ts";
import type { SessionRecord } from "./session-record.ts";

/** The engine keeps its own copy of what was said. */
export function discardEngineSessions(
  { leftovers }: SessionContext,
  sessions: readonly SessionRecord[],
): void {
  leftovers.discardEngineSessions?.(
    sessions.map((session) => ({ id: session.id, engineSessionIds: engineSessionsOf(session) })),
  );
}

/** Removes what a deleted conversation said, wherever it was kept. A failure is logged and stops nothing. */
export function discardConversation(context: SessionContext, sessionId: string): void {
  try {
    const { db, messages, turnInputs } = context.stores();
    db.writeOrKeep(() => {
      messages.deleteConversation(sessionId);
      turnInputs.eraseConversation(sessionId);
    });
  } catch (error) {
    getLogger("sessions").warn(
      "[sessions] failed to clear messages for %s: %s",
      sessionId,
      errorMessage(error),
    );
  }
  forgetSideFiles(context, sessionId);
  removeEngineFolder(sessionId);
}

/** The files beside the database that repeat what a conversation said. */
export function forgetSideFiles(context: SessionContext, sessionId: string): void {
  for (const forget of [
    () => context.stores().legacyTranscripts.discard(sessionId),
    () => context.leftovers.clearSessionSummary(sessionId),
    () => context.leftovers.forgetLessons(sessionId),
    () => rmSync(sessionGuideDir(sessionId), { recursive: true, force: true }),
    () => rmSync(openChangesPath(sessionId), { force: true }),
  ]) {
    try {
      forget();
    } catch (error) {
      getLogger("sessions").debug("[sessions] a file of %s stays: %s", sessionId, errorMessage(error));
    }
  }
}
