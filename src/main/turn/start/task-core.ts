import type { LooseRecord } from "../../../shared/runtime-events/index.ts";
import type { EnginePayload, TurnRunner } from "../model/index.ts";
import type { EngineInput } from "./engine-input.ts";
import type { TurnAbilities } from "./plan-turn.ts";
import type { ReadableMessage } from "./read-attachments.ts";
import { mustBeCurrent, StartEnded, type StartingTurn } from "./starting-turn.ts";

/** Stores all that the turn works from, so that a later turn can continue it. Without that no turn starts. */
export function captureTaskCore(
  turn: StartingTurn,
  given: {
    readonly message: ReadableMessage;
    readonly abilities: TurnAbilities;
    readonly input: EngineInput;
    readonly sourceTaskCore: LooseRecord | null;
  },
): void {
  const { core, session, state, startedAt } = turn;
  const { message, abilities, input, sourceTaskCore } = given;
  const captured = core.services.tasks.captureAndPersistTaskCore(core, session, state, {
    taskContract: state.taskContract,
    contextMemory: input.memory.memory,
    files: message.files,
    projectId: session.projectId,
    documentEvidence: state.evidenceLedger?.summary() ?? null,
    characterContext: input.payload.characterContext ?? null,
    capabilityReadiness: abilities.readiness,
    sourceTaskCore,
    capturedAt: startedAt,
  });
  if (!captured.ok) throw new StartEnded(captured.result);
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
  mustBeCurrent(turn);
  if (decision) payload.trace.preTurnCompaction = decision;
}
