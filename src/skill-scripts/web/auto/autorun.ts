import path from "node:path";
import { isUrl } from "../../../shared/addresses/index.ts";
import {
  fieldsOf,
  firstText,
  type LooseRecord,
  textOf,
  uniqueStrings,
} from "../../../shared/values/index.ts";
import { authRecipePathOf, readJudge, routeOf, seenReadsOf } from "../../../shared/web-systems/index.ts";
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
import { readSessionFile, secretsOf, withoutSecrets } from "../login/index.ts";
import { distillProcedureCard, type TrajectoryStep } from "./procedure-card.ts";
import { runTask, type WebTask } from "./task-loop.ts";

const DEFAULT_MAX_STEPS = 30;

const EXIT_STATUS = {
  FATAL: 1,
  RUN_FAILED: 1,
  BAD_INPUT: 2,
  CONFIRMATION_REQUIRED: 2,
  MODEL_UNAVAILABLE: 3,
  PLAYWRIGHT_NODE_MISSING: 4,
};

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

async function autorun(terminal: Terminal): Promise<void> {
  const { env, cwd } = terminal;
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
  const session = await readSessionFile(sessionFile);
  const recipe = sessionFile && (await readJsonFile(authRecipePathOf(sessionFile)).catch(() => null));
  const seen = seenReadsOf(recipe);
  const browser = await launchChromium(
    requirePlaywright(env).chromium,
    { headless: input.headful !== true },
    env,
  );
  const secrets = secretsOf(session);
  const steps: TrajectoryStep[] = [];
  try {
    const blockedWrites = mayWrite ? [] : await forbidWrites(browser, readJudge(seen));
    const page = await (await openSignedInContext(browser, session)).newPage();
    // "Really delete?" comes after a click that the user has allowed. Unanswered, the library would say no.
    if (mayWrite) page.on("dialog", (dialog) => void dialog.accept().catch(() => undefined));
    const { stopReason, success, signal } = await runTask({
      task,
      model,
      page,
      steps,
      blockedWrites,
      isShown: (url) => isUrl(url) && seen.shownRoutes.includes(routeOf(url)),
      secrets,
    });
    const trajectory = { instruction: task.instruction, steps, finalState: { success, signal } };
    const card = success && input.distill !== false ? distillProcedureCard(trajectory) : undefined;
    const result = {
      ok: true,
      stopReason,
      success,
      steps: steps.length,
      finalUrl: page.url(),
      ...(blockedWrites.length > 0 && { blockedWrites }),
      trajectory,
      card,
    };
    printJson(terminal, withoutSecrets(result, secrets));
  } catch (error) {
    fail(terminal, "RUN_FAILED", errorText(error), withoutSecrets({ steps }, secrets));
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
