/*
 * Stops a turn while the user has to decide on a permission, a question or a hook, and lets it go
 * on afterwards. Open requests wait in three maps of the turn state, keyed by request id; the turn
 * counts as waiting until all three are empty. Permissions also touch the tool call they belong
 * to, since waiting time must not count as running time.
 */
import type { RuntimeEventPayload } from "../../../../shared/runtime-events/index.ts";
import { restartToolClock } from "../../../../shared/turn/index.ts";
import type { TurnState } from "../../model/index.ts";
import { type DraftContext, type DraftHandlers, enterPhase } from "./draft.ts";

type PendingRequests = "pendingPermissions" | "pendingQuestions" | "pendingHooks";

/** The turn waits for an answer of the user. */
export function hasPendingUserBlocks(state: TurnState): boolean {
  return state.pendingPermissions.size + state.pendingQuestions.size + state.pendingHooks.size > 0;
}

type RequestType = "permission.requested" | "user_question.requested" | "hook.requested";
type AnswerType = "permission.resolved" | "user_question.resolved" | "hook.resolved";

/**
 * Builds the handler for one kind of request. The request is stored before the event goes out, and
 * a repeated request id replaces its entry instead of counting twice.
 */
const asked =
  <Type extends RequestType>(
    type: Type,
    pendingOf: (state: TurnState) => Map<string, RuntimeEventPayload<Type>>,
    code: string,
    message: string,
  ) =>
  (payload: RuntimeEventPayload<Type>, { core, sessionId, state, emit }: DraftContext): void => {
    enterPhase(state, "awaiting_user");
    pendingOf(state).set(payload.requestId, payload);
    core.taskRunRuntime.markAwaitingUser(sessionId, code, message);
    emit(type, payload);
  };

const answered =
  <Type extends AnswerType>(type: Type, ...pending: readonly PendingRequests[]) =>
  (payload: RuntimeEventPayload<Type>, { core, sessionId, state, emit }: DraftContext): void => {
    // Deleting an id that a map doesn't hold does nothing, so several maps can be tried.
    for (const requests of pending) state[requests].delete(payload.requestId);
    // With a permission and a question open, answering one leaves a count of 1: the turn keeps
    // waiting, but the event is still sent.
    if (!hasPendingUserBlocks(state)) {
      // Another draft may have moved the phase on in the meantime, and that phase is kept.
      if (state.phase === "awaiting_user") enterPhase(state, "streaming");
      core.taskRunRuntime.markUserAnswered(sessionId);
    }
    emit(type, payload);
  };

/** Until it is allowed a call changes nothing, whatever is saved beside its card. */
function noteWaiting({ state }: DraftContext, { callId }: RuntimeEventPayload<"permission.requested">): void {
  const tool = state.tools.get(callId ?? "");
  // Should the call end while its start is missing, `tool.done` reports no duration.
  if (tool?.status === "running") delete tool.startedAt;
}

/** A call whose card went away unanswered never ran, and the engine will not say so. */
function noteDecision(
  { core, sessionId, state }: DraftContext,
  { requestId, cancelled, offlineCall }: RuntimeEventPayload<"permission.resolved">,
): void {
  if (offlineCall) state.offlineCalls.add(offlineCall);
  // The call id is known only from the open request, so this must run before `answered` deletes
  // it.
  const callId = state.pendingPermissions.get(requestId)?.callId;
  if (callId) core.services.workspace.captureAgain(sessionId, callId);
  restartToolClock(state, callId, Date.now());
  const tool = state.tools.get(callId ?? "");
  // A call that is unknown or has already ended keeps its record as it is.
  if (tool?.status !== "running") return;
  // What the user has saved while the card was open is not the call's work.
  tool.startedAt = Date.now();
  if (cancelled) tool.metadata = { ...tool.metadata, refused: true, userAnswer: "none" };
}

const askedForPermission = asked(
  "permission.requested",
  (state) => state.pendingPermissions,
  "permission_requested",
  "Waiting for permission",
);

export const USER_REQUEST_HANDLERS: DraftHandlers = {
  "permission.requested": (payload, context) => {
    noteWaiting(context, payload);
    askedForPermission(payload, context);
  },
  "user_question.requested": asked(
    "user_question.requested",
    (state) => state.pendingQuestions,
    "user_question_requested",
    "Waiting for user answer",
  ),
  "hook.requested": asked(
    "hook.requested",
    (state) => state.pendingHooks,
    "hook_requested",
    "Waiting for hook decision",
  ),
  // The end of a question may be reported under this name too.
  "permission.resolved": (payload, context) => {
    // Must come first: the next step removes the request that `noteDecision` looks up.
    noteDecision(context, payload);
    answered("permission.resolved", "pendingPermissions", "pendingQuestions")(payload, context);
  },
  "user_question.resolved": answered("user_question.resolved", "pendingQuestions"),
  "hook.resolved": answered("hook.resolved", "pendingHooks"),
};
