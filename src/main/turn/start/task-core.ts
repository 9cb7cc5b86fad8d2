/*
 * Puts on record what a starting turn works from, and makes room for it in the engine's context.
 * The capture hands the turn's facts, files, memory trace and abilities to the tasks service, then
 * copies what comes back into the trace of the payload, so the payload must be built first. If the
 * service refuses, the turn is ended as failed and a StartEnded carries the same reason to the
 * start. The compaction writes its decision into a payload's trace too, but it waits for the
 * runtime, and so must check afterwards that the turn is still current.
 */
import type { TaskCore } from "../../../shared/records/index.ts";
import type { Stored } from "../../../shared/values/index.ts";
import type { EnginePayload, TurnRunner } from "../model/index.ts";
import { factsOf, type TurnCore, type TurnStartRefusal } from "../model/index.ts";
import type { EngineInput } from "./engine-input.ts";
import type { TurnAbilities } from "./plan-turn.ts";
import type { ReadableMessage } from "./read-attachments.ts";
import { mustBeCurrent, StartEnded, type StartingTurn } from "./starting-turn.ts";

const TASK_CORE_NOT_SAVED = "任务上下文保存失败，未开始执行。请重试。";

/** Stores all that the turn works from, so that a later turn can continue it. Without that no turn starts. */
export function captureTaskCore(
  turn: StartingTurn,
  given: {
    readonly message: ReadableMessage;
    readonly abilities: TurnAbilities;
    readonly input: EngineInput;
    readonly sourceTaskCore: Stored<TaskCore> | null;
  },
): void {
  const { core, session, state } = turn;
  const { message, abilities, input, sourceTaskCore } = given;
  const captured = core.services.tasks.captureAndPersistTaskCore(factsOf(state), {
    taskContract: state.taskContract,
    contextMemory: input.memory.trace,
    files: message.files,
    projectId: session.projectId,
    documentEvidence: state.evidenceLedger?.summary() ?? null,
    characterSnapshot: state.characterWorldsSnapshot,
    characterContext: input.payload.characterContext ?? null,
    capabilityReadiness: abilities.readiness,
    sourceTaskCore,
  });
  // The service's reason serves twice: as the code of the failed turn and as the error of the
  // answer.
  if (!captured.ok) throw new StartEnded(endWithoutTaskCore(core, session.id, captured.reason));
  const { trace } = input.payload;
  // The payload is changed in place, so whoever holds the same object sees the snapshot too.
  trace.contextSnapshot = captured.taskCore.contextSnapshot;
  if (captured.recoveryContext) trace.recoveryContext = captured.recoveryContext;
}

export function endWithoutTaskCore(core: TurnCore, sessionId: string, reason: string): TurnStartRefusal {
  const payload = { failed: true, assistant: TASK_CORE_NOT_SAVED, code: reason, errorCode: reason };
  // Not awaited, because the capture is synchronous: the answer can be on its way before the
  // turn's end is complete.
  void core._finalize(sessionId, "turn.failed", payload);
  return { ok: false, error: reason };
}

/** Makes room in the engine's context when this turn would not fit. */
export async function compactBeforeTurn(
  turn: StartingTurn,
  runner: TurnRunner,
  payload: EnginePayload,
): Promise<void> {
  const { core, session, state } = turn;
  const { contextCompactionRuntime } = core;
  const snapshot = state.characterWorldsSnapshot;
  const decision = await contextCompactionRuntime.maybeCompactBeforeTurn(
    session.id,
    runner,
    payload,
    snapshot,
  );
  // The turn may have been stopped during the compaction. This throws then, and the decision is
  // not written.
  mustBeCurrent(turn);
  payload.trace.preTurnCompaction = decision;
}
