import type { UserQuestion } from "../../../shared/records/index.ts";
import { SENDING_TOOLS } from "../policy/index.ts";
import { haveFilesChanged } from "./file-stamps.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { PermissionDecision, QuestionResponse } from "./types.ts";
import { answerForTurn, deliver } from "./user-requests.ts";

/** What the user has saved while the card was open goes before what they have allowed. */
const CHANGED_SINCE: PermissionDecision = {
  allow: false,
  message: "The file has changed since. Read it again, then repeat the change.",
};

/** Passes the user's answer on. False when the request no longer waits for one. */
export function respondPermission(run: RunningTurn, requestId: string, given: PermissionDecision): boolean {
  const { turn } = run;
  const pending = turn.pendingPermissions.get(requestId);
  if (!pending) return false;
  turn.pendingPermissions.delete(requestId);
  const decision = given.allow && haveFilesChanged(pending.files) ? CHANGED_SINCE : given;
  if (decision.allow) run.grants.allowCall(pending.grant);
  if (decision.allow && SENDING_TOOLS.includes(pending.grant.toolName))
    run.collaborators.approveSending?.(pending.grant.input, pending.shownAt);
  if (decision.allow && decision.remember) run.grants.remember(pending.grant);
  if (run.engine.view) {
    const reply = decision.allow ? "once" : "reject";
    const answer = decision.message ? ({ reply, message: decision.message } as const) : ({ reply } as const);
    void answerForTurn(run, pending.rawRequestId, answer, pending.sessionID).then((arrived) => {
      if (arrived || !turn.open) return;
      turn.pendingPermissions.set(requestId, pending);
      run.ingest([pending.request]);
    });
  }
  run.ingest([{ type: "permission.resolved", source: "opencode", payload: { requestId, cancelled: false } }]);
  run.noteProgress();
  return true;
}

export function respondUserQuestion(
  run: RunningTurn,
  requestId: string,
  response: QuestionResponse,
): boolean {
  const { turn } = run;
  const pending = turn.pendingQuestions.get(requestId);
  if (!pending) return false;
  turn.pendingQuestions.delete(requestId);
  const view = run.engine.view;
  if (view) {
    const answers = toOpencodeAnswers(response, pending.questions);
    void deliver("question reply failed: %s", () => view.respondQuestion(pending.rawRequestId, answers)).then(
      (arrived) => {
        if (arrived || !turn.open) return;
        turn.pendingQuestions.set(requestId, pending);
        run.ingest([pending.request]);
      },
    );
  }
  run.ingest([{ type: "user_question.resolved", source: "opencode", payload: { requestId } }]);
  run.noteProgress();
  return true;
}

/** One list of answers for each question. Free text answers whatever was left open. */
export function toOpencodeAnswers(
  { answers, response }: QuestionResponse,
  questions: readonly UserQuestion[],
): string[][] {
  return questions.map((question, index) => {
    const answer = answerTo(answers, question, index) ?? (response || undefined);
    if (Array.isArray(answer)) return answer.map(String);
    return answer === undefined || answer === "" ? [] : [String(answer)];
  });
}

function answerTo(answers: QuestionResponse["answers"], question: UserQuestion, index: number): unknown {
  if (!answers) return undefined;
  const given = new Map<string, unknown>(Object.entries(answers));
  const names = Array.isArray(answers) ? [index] : [question.header, question.question, index];
  return names.map((name) => given.get(String(name)) ?? undefined).find((answer) => answer !== undefined);
}
