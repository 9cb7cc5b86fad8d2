/*
 * Passes the user's answer to a permission, question or hook prompt on to the session's runner.
 * The three methods share one path: find the runner, let it take the answer, drop the request from
 * the matching pending collection in the turn state, then emit the resolved event. A refused
 * permission that carries words is also recorded as a steer of the running turn.
 */
import {
  comesByItself,
  type LocalTurnMethods,
  type PromptAnswer,
  type TurnCore,
  type TurnRunner,
  type TurnState,
} from "../model/index.ts";
import { recordSteer } from "./steering.ts";

type PromptAnswers = Pick<LocalTurnMethods, "respondPermission" | "respondUserQuestion" | "respondHook">;

type PendingPrompts = "pendingPermissions" | "pendingQuestions" | "pendingHooks";

/** Takes the user's answers to what the engine asks. A question that is not open any more takes none. */
export function createPromptAnswers(core: TurnCore): PromptAnswers {
  // The runner decides first. If it returns false, the pending entry stays and no event goes out,
  // so a resolved event always means that the runner took the answer.
  const answer = (
    sessionId: string,
    requestId: string,
    pending: PendingPrompts,
    handOver: (runner: TurnRunner) => boolean,
    announce: () => void,
  ): PromptAnswer => {
    const runner = core.services.runnerPool.get(sessionId);
    if (!runner) return { ok: false, error: "NO_RUNNER" };
    if (!handOver(runner)) return { ok: false, error: "NOT_PENDING" };
    const state: TurnState = core._state(sessionId);
    state[pending].delete(requestId);
    announce();
    return { ok: true, sessionId, requestId };
  };
  return {
    respondPermission(sessionId, requestId, decision) {
      const allow = Boolean(decision.allow);
      // Read before the runner gets the decision. When false, the key is left out altogether,
      // because spreading false adds no property.
      const hasWritten = core._state(sessionId).queue.some((item) => !comesByItself(item));
      return answer(
        sessionId,
        requestId,
        "pendingPermissions",
        (runner) => runner.respondPermission(requestId, { ...decision, ...(hasWritten && { hasWritten }) }),
        () => {
          core._emit(sessionId, "permission.resolved", { requestId, allow });
          const state = core._state(sessionId);
          const { turnId } = state;
          // The runner already got the words inside the decision, so here they are only recorded.
          // Without a turn id there is no turn to record them under.
          if (!allow && decision.words && turnId) recordSteer(core, { state, turnId }, decision.words, []);
        },
      );
    },
    respondUserQuestion(sessionId, requestId, response) {
      return answer(
        sessionId,
        requestId,
        "pendingQuestions",
        (runner) => runner.respondUserQuestion(requestId, response),
        () => core._emit(sessionId, "user_question.resolved", { requestId }),
      );
    },
    respondHook(sessionId, requestId, decision) {
      const allow = Boolean(decision.allow);
      return answer(
        sessionId,
        requestId,
        "pendingHooks",
        (runner) => runner.respondHook(requestId, decision),
        () => core._emit(sessionId, "hook.resolved", { requestId, allow }),
      );
    },
  };
}
