import { errorMessage, getLogger } from "../../base/index.ts";
import type { ContextServices } from "../../context/index.ts";
import { addLayersToEngineText } from "../../engine-text/index.ts";
import type { TurnCore } from "../model/index.ts";
import { readHistory } from "./turn-intelligence.ts";

type Question = Parameters<ContextServices["withSessionRehydratePrefix"]>[0];

const log = getLogger("turn-orchestrator");

const WITHOUT_HISTORY =
  "This conversation has earlier messages, which the user still sees and you do not have. If the request depends " +
  "on them, say so and ask for what you need. Do not guess what they said.";

const CONTEXT_LOST = "CONTEXT_LOST";

/** The one way by which a conversation's stored history gets into an engine text. */
export function rehydrate(
  core: TurnCore,
  id: string,
  question: Question,
): { text: string; rehydrated: boolean } {
  const resumed = core.services.context.withSessionRehydratePrefix(question);
  core._state(id).legacyContextHydrated ||= resumed.legacyContextHydrated;
  if (resumed.rehydrated) core._emit(id, "session.hydrated", { source: "local-bootstrap" }, { turnId: null });
  return resumed;
}

/** Failed tries at the same request are no history, and neither is the summary that they left. */
export function hasHistory(
  { messages, summary }: Pick<Question, "messages" | "summary">,
  request: string,
): boolean {
  if (messages.length === 0) return Boolean(summary?.lastAssistantResult);
  return messages.some(({ role, content, failed }) =>
    role === "user" ? !content || content !== request : !failed && Boolean(content),
  );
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
  if (!hasHistory({ messages, summary }, payload.rawText)) return text;
  try {
    const resumed = rehydrate(core, sessionId, {
      coldStart: true,
      usedResume: false,
      session,
      messages,
      project: projectManager.find(session.projectId),
      userText: text,
      summary,
    });
    payload.trace.rehydrated = resumed.rehydrated;
    if (resumed.rehydrated) return resumed.text;
  } catch (error) {
    log.warn("history not given to a fresh engine session: %s", errorMessage(error));
  }
  // The earlier messages are still on the screen, so without this the user takes it that the model knows them.
  const others = state.notesForAnswer.filter(({ code }) => code !== CONTEXT_LOST);
  state.notesForAnswer = [...others, { code: CONTEXT_LOST }];
  return addLayersToEngineText(text, { platformContext: WITHOUT_HISTORY });
}
