/*
 * Runs one action of a playbook from the command line and prints one JSON answer. answerFor leads
 * the way: it asks for missing parameters, reads the session, validates the plan, and then either
 * shows it, refuses it or runs it. Plans made up of requests and waits go over HTTP first, with
 * the browser as a fallback, while others need the browser from the start. Answers of a run have
 * the session's secrets removed before they are printed or written.
 */
import { authRecipePathOf } from "../../../shared/web-systems/index.ts";
import {
  errorText,
  type Flags,
  jsonProgram,
  printJson,
  readJsonFile,
  type Terminal,
  writeJsonFile,
} from "../../base/index.ts";
import { readSessionFile, secretsOf, withoutSecrets } from "../login/index.ts";
import { runApiOnly, showFormChanges } from "./api/api-runner.ts";
import { authRecipeOf } from "./api/sign-in.ts";
import { fileOf, readDocument, readPlaybookAndPlan } from "./documents.ts";
import { runBrowser } from "./page/browser-runner.ts";
import { askForMissingParams, capabilityMembers, findCapability } from "./plan/capability.ts";
import { type ValidatedPlan, validatePlan } from "./plan/validate.ts";
import { appendAudit, type RunOptions } from "./run.ts";
import texts from "./texts.json" with { type: "json" };

/**
 * One operation of another type makes the whole plan need the browser, even if the rest are
 * requests.
 */
const API_ONLY_OPS = ["apiRequest", "wait"];

const FORM = {
  usage: texts.usage.join("\n"),
  values: [
    "playbook",
    "action",
    "plan",
    "capability-map",
    "storage-state",
    "auth-recipe",
    "out",
    "audit-log",
  ],
  switches: ["confirmed", "allow-browser", "allow-browser-fallback", "headful", "dry-run", "show-changes"],
};

const planNeedsBrowser = ({ operations }: ValidatedPlan) =>
  operations.some(({ type }) => !API_ONLY_OPS.includes(type));

async function readOptions(flags: Flags, terminal: Terminal): Promise<RunOptions> {
  const sessionFile = fileOf(flags, "storage-state", terminal);
  const recipeFile = fileOf(flags, "auth-recipe", terminal);
  // A recipe file that is missing or unreadable counts as null and doesn't stop the run.
  const recipe = authRecipeOf(await readJsonFile(recipeFile).catch(() => null));
  // What is known to read is taken from beside the session only: any other file may be a stranger's.
  const isOwn = recipeFile === authRecipePathOf(sessionFile);
  return {
    terminal,
    session: await readSessionFile(sessionFile),
    recipe: isOwn ? recipe : { ...recipe, shownRoutes: [], shownCalls: [] },
    headful: flags.has("headful"),
    auditLog: fileOf(flags, "audit-log", terminal),
  };
}

/**
 * Nothing is run here: the audit log gets the counts, and the validated plan itself is the answer.
 */
async function showValidated(plan: ValidatedPlan, options: RunOptions): Promise<object> {
  await appendAudit(options, {
    action: plan.action,
    phase: "validate",
    result: plan.reviewRequired ? "review-required" : "validated",
    operations: plan.operations.length,
    fallbackOperations: plan.fallbackOperations.length,
    rollbackOperations: plan.rollbackOperations.length,
  });
  return plan;
}

const refuseBrowser = ({ action, fallbackOperations }: ValidatedPlan) => ({
  ok: false,
  action,
  code: "BROWSER_EXECUTION_DISABLED",
  message: texts.browserDisabled,
  reason: "primary-browser-plan",
  browserRequired: true,
  browserFallbackAvailable: fallbackOperations.length > 0,
  allowBrowserFlag: "--allow-browser",
  apiResult: null,
  relearnRecommended: true,
  recovery: texts.recovery.browserDisabled,
});

/**
 * Tries HTTP and turns to the browser only if that failed, nothing may have been written, the plan
 * has a fallback list and the flag allows it. Without the flag, the failed answer is returned with
 * a hint that names it.
 */
async function runApiFirst(plan: ValidatedPlan, options: RunOptions, mayFallBack: boolean): Promise<object> {
  const answer = await runApiOnly(plan, options);
  // The fallback list starts from the beginning, and would write a second time.
  if (answer.ok || answer.mayHaveWritten || plan.fallbackOperations.length === 0) return answer;
  if (!mayFallBack) {
    return {
      ...answer,
      browserFallbackAvailable: true,
      browserFallbackSkipped: true,
      allowBrowserFlag: "--allow-browser-fallback",
      recovery: [...answer.recovery, texts.recovery.fallbackSkipped],
    };
  }
  await appendAudit(options, { action: plan.action, phase: "fallback", reason: answer.code });
  // The fallback list takes the place of the primary one, and its own slot is emptied. Otherwise
  // the browser runner could start the same list again after a failure.
  const inBrowser = await runBrowser(
    { ...plan, operations: plan.fallbackOperations, fallbackOperations: [] },
    options,
  );
  // The code of the failed HTTP attempt is kept, whether the browser succeeded or not.
  return { ...inBrowser, fellBack: true, recoveredFrom: { code: answer.code, transport: "http" } };
}

async function answerFor(flags: Flags, terminal: Terminal): Promise<object> {
  const { playbook, action, plan: written } = await readPlaybookAndPlan(flags, terminal);
  const hasMap = flags.text("capability-map") !== "";
  const capability = hasMap && findCapability(await readDocument(flags, "capability-map", terminal), action);
  // Asked before the session is read or the plan validated, so a missing parameter costs no work
  // and has no effect.
  const question = capability && askForMissingParams(capability, written);
  if (question) return question;

  const options = await readOptions(flags, terminal);
  const terms = { action, confirmed: flags.has("confirmed"), seen: options.recipe };
  const validated = validatePlan(playbook, written, terms);
  // The capability's members come last and replace members of the same name in the plan.
  const plan = { ...validated, ...(capability && capabilityMembers(capability)) };
  // This comes before the review check, so changes can be shown for a plan that still awaits its
  // confirmation.
  if (flags.has("show-changes"))
    return withoutSecrets(await showFormChanges(plan, options), secretsOf(options.session));
  // A plan that requires review stops here, whichever browser flags are given.
  if (plan.reviewRequired || flags.has("dry-run")) return showValidated(plan, options);

  const mayFallBack = flags.has("allow-browser-fallback");
  const needsBrowser = planNeedsBrowser(plan);
  // Either flag lets a browser plan run: --allow-browser-fallback is enough here too.
  if (needsBrowser && !mayFallBack && !flags.has("allow-browser")) return refuseBrowser(plan);
  // Collected before the run, because a cookie that is replaced meanwhile would be gone from the
  // session, yet could still appear in the answer.
  const stored = secretsOf(options.session);
  const answer = await (needsBrowser ? runBrowser(plan, options) : runApiFirst(plan, options, mayFallBack));
  // By now the session holds the cookies that the answers have set.
  return withoutSecrets(answer, [...stored, ...secretsOf(options.session)]);
}

/** Runs one action of a learned system. What fails while it runs is an answer with the status 0. */
export const executePlaybook = jsonProgram(FORM, async (flags, terminal) => {
  // Outside the try, so an error from here is not reported as a failure to write the file.
  const answer = await answerFor(flags, terminal);
  const out = fileOf(flags, "out", terminal);
  try {
    if (out) await writeJsonFile(out, answer);
  } catch (error) {
    // A bare error would read as "nothing was done", and invite a second write.
    throw new Error(
      `--out could not be written (${errorText(error)}). The answer was: ${JSON.stringify(answer)}`,
    );
  }
  printJson(terminal, answer);
});
