import { type MessageEnvelope, turnIdOf } from "../../store/index.ts";
import type { SendResult, TurnCore, TurnState } from "../model/index.ts";

type AnswerCore = Pick<TurnCore, "services" | "transcriptStore" | "_emit">;

/** The answer at the conversation's end, which a repetition of its turn would replace. */
export function answerToReplace(core: AnswerCore, sessionId: string): MessageEnvelope | null {
  const last = core.services.sessionManager.getLastMessage(sessionId);
  return last?.role === "assistant" && last.meta?.superseded !== true ? last : null;
}

/**
 * Hides the old answer once the new turn is accepted. Exactly that one: the new turn may have stored its own
 * already. It is marked rather than removed, since the engine keeps a copy that would show in its place.
 */
export function replaceAnswer(
  core: AnswerCore,
  sessionId: string,
  answer: MessageEnvelope,
  successor: SendResult,
): void {
  const { transcriptStore, services } = core;
  const turnId = turnIdOf(answer);
  const newTurnId = successor.turnId ?? "";
  const marked = turnId && transcriptStore.supersedeAssistantTurn(sessionId, turnId, newTurnId);
  if (!marked && services.sessionManager.getLastMessage(sessionId)?.id === answer.id)
    transcriptStore.removeLastAssistantMessage(sessionId);
  if (turnId) core._emit(sessionId, "assistant.supersedes", { supersedes: turnId }, { turnId });
}

/** These go over an answer that is worth keeping, should they fail or be stopped. */
export const isSecondPass = (kind = ""): boolean =>
  kind === "evidence_verify_retry" || kind === "document_verify_retry";

/** Hides the answer that a completed second pass went over. */
export function replaceFirstPass(core: AnswerCore, { sessionId, turnId, lastStartOptions }: TurnState): void {
  const first = isSecondPass(lastStartOptions?.recovery?.kind) && lastStartOptions?.sourceTurnId;
  if (first && core.transcriptStore.supersedeAssistantTurn(sessionId, first, turnId ?? ""))
    core._emit(sessionId, "assistant.supersedes", { supersedes: first }, { turnId: first });
}
