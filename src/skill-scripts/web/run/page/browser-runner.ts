/*
 * Runs a validated plan in a new Chromium page that carries the stored session. runInNewBrowser
 * owns the browser, and runOnPage runs the primary list, then the fallback list if that failed,
 * and then the rollback. All three go through runList and share one run object, whose write counts
 * decide whether a fallback or a rollback is allowed. Its sinks collect the events and requests
 * that end up in the answer.
 */
import type { Response } from "playwright-core";
import { isUrlAllowed, looksLikeLoginUrl, readJudge } from "../../../../shared/web-systems/index.ts";
import {
  forbidWrites,
  launchChromium,
  MissingLibrary,
  openSignedInContext,
  requirePlaywright,
} from "../../browser/index.ts";
import { describeFailure, hasStaleSignal } from "../failure.ts";
import type { PlanOperation } from "../plan/operation.ts";
import type { ValidatedPlan } from "../plan/validate.ts";
import {
  appendAudit,
  assertBound,
  type Failure,
  OperationError,
  type RunOptions,
  redactUrl,
  runOperationList,
  startRun,
} from "../run.ts";
import texts from "../texts.json" with { type: "json" };
import { networkEntriesOf } from "./network.ts";
import { PAGE_STEPS, type PageRun } from "./operations.ts";

/** Else the plan would read a sign-in page as its result, or type the user's values into another site. */
function assertInsideSystem({ page, plan }: PageRun, operations: readonly PlanOperation[]): void {
  const url = page.url();
  // A sign-in address is accepted where an operation of the list names exactly that URL, since the
  // plan then went there on purpose.
  const isSignIn = looksLikeLoginUrl(url) && !operations.some((operation) => operation.url === url);
  // Addresses of other schemes, such as about:blank before the first goto, pass unchecked.
  if (/^https?:/.test(url) && (isSignIn || !isUrlAllowed(url, plan.allowedDomains)))
    throw new OperationError(
      "API_401",
      `The page went to ${redactUrl(url)} (logged out, or outside allowedDomains)`,
    );
}

async function runList(
  run: PageRun,
  phase: "primary" | "fallback" | "rollback",
  operations: readonly PlanOperation[],
) {
  let answers: Response[] = [];
  const note = (answer: Response) => answers.push(answer);
  async function execute(operation: PlanOperation, index: number): Promise<void> {
    // Each step gets the responses that arrived since the step before it began. Taking a new array
    // matters: a wait after a click can still find an answer that came before the wait started,
    // and later responses don't mix with the earlier ones.
    const earlier = answers;
    answers = [];
    // No parameters are supplied at this point, so a placeholder still in the operation stops it
    // before the page is touched.
    assertBound(operation, {});
    await PAGE_STEPS[operation.type](run, operation, earlier);
    // A wait may span a detour over the company's sign-on service.
    if (!operations[index + 1]?.type.startsWith("wait")) assertInsideSystem(run, operations);
  }
  run.page.on("response", note);
  // The listener is removed even after an error, so that a following fallback or rollback list
  // doesn't leave an old one collecting.
  return runOperationList(run, { phase, operations, execute }).finally(() => run.page.off("response", note));
}

/** The fallback list starts from the beginning, so it would repeat a write that has happened, or may have. */
async function recoverByFallback(run: PageRun, failure: Failure): Promise<boolean> {
  const { action, fallbackOperations } = run.plan;
  // A failed request may be tried another way whatever its code. For other operations, only a
  // stale signal suggests that the page has changed.
  const isEligible = failure.operation.type === "apiRequest" || hasStaleSignal(failure);
  if (fallbackOperations.length === 0 || !isEligible || run.writes.begun > 0) return false;
  const reason = failure.code || "error";
  run.sinks.events.push({ type: "fallback:start", reason });
  // runList answers with the failure, if any, so a truthy result means that the fallback failed
  // too. The caller then still reports the primary failure.
  if (await runList(run, "fallback", fallbackOperations)) return false;
  await appendAudit(run, { action, phase: "fallback", result: "ok", recoveredFrom: reason });
  return true;
}

async function rollBack(run: PageRun): Promise<boolean> {
  const { action, rollbackOperations } = run.plan;
  // Only completed writes call for a rollback, whereas the fallback is already ruled out by one
  // that has merely begun.
  if (run.writes.completed === 0 || rollbackOperations.length === 0) return false;
  run.sinks.events.push({ type: "rollback:start", mutatedCount: run.writes.completed });
  const failure = await runList(run, "rollback", rollbackOperations);
  await appendAudit(run, { action, phase: "rollback", result: failure ? "failed" : "ok" });
  return !failure;
}

async function runOnPage(run: PageRun): Promise<object> {
  const { action } = run.plan;
  // A function, because the final address and the lists must be read when the answer is made,
  // after the fallback or rollback.
  const records = () => ({ finalUrl: run.page.url(), ...run.sinks, screenshots: run.screenshots });
  // Attached once before the primary list and never removed, so the requests of all phases are
  // recorded.
  run.page.on("request", (request) => run.sinks.network.push(...networkEntriesOf(request)));
  const failure = await runList(run, "primary", run.plan.operations);
  if (!failure) {
    await appendAudit(run, { action, phase: "primary", result: "ok" });
    return { ok: true, action, ...records() };
  }
  if (await recoverByFallback(run, failure)) {
    const recoveredFrom = { code: failure.code, op: failure.operation.type };
    return { ok: true, action, fellBack: true, recoveredFrom, ...records() };
  }
  // The rollback comes before describeFailure, and the answer tells whether it succeeded.
  const rolledBack = await rollBack(run);
  return { ok: false, action, ...describeFailure(failure, run), fellBack: false, rolledBack, ...records() };
}

async function runInNewBrowser(plan: ValidatedPlan, options: RunOptions): Promise<object> {
  const { env } = options.terminal;
  const browser = await launchChromium(requirePlaywright(env).chromium, { headless: !options.headful }, env);
  try {
    // Set up before the page opens, so that no request of a read plan slips by. Plans of another
    // risk get an empty list and no blocking.
    const blockedWrites = plan.risk === "read" ? await forbidWrites(browser, readJudge(options.recipe)) : [];
    const page = await (await openSignedInContext(browser, options.session)).newPage();
    const answer = await runOnPage({ ...startRun(plan, options, {}), page, screenshots: [] });
    return { ...answer, ...(blockedWrites.length > 0 && { blockedWrites }) };
  } finally {
    // Runs after a failure as well, so no browser process is left behind.
    await browser.close();
  }
}

/** A missing library is an answer. A browser that does not start is thrown. */
export function runBrowser(plan: ValidatedPlan, options: RunOptions): Promise<object> {
  return runInNewBrowser(plan, options).catch((error) => {
    if (!(error instanceof MissingLibrary)) throw error;
    return { ok: false, code: error.code, message: texts.libraryMissing, detail: error.message };
  });
}
