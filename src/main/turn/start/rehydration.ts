import { errorMessage, getLogger } from "../../base/index.ts";
import { addLayersToEngineText } from "../../engine-text/index.ts";
import type { TurnCore } from "../model/index.ts";
import { readHistory } from "./turn-intelligence.ts";

type Question = Parameters<TurnCore["services"]["context"]["withSessionRehydratePrefix"]>[0];

const log = getLogger("turn-orchestrator");

const WITHOUT_HISTORY =
  "This conversation has earlier messages, which the user still sees and you do not have. If the request depends " +
  "on them, say so and ask for what you need. Do not guess what they said.";

/** The one way by which a conversation's stored history gets into an engine text. */
export function rehydrate(core: TurnCore, question: Question): { text: string; rehydrated: boolean } {
  const { id } = question.session;
  const resumed = core.services.context.withSessionRehydratePrefix(question);
  core._state(id).legacyContextHydrated ||= resumed.legacyContextHydrated;
  if (resumed.rehydrated) core._emit(id, "session.hydrated", { source: "local-bootstrap" }, { turnId: null });
  return resumed;
}

/**
 * For a prompt that is about to go to an empty engine session, which the turn's start can't always foresee. When the
 * history can't be added, the model is told so here and the user at the turn's end.
 */
export function textForEmptyEngineSession(core: TurnCore, sessionId: string, text: string): string {
  const { sessionManager, projectManager } = core.services;
  const state = core._state(sessionId);
  const { enginePayload: payload } = state;
  const session = sessionManager.findById(sessionId);
  if (!session || !payload || payload.trace.rehydrated) return text;
  const { committedMessages, sessionSummary: summary } = readHistory(core.services, sessionId);
  const messages = committedMessages.filter(({ turnId }) => turnId !== state.turnId);
  // Failed tries at this same request are no history.
  const hasHistory = messages.some(({ role, content, failed }) =>
    role === "user" ? content !== payload.rawText : !failed && Boolean(content),
  );
  if (!hasHistory && !summary) return text;
  try {
    const resumed = rehydrate(core, {
      coldStart: true,
      usedResume: false,
      session: { ...session, messages },
      project: projectManager.find(session.projectId),
      userText: text,
      summary,
    });
    payload.trace.rehydrated = resumed.rehydrated;
    if (resumed.rehydrated) return resumed.text;
  } catch (error) {
    log.warn("history not given to a fresh engine session: %s", errorMessage(error));
  }
  state.contextLost = true;
  return addLayersToEngineText(text, { platformContext: WITHOUT_HISTORY });
}
