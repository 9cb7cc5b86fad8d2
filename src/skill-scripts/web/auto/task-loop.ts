import type { Page } from "playwright-core";
import type { ModelConnection } from "../../../shared/model-question/index.ts";
import { plainText } from "../../../shared/values/index.ts";
import { askModel, errorText } from "../../base/index.ts";
import { withoutSecrets } from "../login/index.ts";
import { buildQuestion, decisionToAction, type IsShown, parseDecision } from "./decision.ts";
import {
  domainAllowed,
  type Guardrails,
  isComplete,
  progressSignature,
  shouldStop,
  validateAction,
} from "./guardrails.ts";
import { actAndCaptureFeedback, observePage, type PageObservation } from "./live-page.ts";
import { type TrajectoryStep, VALUE_PLACEHOLDER } from "./procedure-card.ts";

const START_LIMIT_MS = 20_000;
const MODEL_LIMIT_MS = 60_000;

export interface WebTask extends Guardrails {
  readonly instruction: string;
  readonly baseUrl: string;
  readonly maxSteps: number;
  /** Null for the default, the instruction itself. */
  readonly completionCriteria: readonly string[] | null;
}

export interface Ending {
  readonly stopReason: string;
  readonly success: boolean;
  readonly signal: string;
}

export interface TaskRun {
  readonly task: WebTask;
  readonly model: ModelConnection;
  readonly page: Page;
  readonly steps: TrajectoryStep[];
  /** Grows while the run goes on. */
  readonly blockedWrites: readonly string[];
  readonly isShown: IsShown;
  /** Of the session. The model is told none of them. */
  readonly secrets: readonly string[];
}

const stopped = (stopReason: string): Ending => ({ stopReason, success: false, signal: "" });
const succeeded = (stopReason: string, signal: string): Ending => ({ stopReason, success: true, signal });
const OFF_SITE = stopped("action-blocked:off-allowlist-navigation");

const isOffSite = ({ page, task }: TaskRun) => !domainAllowed(page.url(), task.allowedDomains);

/** Null when the run goes on. */
async function decideAndAct(run: TaskRun, seen: PageObservation): Promise<Ending | null> {
  const { task, page, steps } = run;
  let reply: string;
  try {
    const question = buildQuestion(task.instruction, seen, steps);
    reply = await askModel(run.model, withoutSecrets(question, run.secrets), { timeoutMs: MODEL_LIMIT_MS });
  } catch (error) {
    return stopped(`model-error:${errorText(error)}`);
  }
  const decision = parseDecision(reply);
  if (!decision) return stopped("undecidable");
  if (decision.done === true) return succeeded("model-done", plainText(decision.reason) || seen.title);
  if (decision.done === false && decision.index === undefined)
    return { ...stopped("model-gave-up"), signal: plainText(decision.reason) };
  const chosen = decisionToAction(decision, seen.candidates, run.isShown);
  if (!chosen) return stopped("invalid-decision");
  if (chosen.candidate.isPassword) return stopped("needs-auth");

  const { value, opensPage: _opensPage, ...action } = chosen.action;
  const observation = { url: seen.url, title: seen.title };
  const { ok, risk, reason } = validateAction(chosen.action, task);
  if (!ok) {
    steps.push({ observation, action, feedback: { error: `blocked:${reason}` } });
    return stopped(`action-blocked:${reason}`);
  }
  const blockedBefore = run.blockedWrites.length;
  const feedback = await actAndCaptureFeedback(page, chosen.candidate, action.type, value).catch((error) => ({
    // The library's further lines repeat the value that was to be typed.
    error: errorText(error).split("\n")[0],
    success: "",
  }));
  steps.push({
    observation,
    action: { ...action, risk, ...(value && { note: VALUE_PLACEHOLDER }) },
    feedback,
  });
  if (isOffSite(run)) return OFF_SITE;
  // A page may say "Saved" without waiting for its request.
  const wasKeptBack = run.blockedWrites.length > blockedBefore;
  // "Loading…" and "3 results" stand in such notices too.
  const hasWritten = risk !== "read" && !wasKeptBack;
  return feedback.success && hasWritten ? succeeded("success-feedback", feedback.success) : null;
}

/** Observes, asks the model and acts, until something ends the run. */
export async function runTask(run: TaskRun): Promise<Ending> {
  const { task, page } = run;
  await page.goto(task.baseUrl, { waitUntil: "domcontentloaded", timeout: START_LIMIT_MS });
  run.steps.push({
    observation: { url: page.url() },
    action: { type: "goto", label: "open start page", target: task.baseUrl },
  });
  const sigHistory: string[] = [];
  let criteria = task.completionCriteria ?? [];
  for (let cycle = 0; cycle < task.maxSteps; cycle++) {
    const seen = await observePage(page);
    if (isOffSite(run)) return OFF_SITE;
    if (isComplete(seen, criteria)) return succeeded("done", seen.title || "completion criteria met");
    // The task's words on the start page are a link or a heading there, and prove nothing later either.
    if (cycle === 0 && !task.completionCriteria && !isComplete(seen, [task.instruction]))
      criteria = [task.instruction];
    sigHistory.push(progressSignature(seen));
    const reason = shouldStop(cycle, task.maxSteps, sigHistory);
    const ending = reason ? stopped(reason) : await decideAndAct(run, seen);
    if (ending) return ending;
  }
  return stopped("step-cap");
}
