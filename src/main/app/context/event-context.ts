import { isPlainRecord } from "../../base/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import type { EventContext, TurnState } from "../../turn/index.ts";

export interface EventContextSources {
  readonly sessions: Pick<SessionManager, "findById"> & {
    readonly turns: Pick<SessionManager["turns"], "resolveTurnOwnerScope">;
  };
  /** Undefined while the turns are still being put together. */
  getState(sessionId: string): TurnState | undefined;
}

/**
 * What every event of a conversation is stamped with. The turn's own owner comes first: whoever signs in while it
 * runs does not take over its events.
 */
export function readEventContext(
  { sessions, getState }: EventContextSources,
  sessionId: string,
): EventContext {
  const state = getState(sessionId);
  const { taskRun, contextSnapshot, admittedTurnInput, dispatchAttemptId } = state ?? {};
  const resumeState = isPlainRecord(taskRun?.resumeState) ? taskRun.resumeState : {};
  const facts = {
    ownerScope: admittedTurnInput?.ownerScope || sessions.turns.resolveTurnOwnerScope(sessionId).ownerScope,
    projectId: sessions.findById(sessionId)?.projectId,
    taskId: taskRun?.id || contextSnapshot?.taskId,
    attemptId: dispatchAttemptId || resumeState.leadAttemptId,
  };
  return Object.fromEntries(Object.entries(facts).filter(([, fact]) => typeof fact === "string" && fact));
}
