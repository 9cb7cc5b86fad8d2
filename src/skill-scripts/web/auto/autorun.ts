/*
 * Carries out one web task described by JSON on the standard input and prints the outcome as JSON.
 * The input is checked first, then the confirmation and the model, and only then does a browser
 * start. The start page is opened with the saved session, once more after a new sign-in if it asks
 * for a login, and is then handed to runTask with the traffic watcher. The steps and secrets live
 * outside the try block, because the success report and the failure report both need them.
 */
import path from "node:path";
import type { Page, Request } from "playwright-core";
import { isUrl } from "../../../shared/addresses/index.ts";
import {
  fieldsOf,
  firstText,
  type LooseRecord,
  textOf,
  uniqueStrings,
} from "../../../shared/values/index.ts";
import {
  authRecipePathOf,
  looksLikeLoginPage,
  looksLikeLoginUrl,
  pageOnlyReads,
  readJudge,
  routeOf,
  seenReadsOf,
} from "../../../shared/web-systems/index.ts";
import {
  type Command,
  errorText,
  modelConnectionOf,
  printJson,
  readJsonFile,
  type Terminal,
} from "../../base/index.ts";
import {
  forbidWrites,
  launchChromium,
  MissingLibrary,
  openSignedInContext,
  requirePlaywright,
} from "../browser/index.ts";
import { readSessionFile, secretsOf, signInWithSavedLogin, withoutSecrets } from "../login/index.ts";
import { distillProcedureCard, type TrajectoryStep } from "./procedure-card.ts";
import { runTask, type WebTask, warningOf } from "./task-loop.ts";
import { watchTraffic } from "./traffic.ts";

const DEFAULT_MAX_STEPS = 30;
const START_LIMIT_MS = 20_000;

/**
 * The code goes into the report and the number becomes the exit status. Several codes share a
 * number, so only the text tells FATAL from RUN_FAILED.
 */
const EXIT_STATUS = {
  FATAL: 1,
  RUN_FAILED: 1,
  BAD_INPUT: 2,
  CONFIRMATION_REQUIRED: 2,
  MODEL_UNAVAILABLE: 3,
  PLAYWRIGHT_NODE_MISSING: 4,
};

/**
 * Neither throws nor exits, so a caller that must not go on has to return after it.
 */
function fail(
  terminal: Terminal,
  code: keyof typeof EXIT_STATUS,
  message: string,
  members: object = {},
): void {
  terminal.report(JSON.stringify({ ok: false, code, message, ...members }, null, 2));
  terminal.markFailed(EXIT_STATUS[code]);
}

/** Null without an instruction or a start page. */
function taskOf(input: LooseRecord): WebTask | null {
  const instruction = firstText(input.instruction, input.task).trim();
  const baseUrl = firstText(input.baseUrl, input.url).trim();
  if (!instruction || !baseUrl) return null;
  // Without a list of domains, the start page's host with its port is the only entry. An address
  // without a scheme, such as "crm", makes new URL throw, which ends the command as FATAL.
  return {
    instruction,
    baseUrl,
    mode: textOf(input.mode),
    allowedDomains: Array.isArray(input.allowedDomains)
      ? uniqueStrings(input.allowedDomains)
      : [new URL(baseUrl).host],
    maxSteps: Number(input.maxSteps) || DEFAULT_MAX_STEPS,
    completionCriteria: Array.isArray(input.completionCriteria)
      ? uniqueStrings(input.completionCriteria)
      : null,
    confirmed: new Set(uniqueStrings(input.confirmedDestructive)),
  };
}

/** Many pages call their system at a host beside their own. What goes to others mostly counts visitors. */
function isSameSite(url: string, startUrl: string): boolean {
  const siteOf = (one: string) => new URL(one).hostname.split(".").slice(-2).join(".");
  return isUrl(url) && siteOf(url) === siteOf(startUrl);
}

/** The page may just lead on to another one. */
async function asksForLogin(page: Page, startUrl: string): Promise<boolean> {
  // A start address that looks like a login itself is no sign of a redirect, so then the content
  // alone decides.
  const isSentToLogin = looksLikeLoginUrl(page.url()) && !looksLikeLoginUrl(startUrl);
  return isSentToLogin || looksLikeLoginPage(await page.content().catch(() => ""));
}

async function autorun(terminal: Terminal): Promise<void> {
  const { env, cwd } = terminal;
  // An interactive terminal is not waited for. It counts as "{}", which ends as BAD_INPUT.
  const input = fieldsOf(JSON.parse((!terminal.isInteractive && (await terminal.readInput())) || "{}"));
  const task = taskOf(input);
  if (!task) return fail(terminal, "BAD_INPUT", "instruction and baseUrl are required");
  const mayWrite = task.mode === "authorized";
  // The application shows the user every command that has this flag.
  if (mayWrite && !terminal.args.includes("--confirmed"))
    return fail(terminal, "CONFIRMATION_REQUIRED", 'The mode "authorized" writes, and needs --confirmed.');
  const model = modelConnectionOf(env);
  if (!model) {
    const message =
      "No model endpoint configured (ANTHROPIC_BASE_URL / token / TOVIX_MODEL). Autorun needs an in-loop model.";
    return fail(terminal, "MODEL_UNAVAILABLE", message);
  }
  const storageState = textOf(input.storageState);
  const sessionFile = storageState && path.resolve(cwd, storageState);
  // A recipe that is absent or unreadable becomes null, and the run goes on without what was
  // learned.
  const recipe = sessionFile && (await readJsonFile(authRecipePathOf(sessionFile)).catch(() => null));
  const seen = seenReadsOf(recipe);
  const reads = readJudge(seen);
  // Stands before the try block: if the library is missing or the launch fails, there is no
  // browser to close, and the error goes to the catch of autorunWebTask.
  const browser = await launchChromium(
    requirePlaywright(env).chromium,
    { headless: input.headful !== true },
    env,
  );
  let secrets: string[] = [];
  const steps: TrajectoryStep[] = [];
  // Tells the traffic watcher which requests hand something to the system. Outside the authorized
  // mode the answer is false for every request.
  const isSending = (request: Request) => {
    const sent = { url: request.url(), method: request.method(), body: request.postData() ?? "" };
    return mayWrite && isSameSite(sent.url, task.baseUrl) && !reads(sent) && !pageOnlyReads(sent);
  };
  // Reads the session file anew on each call, so that a second call picks up what a sign-in has
  // saved. The watcher is attached before the page exists, or it would miss the first requests.
  const openStartPage = async () => {
    const session = await readSessionFile(sessionFile);
    // Adds to the earlier secrets instead of replacing them, as a text may still hold one of the
    // old session.
    secrets = [...secrets, ...secretsOf(session)];
    const context = await openSignedInContext(browser, session);
    const traffic = watchTraffic(context, { mayWrite, isSending });
    const page = await context.newPage();
    await page.goto(task.baseUrl, { waitUntil: "domcontentloaded", timeout: START_LIMIT_MS });
    await traffic.settle(page);
    return { page, traffic };
  };
  try {
    // Has to come before the first page is opened, since that page already sends requests.
    const blockedWrites = mayWrite ? [] : await forbidWrites(browser, reads);
    let start = await openStartPage();
    if (sessionFile && (await asksForLogin(start.page, task.baseUrl))) {
      const { signedIn } = await signInWithSavedLogin(terminal, task.baseUrl, sessionFile);
      if (signedIn) {
        // Closes the signed-out context first, so that only one start page is live. If the sign-in
        // fails, the run goes on with the page as it is.
        await start.page.context().close();
        start = await openStartPage();
      }
    }
    const { page } = start;
    const ending = await runTask({
      task,
      model,
      ...start,
      steps,
      blockedWrites,
      isShown: (url) => isUrl(url) && seen.shownRoutes.includes(routeOf(url)),
      secrets,
    });
    const { stopReason, success, signal } = ending;
    const warning = warningOf(steps, ending);
    const trajectory = { instruction: task.instruction, steps, finalState: { success, signal } };
    const card = success && input.distill !== false ? distillProcedureCard(trajectory) : undefined;
    // Here ok says that the run ended without an exception. Whether the task was done is in
    // success.
    const result = {
      ok: true,
      stopReason,
      success,
      ...(warning && { warning }),
      steps: steps.length,
      finalUrl: page.url(),
      ...(blockedWrites.length > 0 && { blockedWrites }),
      trajectory,
      card,
    };
    printJson(terminal, withoutSecrets(result, secrets));
  } catch (error) {
    // The steps taken so far are reported after a failure too, since they may already have changed
    // something.
    const warning = warningOf(steps, { success: false });
    fail(
      terminal,
      "RUN_FAILED",
      errorText(error),
      withoutSecrets({ ...(warning && { warning }), steps }, secrets),
    );
  } finally {
    await browser.close();
  }
}

/** Lets a model carry out a task on a live site, one action at a time and within the guardrails. */
export const autorunWebTask: Command = (terminal) =>
  autorun(terminal).catch((error) => {
    if (!(error instanceof MissingLibrary)) return fail(terminal, "FATAL", errorText(error));
    const message =
      "The browser-automation library is not installed. Run a read-only scan first, or install a browser runtime pack.";
    fail(terminal, error.code, message, { detail: error.message });
  });
