import type { TurnRecord } from "../../../../shared/records/index.ts";
import type { AnswerEvidenceResult } from "../../../evidence/index.ts";
import { compactTaskRun } from "../../../tasks/index.ts";
import { factsOf, isScene } from "../../model/index.ts";
import { attempt, type Ending } from "./ending.ts";

/** Says how the task of the turn ended. True when its result was stored. */
export function completeTask(
  { core, sessionId, state, type, payload }: Ending,
  record: TurnRecord,
  judgement: AnswerEvidenceResult | null,
): boolean {
  const { tasks } = core.services;
  core.taskRunRuntime.complete(sessionId, type, {
    evidenceGateAssessment: judgement?.assessment ?? null,
    evidenceSummary: judgement ? judgement.evidenceSummary : (state.evidenceLedger?.summary() ?? null),
    fileChangeCount: record.fileChanges.length,
    artifactCount: record.artifacts.length,
    outcomeUnknown: payload.errorCode === "DISPATCH_OUTCOME_UNKNOWN",
  });
  const { taskRun } = tasks.taskOfTurn(sessionId);
  if (taskRun) record.meta.taskRun = compactTaskRun(taskRun);
  return tasks.persistTerminalTaskResult(factsOf(state), type);
}

export interface ArchivedAnswer {
  /** Null when the turn left nothing to keep. */
  readonly record: TurnRecord | null;
  /** "" when nothing was stored. */
  readonly messageId: string;
}

/** Puts the answer into the transcript. */
export function archiveAnswer(
  { core, sessionId, state, type, payload }: Ending,
  text: string,
  record: TurnRecord,
): ArchivedAnswer {
  const isRepetition = Boolean(state.lastStartOptions?.replacedMessageIds?.length);
  // A second pass without news says nothing, and what is hidden of it must be stored, or its events tell it again.
  const hasResult =
    // Below the answer that it leaves standing, nothing else would tell of this attempt.
    isRepetition ||
    record.assistantText !== "" ||
    state.tools.size > 0 ||
    record.fileChanges.length > 0 ||
    record.resultBlocks.length > 0;
  if (!hasResult && type !== "turn.failed" && type !== "turn.stalled") return { record: null, messageId: "" };
  if (text) {
    const { scheduledDraft } = payload;
    core._emit(sessionId, "assistant.final", {
      assistant: text,
      failed: type === "turn.failed",
      ...(scheduledDraft && { scheduledDraft }),
    });
  }
  const committed = attempt("turn archive commit failed: %s", () =>
    core.turnArchive.commit(sessionId, record, {
      isScene: isScene(state),
      isInVain: isRepetition && !(type === "turn.completed" && text),
    }),
  );
  return { record, messageId: committed?.id ?? "" };
}
