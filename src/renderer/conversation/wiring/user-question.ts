import { client, showToast, t } from "../../base/index.ts";
import { answerQuestionInWords, type LiveTurn, runtimeStore } from "../../live-turn/index.ts";

/** The running turn. One that ended left its questions unanswered for good. */
function openTurn(sessionId: string): LiveTurn | null {
  const turn = runtimeStore.peekRuntimeSession(sessionId)?.liveTurn;
  return turn && !turn.final ? turn : null;
}

/** Whether what is written in the composer answers the agent instead of starting a turn. */
export function hasPendingUserQuestion(sessionId: string): boolean {
  const turn = openTurn(sessionId);
  return turn !== null && turn.questions.size + turn.permissions.size > 0;
}

/** A permission is given by its card alone: words say what should be different. */
export function waitsForPermissionOnly(sessionId: string): boolean {
  const turn = openTurn(sessionId);
  return turn !== null && turn.questions.size === 0 && turn.permissions.size > 0;
}

/** Answers the oldest question, or else all that waits for a permission. */
export async function respondPendingUserQuestionFromComposer(sessionId: string, text: string) {
  const turn = openTurn(sessionId);
  const [question] = turn?.questions.values() ?? [];
  if (turn && question) {
    const { requestId, questions } = question;
    return answerQuestionInWords({ sessionId, turnId: turn.turnId, requestId }, questions, text);
  }
  const [permission] = turn?.permissions.values() ?? [];
  if (!permission) return { ok: false, error: "NO_PENDING_QUESTION" } as const;
  const answer = await client.respondPermission(sessionId, permission.requestId, false, { words: text });
  // Whoever has written "yes" is asked again.
  if (answer.ok) showToast(t("composer.answeredCard"), "info");
  return answer;
}
