import type { TaskCore } from "../../../shared/records/index.ts";
import type { ParentClosureHost, ParentClosureSource } from "../../tasks/index.ts";
import { hasPendingUserBlocks } from "../events/index.ts";
import type { SendOptions, TurnCore, TurnState } from "../model/index.ts";
import { sameLimits } from "./repeated-request.ts";
import { isSecondPass } from "./replaced-answer.ts";

/** Copies what a parent task needs to go on, before the end of the turn clears it. */
export function captureParentClosureSource(
  { services }: Pick<TurnCore, "services">,
  state: TurnState,
  end: ParentClosureSource["end"],
  errorCode: string,
): ParentClosureSource {
  const { sessionId, turnId, enginePayload, currentPayload, wasRescueAttempt } = state;
  return {
    turnId,
    taskContract: state.taskContract ?? state.pendingTaskContract,
    taskCoreFingerprint: String(services.tasks.taskOfTurn(sessionId).taskCore?.fingerprint ?? ""),
    objective: (enginePayload?.rawText || currentPayload?.rawText || "").trim(),
    files: [...(enginePayload?.files ?? [])],
    limits: { ...sameLimits(state.lastStartOptions ?? {}) },
    tools: [...state.tools.values()].map((tool) => ({ ...tool })),
    end,
    errorCode,
    hasPendingUserInput: hasPendingUserBlocks(state),
    wasRescueAttempt,
    wasFurtherPass:
      currentPayload?.parentClosureRecovery === true || isSecondPass(state.lastStartOptions?.recovery?.kind),
  };
}

/** How the continuation of a parent task reaches its conversation. */
export function parentClosureHost(core: TurnCore): ParentClosureHost {
  return {
    emit: (sessionId, payload) =>
      core._emit(sessionId, "turn.parent_closure_recovery", payload, { turnId: null }),
    emitNotice: (sessionId, notice) => core._emitEngineNotice(sessionId, notice),
    sendContinuation: (
      sessionId,
      { objective, files, limits, turnId, sourceTurnId, sourceTaskCore, guidance },
    ) =>
      core.sendUserMessage(sessionId, objective, files, {
        ...sameLimits(limits as SendOptions),
        recordUser: false,
        spawnEngine: true,
        turnId,
        sourceTurnId,
        // A rewind of the request takes its continuation with it.
        repeatedTurnId: sourceTurnId,
        sourceTaskCore: sourceTaskCore as TaskCore | null,
        recovery: { kind: "parent_task_closure", guidance },
      }),
  };
}
