import type { ScheduledDraftCard } from "../../../shared/records/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import { factsOf, type TurnCore, type TurnStartRefusal } from "../model/index.ts";
import { endWithoutTaskCore } from "./task-core.ts";

export interface OwnAnswer {
  readonly assistant: string;
  readonly scheduledDraft: ScheduledDraftCard | null;
  /** Nobody asked, as when generated pictures are shown. */
  readonly isUnprompted: boolean;
}

/**
 * Ends the turn that has begun with an answer of the application's own. Runs without a wait, so the conversation is
 * free again when it returns. Null unless the turn could not be stored.
 */
export function endWithOwnAnswer(
  core: TurnCore,
  { id: sessionId, projectId }: SessionRecord,
  { assistant, scheduledDraft, isUnprompted }: OwnAnswer,
): TurnStartRefusal | null {
  const state = core._state(sessionId);
  const captured = core.services.tasks.captureAndPersistTaskCore(factsOf(state), {
    taskContract: null,
    files: state.currentPayload?.files ?? [],
    projectId,
    characterSnapshot: state.characterWorldsSnapshot,
  });
  if (!captured.ok) return endWithoutTaskCore(core, sessionId, captured.reason);
  core._emit(sessionId, "turn.started", {
    text: state.currentPayload?.text ?? "",
    ...(isUnprompted && { unprompted: true }),
    queueLength: state.queue.length,
    engine: { localAssistant: true },
    taskContract: null,
    turnPolicy: null,
  });
  state.assistantText = assistant;
  void core._finalize(sessionId, "turn.completed", { assistant, scheduledDraft, resultFromCli: false });
  return null;
}
