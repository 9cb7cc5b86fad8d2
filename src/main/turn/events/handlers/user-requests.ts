import type { LooseRecord, RuntimeEventType } from "../../../../shared/runtime-events/index.ts";
import type { TurnState } from "../../model/index.ts";
import { type DraftContext, type DraftHandlers, enterPhase } from "./draft.ts";

type PendingRequests = "pendingPermissions" | "pendingQuestions" | "pendingHooks";

/** The turn waits for an answer of the user. */
export function hasPendingUserBlocks(state: TurnState): boolean {
  return state.pendingPermissions.size + state.pendingQuestions.size + state.pendingHooks.size > 0;
}

const asked =
  (type: RuntimeEventType, pending: PendingRequests, code: string, message: string) =>
  (payload: LooseRecord, { core, sessionId, state, emit }: DraftContext): void => {
    enterPhase(state, "awaiting_user");
    state[pending].set(String(payload.requestId), payload);
    core.taskRunRuntime.markAwaitingUser(sessionId, code, message);
    emit(type, payload);
  };

const answered =
  (type: RuntimeEventType, ...pending: readonly PendingRequests[]) =>
  (payload: LooseRecord, { state, emit }: DraftContext): void => {
    for (const requests of pending) state[requests].delete(String(payload.requestId));
    if (state.phase === "awaiting_user" && !hasPendingUserBlocks(state)) enterPhase(state, "streaming");
    emit(type, payload);
  };

export const USER_REQUEST_HANDLERS: DraftHandlers = {
  "permission.requested": asked(
    "permission.requested",
    "pendingPermissions",
    "permission_requested",
    "Waiting for permission",
  ),
  "user_question.requested": asked(
    "user_question.requested",
    "pendingQuestions",
    "user_question_requested",
    "Waiting for user answer",
  ),
  "hook.requested": asked("hook.requested", "pendingHooks", "hook_requested", "Waiting for hook decision"),
  // The end of a question may be reported under this name too.
  "permission.resolved": answered("permission.resolved", "pendingPermissions", "pendingQuestions"),
  "user_question.resolved": answered("user_question.resolved", "pendingQuestions"),
  "hook.resolved": answered("hook.resolved", "pendingHooks"),
};
