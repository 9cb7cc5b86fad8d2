import type { QuestionRequest } from "../../../shared/records/index.ts";
import { answerQuestionInWords, runtimeStore } from "../../live-turn/index.ts";

/** The oldest question that the running turn waits for. One that ended left its questions unanswered for good. */
function pendingQuestion(sessionId: string): (QuestionRequest & { readonly turnId: string }) | null {
  const turn = runtimeStore.peekRuntimeSession(sessionId)?.liveTurn;
  if (!turn || turn.final) return null;
  const [request] = turn.questions.values();
  return request ? { ...request, turnId: turn.turnId } : null;
}

/** Whether what is written in the composer answers the agent instead of starting a turn. */
export const hasPendingUserQuestion = (sessionId: string): boolean => pendingQuestion(sessionId) !== null;

export async function respondPendingUserQuestionFromComposer(sessionId: string, text: string) {
  const request = pendingQuestion(sessionId);
  if (!request) return { ok: false, error: "NO_PENDING_QUESTION" } as const;
  const { turnId, requestId, questions } = request;
  return answerQuestionInWords({ sessionId, turnId, requestId }, questions, text);
}
