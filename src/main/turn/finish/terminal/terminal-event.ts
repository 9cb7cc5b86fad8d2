import { factsOf } from "../../model/index.ts";
import type { ArchivedAnswer } from "./completion.ts";
import { attempt, type Ending } from "./ending.ts";

/** The turn's end as everyone sees it. Nothing more is said of the turn after this. */
export function announceEnd(
  { core, sessionId, state, type, payload }: Ending,
  assistant: string,
  { record, messageId }: ArchivedAnswer,
  persisted: boolean,
): void {
  state.terminalEmitted = true;
  core.services.tasks.markTerminalTaskResultDelivered(factsOf(state), type, { messageId, persisted });
  try {
    const toolsSummary = { count: state.tools.size };
    core._emit(sessionId, type, { ...payload, assistant, record, messageId, toolsSummary });
  } catch (error) {
    // The page still waits for an end.
    state.terminalEmitted = false;
    throw error;
  }
}

/** Those who act on ended turns. The turn has ended, whatever they make of it. */
export function tellFollowers(ending: Ending, assistant: string): void {
  const { core, sessionId, state, type, payload, isProven } = ending;
  const { schedules, sessionManager } = core.services;
  const runId = state.scheduledTask?.runId;
  if (runId)
    attempt("scheduled task completeRun failed: %s", () =>
      schedules.completeRunById(runId, type, { ...payload, assistant }),
    );
  attempt("sub-agent watches not cleared: %s", () => core.subagentRuntime.clearAllWatches(sessionId));
  attempt("conversation not named: %s", () => sessionManager.nameAfterMessage(sessionId));
  if (type !== "turn.completed" || !isProven) return;
  attempt("scene memory advance failed open: %s", () => state.characterTurn?.advanceOnCompleted?.(assistant));
}
