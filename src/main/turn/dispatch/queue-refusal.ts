import {
  beginTurnState,
  type FinalizePayload,
  type QueueItem,
  type TurnCore,
  type TurnStartRefusal,
} from "../model/index.ts";

/** Nothing that the user or time can do lets this very message start. */
const FINAL_REFUSALS = ["NO_PROJECT", "INVALID_MODEL_SELECTION", "SCHEDULED_RUN_UNKNOWN"];

/** How a message ends whose turn never began; null while it is worth another try. */
export function endOfRefusedItem({ error, detail, cancelled }: TurnStartRefusal): {
  readonly type: "turn.interrupted" | "turn.failed";
  readonly payload: FinalizePayload;
} | null {
  if (cancelled) return { type: "turn.interrupted", payload: { interrupted: true, assistant: "" } };
  if (!FINAL_REFUSALS.includes(error)) return null;
  const payload = { failed: true, assistant: detail || error, errorCode: error, retryable: true };
  return { type: "turn.failed", payload };
}

/** Ends such a message where the user sees it: the words in the conversation, and what became of them. */
export async function endUnstartedItem(
  core: TurnCore,
  sessionId: string,
  item: QueueItem,
  { type, payload }: NonNullable<ReturnType<typeof endOfRefusedItem>>,
): Promise<void> {
  const { text, displayFiles, options, admittedTurnInput } = item;
  if (!admittedTurnInput) return;
  const { turnId, admittedSeq } = admittedTurnInput;
  if (options.recordUser) {
    const files = displayFiles.length > 0 ? displayFiles : null;
    core.transcriptStore.commitUserMessage(sessionId, { text, files, turnId });
    core._emit(sessionId, "user.committed", { text, files }, { turnId });
  }
  const state = core._state(sessionId);
  beginTurnState(state, { turnId, options: { ...options, fromQueue: true }, modelRoute: null });
  state.admittedTurnInput = admittedTurnInput;
  state.admittedSeq = admittedSeq;
  state.currentPayload = { rawText: text, text, files: item.files, displayFiles };
  const { scheduledTaskId: id = null, scheduledTaskRunId: runId, scheduledTaskTitle: title = null } = options;
  state.scheduledTask = runId ? { id, runId, title } : null;
  await core._finalize(sessionId, type, payload);
}
