import type { LooseRecord, RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import { errorMessage } from "../../base/index.ts";
import type { RuntimeDraft } from "../../runtime/events/index.ts";
import type { RuntimeEventRouter } from "../model/index.ts";
import { KNOWN_TYPES, TERMINAL_TYPES, TURN_OPTIONAL_TYPES } from "./event-types.ts";
import { ANSWER_HANDLERS } from "./handlers/answer.ts";
import { type DraftContext, type DraftHandlers, log, type RouterCore } from "./handlers/draft.ts";
import { NOTICE_HANDLERS } from "./handlers/notices.ts";
import { TOOL_HANDLERS } from "./handlers/tools.ts";
import { USER_REQUEST_HANDLERS } from "./handlers/user-requests.ts";

const HANDLERS: DraftHandlers = {
  ...ANSWER_HANDLERS,
  ...TOOL_HANDLERS,
  ...USER_REQUEST_HANDLERS,
  ...NOTICE_HANDLERS,

  "session.hydrated": (payload, { core, sessionId }) => {
    if (payload.agentResumeId && !core._claimAgentResumeId(sessionId, payload.agentResumeId).ok) return;
    core._emit(sessionId, "session.hydrated", payload, { turnId: null });
  },
  "runtime.control": (payload, { core, sessionId }) => core._handleRuntimeControl(sessionId, payload),
};

/** They change nothing in the turn; the second value tells whether they belong to one. */
const PASSED_ON: ReadonlyMap<string, "with turn" | "without turn"> = new Map([
  ["character.application", "with turn"],
  ["stream.metadata", "with turn"],
  ["permission.timeout", "with turn"],
  ["resume.updated", "without turn"],
  ["prompt_suggestions.updated", "without turn"],
]);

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
      const context: DraftContext = {
        core,
        sessionId,
        state,
        source: draft.source || "runtime",
        now: now(),
        emit: (type, payload) => core._emit(sessionId, type, payload),
      };
      try {
        handleDraft(draft, context);
      } catch (error) {
        log.warn("runtime draft handler failed open: %s", errorMessage(error));
      }
    },
  };
}

function handleDraft({ type, payload }: RuntimeDraft, context: DraftContext): void {
  // The table pairs each type with its own payload, which the compiler can't follow through a lookup.
  const handler = HANDLERS[type] as ((payload: LooseRecord, context: DraftContext) => void) | undefined;
  if (handler) {
    handler(payload ?? {}, context);
    return;
  }
  const passing = PASSED_ON.get(type);
  if (passing && isEventType(type)) {
    context.core._emit(
      context.sessionId,
      type,
      payload ?? {},
      passing === "without turn" ? { turnId: null } : {},
    );
  } else if (!isEventType(type) || !TERMINAL_TYPES.has(type)) {
    const detail = `Unhandled runtime draft ${type}`;
    context.emit("engine.warning", { notice: { code: "unknownRuntimeDraft", level: "warning", detail } });
  }
}

const isEventType = (type: string): type is RuntimeEventType => KNOWN_TYPES.has(type);
