import type { EventContext } from "../../shared/runtime-events/index.ts";
import type { TurnFacts } from "../../shared/turn/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import type { TaskServices } from "../tasks/index.ts";

export interface EventContextSources {
  readonly sessions: Pick<SessionManager, "findById"> & {
    readonly turns: Pick<SessionManager["turns"], "resolveTurnOwnerScope">;
  };
  readonly tasks: Pick<TaskServices, "taskOfTurn">;
  /** Undefined while the turns are still being put together. */
  factsOfTurn(sessionId: string): Pick<TurnFacts, "ownerScope" | "dispatchAttemptId"> | undefined;
}

/**
 * What every event of a conversation is stamped with. The turn's own owner comes first: whoever signs in while it
 * runs does not take over its events.
 */
export function readEventContext(
  { sessions, tasks, factsOfTurn }: EventContextSources,
  sessionId: string,
): EventContext {
  const { ownerScope, dispatchAttemptId } = factsOfTurn(sessionId) ?? {};
  const { taskRun, taskCore } = tasks.taskOfTurn(sessionId);
  const facts = {
    ownerScope: ownerScope || sessions.turns.resolveTurnOwnerScope(sessionId).ownerScope,
    projectId: sessions.findById(sessionId)?.projectId,
    taskId: taskRun?.id || taskCore?.taskId,
    attemptId: dispatchAttemptId || taskRun?.resumeState.leadAttemptId,
  };
  return Object.fromEntries(Object.entries(facts).filter(([, fact]) => typeof fact === "string" && fact));
}
