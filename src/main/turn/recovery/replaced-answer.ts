import type { SessionManager } from "../../sessions/index.ts";
import { type MessageEnvelope, turnIdOf } from "../../store/index.ts";
import type { SendResult, TurnCore } from "../model/index.ts";

type AnswerCore = Pick<TurnCore, "services" | "transcriptStore" | "_emit">;

/** The answer at the conversation's end, which a repetition of its turn would replace, with what was added to it. */
export function answersToReplace(core: AnswerCore, sessionId: string): MessageEnvelope[] {
  const { sessionManager } = core.services;
  const newest = sessionManager.getLastMessage(sessionId);
  if (newest?.role !== "assistant") return [];
  const standing = sessionManager.getConversation(sessionId).filter(({ meta }) => meta?.superseded !== true);
  const last = standing.at(-1);
  if (last?.role !== "assistant") return [];
  // Behind the answer, only a further look at it that brought no news may be hidden.
  if (newest.id !== last.id && newest.meta?.supersededByTurnId !== turnIdOf(last)) return [];
  const first = standing.findLast((message) => last.meta?.addsTo && turnIdOf(message) === last.meta.addsTo);
  return first?.role === "assistant" ? [last, first] : [last];
}

/**
 * A turn that was stopped before its first word has stored no answer, and the page shows its end from its events. An
 * empty one lets that end be replaced like any other.
 */
export function storeWordlessEnd(sessionManager: SessionManager, sessionId: string): void {
  const newest = sessionManager.getLastMessage(sessionId);
  const turnId = newest?.role === "user" && turnIdOf(newest);
  if (turnId && sessionManager.turns.getTurnInputByTurnId(sessionId, turnId)?.terminalType)
    sessionManager.pushMessageTo(sessionId, "assistant", "", null, { turnId });
}

/**
 * Hides the old answer once the new turn is accepted. Exactly that one: the new turn may have stored its own
 * already. It is marked rather than removed, since the engine keeps a copy that would show in its place.
 */
export function replaceAnswer(
  core: AnswerCore,
  sessionId: string,
  answer: MessageEnvelope,
  successor: Pick<SendResult, "turnId">,
): void {
  const { transcriptStore, services } = core;
  const turnId = turnIdOf(answer);
  const newTurnId = successor.turnId ?? "";
  const marked = turnId && transcriptStore.supersedeAssistantTurn(sessionId, turnId, newTurnId);
  if (!marked && services.sessionManager.getLastMessage(sessionId)?.id === answer.id)
    transcriptStore.removeLastAssistantMessage(sessionId);
  if (turnId) core._emit(sessionId, "assistant.supersedes", { supersedes: turnId }, { turnId });
}

/** These go over an answer and add to it. */
export const isSecondPass = (kind = ""): boolean =>
  kind === "evidence_verify_retry" || kind === "document_verify_retry";
