import type { TaskCore } from "../../../shared/records/index.ts";
import { needsUserFirst } from "../../runtime/index.ts";
import type { ParentClosureHost, ParentClosureSource } from "../../tasks/index.ts";
import { isSideEffectFreeToolRun } from "../../tools/index.ts";
import { hasPendingUserBlocks } from "../events/index.ts";
import {
  hasNewWords,
  type SendOptions,
  type TurnCore,
  type TurnFailure,
  type TurnState,
} from "../model/index.ts";
import { requestOfTurn, sameLimits } from "./repeated-request.ts";
import { isSecondPass, mereEndsOf } from "./replaced-answer.ts";

/** The model has to be told of these. A turn that has changed something is never repeated, so it can only go on. */
const TOLD_BY_RESCUE = ["TRUNCATED_TURN_END", "MALFORMED_TOOL_CALL_TEXT"];

const isRescuedByRepeating = ({ wasRescueAttempt, tools }: TurnState, code: string) =>
  !wasRescueAttempt && TOLD_BY_RESCUE.includes(code) && isSideEffectFreeToolRun([...tools.values()]);

const hasMessageWaiting = ({ queue }: TurnState): boolean =>
  queue.some(({ options }) => hasNewWords(options) && !options.localAssistant);

/** Copies what a parent task needs to go on, before the end of the turn clears it. */
export function captureParentClosureSource(
  { services }: Pick<TurnCore, "services">,
  state: TurnState,
  end: ParentClosureSource["end"],
  failure: TurnFailure | null,
): ParentClosureSource {
  const { sessionId, turnId, enginePayload, currentPayload } = state;
  return {
    turnId,
    taskContract: state.taskContract ?? state.pendingTaskContract,
    taskCoreFingerprint: String(services.tasks.taskOfTurn(sessionId).taskCore?.fingerprint ?? ""),
    objective: (enginePayload?.rawText || currentPayload?.rawText || "").trim(),
    files: [...(enginePayload?.files ?? [])],
    limits: { ...sameLimits(state.lastStartOptions ?? {}) },
    tools: [...state.tools.values()].map((tool) => ({ ...tool })),
    end,
    failure: failure && {
      lasts: failure.retried === true || needsUserFirst(failure.code),
      hasOwnRescue: isRescuedByRepeating(state, failure.code),
    },
    hasPendingUserInput: hasPendingUserBlocks(state),
    isFollowed: hasMessageWaiting(state),
    wasFurtherPass:
      currentPayload?.parentClosureRecovery === true || isSecondPass(state.lastStartOptions?.recovery?.kind),
  };
}

/** How the continuation of a parent task reaches its conversation. */
export function parentClosureHost(core: TurnCore): ParentClosureHost {
  return {
    hasNewerMessage(sessionId, sourceTurnId) {
      const state = core._state(sessionId);
      const { lastTurnId } = state;
      // After a restart the user may have written before this is looked at.
      return hasMessageWaiting(state) || (lastTurnId !== null && lastTurnId !== sourceTurnId);
    },
    emit: (sessionId, payload) =>
      core._emit(sessionId, "turn.parent_closure_recovery", payload, { turnId: null }),
    emitNotice: (sessionId, notice) => core._emitEngineNotice(sessionId, notice),
    sendContinuation(sessionId, { files, limits, turnId, sourceTurnId, sourceTaskCore, guidance }) {
      // With what the user has added while it ran: that may have corrected it.
      const request = requestOfTurn(core, sessionId, sourceTurnId)?.text ?? "";
      return core.sendUserMessage(sessionId, request, files, {
        ...sameLimits(limits as SendOptions),
        recordUser: false,
        // While the engine stops, it waits in the queue, where it would pass for a new message.
        queueVisibility: "background",
        spawnEngine: true,
        turnId,
        sourceTurnId,
        // A rewind of the request takes its continuation with it.
        repeatedTurnId: sourceTurnId,
        sourceTaskCore: sourceTaskCore as TaskCore | null,
        recovery: { kind: "parent_task_closure", guidance },
        // Where its source was to replace an answer, the two do so together.
        replacedMessageIds: [
          ...(core._state(sessionId).lastStartOptions?.replacedMessageIds ?? []),
          ...mereEndsOf(core, sessionId, sourceTurnId),
        ],
      });
    },
  };
}
