/*
 * Takes one draft at a time from a runner, finds the conversation's state and hands the payload to
 * the handler for its type. Handlers change that state and emit events through the core, which
 * passes them to the event bus. A draft that needs a turn is dropped when none is active, and a
 * failing handler is logged without reaching the runner.
 */
import type { RuntimeEventPayload, RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import { errorMessage } from "../../base/index.ts";
import type { RuntimeDraftOf, RuntimeDraftType } from "../../runtime/index.ts";
import type { RuntimeEventRouter } from "../model/index.ts";
import { isTerminalType, TURN_OPTIONAL_TYPES } from "./event-types.ts";
import { ANSWER_HANDLERS } from "./handlers/answer.ts";
import { type DraftContext, type DraftHandlers, log, type RouterCore } from "./handlers/draft.ts";
import { NOTICE_HANDLERS } from "./handlers/notices.ts";
import { TOOL_HANDLERS } from "./handlers/tools.ts";
import { USER_REQUEST_HANDLERS } from "./handlers/user-requests.ts";

/** For drafts that change nothing in the turn. */
const passOn =
  <Type extends RuntimeEventType>(type: Type, options?: { readonly turnId: null }) =>
  (payload: RuntimeEventPayload<Type>, { core, sessionId }: DraftContext): void =>
    void core._emit(sessionId, type, payload, options);

/**
 * One table for all drafts. With the same key twice, the later entry would silently win.
 */
const HANDLERS: DraftHandlers = {
  ...ANSWER_HANDLERS,
  ...TOOL_HANDLERS,
  ...USER_REQUEST_HANDLERS,
  ...NOTICE_HANDLERS,

  "session.hydrated": (payload, { core, sessionId }) => {
    // The claim comes before the event, so a refused session is never announced. A payload without
    // an id has nothing to claim and goes straight out.
    if (payload.agentResumeId && !core._claimAgentResumeId(sessionId, payload.agentResumeId).ok) return;
    core._emit(sessionId, "session.hydrated", payload, { turnId: null });
  },
  "runtime.control": (payload, { core, sessionId }) => core._handleRuntimeControl(sessionId, payload),

  "character.application": passOn("character.application"),
  "stream.metadata": passOn("stream.metadata"),
  "permission.timeout": passOn("permission.timeout"),
  "resume.updated": passOn("resume.updated", { turnId: null }),
  "prompt_suggestions.updated": passOn("prompt_suggestions.updated", { turnId: null }),
};

/**
 * Turns what a runner reports into the state of the conversation's turn, and tells everyone who follows it. It
 * never ends a turn: ends are the finalizer's.
 */
export function createTurnRuntimeEventRouter(
  core: RouterCore,
  now: () => number = Date.now,
): RuntimeEventRouter {
  return {
    applyDraft(sessionId, draft) {
      const state = core._state(sessionId);
      if (!state.turnId && !TURN_OPTIONAL_TYPES.has(draft.type)) {
        log.debug("dropped orphan %s (no active turn)", draft.type);
        return;
      }
      // `now` is read once per draft, so all times that a handler takes from here agree.
      const context: DraftContext = {
        core,
        sessionId,
        state,
        source: draft.source || "runtime",
        now: now(),
        emit: (type, payload) => core._emit(sessionId, type, payload),
      };
      // Nothing is rolled back: what a handler changed before it threw stays in the state.
      try {
        handleDraft(draft, context);
      } catch (error) {
        log.warn("runtime draft handler failed open: %s", errorMessage(error));
      }
    },
  };
}

function handleDraft<Type extends RuntimeDraftType>(
  { type, payload }: RuntimeDraftOf<Type>,
  context: DraftContext,
): void {
  const handler: DraftHandlers[Type] = HANDLERS[type];
  if (handler) handler(payload, context);
  else if (!isTerminalType(type)) {
    // Reached only for types that end no turn: "turn.completed" has no handler and leaves no
    // trace, while "engine.dreamt" becomes a warning.
    const detail = `Unhandled runtime draft ${type}`;
    context.emit("engine.warning", { notice: { code: "unknownRuntimeDraft", level: "warning", detail } });
  }
}
