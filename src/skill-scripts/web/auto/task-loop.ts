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
import { actAndCaptureFeedback, linesOf, observePage, type PageObservation } from "./live-page.ts";
import { type TrajectoryStep, VALUE_PLACEHOLDER } from "./procedure-card.ts";
import { isTaken, type Traffic } from "./traffic.ts";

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
  /** What shows that the last thing that was sent has been saved, beside the system's own answer. */
  readonly proof: string;
}

export interface TaskRun {
  readonly task: WebTask;
  readonly model: ModelConnection;
  /** Shows the start page. */
  readonly page: Page;
  readonly traffic: Traffic;
  readonly steps: TrajectoryStep[];
  /** Grows while the run goes on. */
  readonly blockedWrites: readonly string[];
  readonly isShown: IsShown;
  /** Of the session. The model is told none of them. */
  readonly secrets: readonly string[];
}

const SENT_BEFORE =
  'not pressed, since this button has sent something already. Look at what the system answered. Add "again": true if the task wants it sent once more';
const LOOK_FIRST =
  "A button that sends was pressed, and nothing shows that everything was saved. It may have been, or have been refused. Look in the system before sending again, and tell the user what is there.";

const GAVE_UP =
  "The run ended before the task was done: its last steps changed nothing on the page, or there were too many of them. Look at what the steps have brought about, and tell the user that it is not done.";

const stopped = (stopReason: string, signal = ""): Ending => ({
  stopReason,
  success: false,
  signal,
  proof: "",
});
const succeeded = (stopReason: string, signal: string, proof = signal): Ending => ({
  stopReason,
  success: true,
  signal,
  proof,
});
const OFF_SITE = stopped("action-blocked:off-allowlist-navigation");

const isOffSite = ({ page, task }: TaskRun) => !domainAllowed(page.url(), task.allowedDomains);

const hasSent = ({ feedback }: TrajectoryStep) => (feedback?.sent ?? []).length > 0;

/** Whether the last press that sends was followed by a sign of success. True when there was none. */
function isSaved(steps: readonly TrajectoryStep[], proof: string): boolean {
  // A step that was held back has no risk. Pages also send something while one only looks around.
  const writes = steps.filter(({ action: { risk = "read" } }) => risk !== "read");
  const last =
    writes.findLast((step) => hasSent(step) || step.action.type === "submit") ?? steps.findLast(hasSent);
  if (!last) return true;
  const sent = last.feedback?.sent ?? [];
  const taken = sent.filter(isTaken);
  if (sent.length > 0 && taken.length === 0) return false;
  // Many pages also send what they note about their visitors, so one answer of several doesn't decide.
  return (sent.length > 0 && taken.length === sent.length) || proof !== "";
}

/** What whoever gave the task must know of a run that may have changed something without a sign of it. */
export const warningOf = (steps: readonly TrajectoryStep[], { success }: Pick<Ending, "success">): string =>
  !success && (!isSaved(steps, "") || steps.some(hasSent)) ? LOOK_FIRST : "";

/** The wording of a line, whatever its numbers are. */
const wordingOf = (line: string) => line.replace(/\d+/g, "#");

/**
 * Null when the run goes on. `ticking` gets the wording of what shows another number without any action, as a clock does.
 */
async function decideAndAct(
  run: TaskRun,
  seen: PageObservation,
  ticking: Set<string>,
): Promise<Ending | null> {
  const { task, page, steps } = run;
  let reply: string;
  try {
    const question = buildQuestion(task.instruction, seen, steps);
    reply = await askModel(run.model, withoutSecrets(question, run.secrets), { timeoutMs: MODEL_LIMIT_MS });
  } catch (error) {
    return stopped(`model-error:${errorText(error)}`);
  }
  const wordings = seen.lines.map(wordingOf);
  for (const line of await linesOf(page))
    if (!seen.lines.includes(line) && wordings.includes(wordingOf(line))) ticking.add(wordingOf(line));
  const decision = parseDecision(reply);
  if (!decision) return stopped("undecidable");
  if (decision.done === true)
    return succeeded("model-done", plainText(decision.reason) || seen.title, plainText(decision.proof));
  if (decision.done === false && decision.index === undefined)
    return stopped("model-gave-up", plainText(decision.reason));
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
  const isPress = ["click", "submit"].includes(action.type) && risk !== "read";
  const sentBefore = steps.some(
    (step) =>
      step.action.label === action.label && step.feedback?.sent?.some(({ isRefused }) => !isRefused) === true,
  );
  if (isPress && sentBefore && decision.again !== true) {
    steps.push({ observation, action, feedback: { error: SENT_BEFORE } });
    return null;
  }
  const blockedBefore = run.blockedWrites.length;
  const feedback = await actAndCaptureFeedback(page, run.traffic, seen, {
    candidate: chosen.candidate,
    type: action.type,
    value,
  });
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
  const hasSaved = hasWritten && isSaved(steps, feedback.success);
  return feedback.success && hasSaved ? succeeded("success-feedback", feedback.success) : null;
}

/** Observes, asks the model and acts, until something ends the run. */
export async function runTask(run: TaskRun): Promise<Ending> {
  const ending = await workOn(run);
  return ending.success && !isSaved(run.steps, ending.proof) ? { ...ending, success: false } : ending;
}

async function workOn(run: TaskRun): Promise<Ending> {
  const { task, page } = run;
  run.steps.push({
    observation: { url: page.url() },
    action: { type: "goto", label: "open start page", target: task.baseUrl },
  });
  const sigHistory: string[] = [];
  const ticking = new Set<string>();
  let criteria = task.completionCriteria ?? [];
  for (let cycle = 0; cycle < task.maxSteps; cycle++) {
    const seen = await observePage(page);
    if (isOffSite(run)) return OFF_SITE;
    if (isComplete(seen, criteria)) return succeeded("done", seen.title || "completion criteria met");
    // The task's words on the start page are a link or a heading there, and prove nothing later either.
    if (cycle === 0 && !task.completionCriteria && !isComplete(seen, [task.instruction]))
      criteria = [task.instruction];
    // An order that was sent leads on, though the form may stay as it is.
    const lines = seen.lines.filter((line) => !ticking.has(wordingOf(line)));
    const held = `${seen.held} ${lines.join("\n")} ${run.traffic.sendings.length}`;
    sigHistory.push(progressSignature({ ...seen, held }));
    const reason = shouldStop(cycle, task.maxSteps, sigHistory);
    const ending = reason ? stopped(reason, GAVE_UP) : await decideAndAct(run, seen, ticking);
    if (ending) return ending;
  }
  return stopped("step-cap", GAVE_UP);
}
