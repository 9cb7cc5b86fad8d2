import { sanitizeError, transientClassificationText } from "../policy/index.ts";
import { failureText, inBackground, log } from "./background.ts";
import { viewForRetry } from "./fresh-session.ts";
import { postTurnPrompt, promptForRetry } from "./post-prompt.ts";
import { tracePrompt } from "./prompt-trace.ts";
import type { RunningTurn } from "./running-turn.ts";
import { armIdleProbe } from "./settle.ts";

const NOT_STARTED = "The assistant engine accepted the message but did not start the turn. Please retry.";
const BROKEN_OFF = "The assistant engine stopped before it answered. Please retry.";

/** The prompt has gone out, or tried to, and nothing was heard of it since. */
const isUnproven = ({ turn }: RunningTurn) => turn.open && !turn.isProven;

/** While a post is under way the prompt is never sent again: it may still land. */
export function armPromptDispatchPendingCheck(run: RunningTurn): void {
  const { turn, timing } = run;
  const isPending = () => turn.open && turn.promptPosts.size > 0;
  turn.timers.arm("promptDispatchPending", timing.DISPATCH_FAILURE_GRACE_MS, () => {
    const confirm = async () => {
      if (!isPending()) return;
      if (turn.isProven) {
        run.markAccepted("engine_activity");
        return;
      }
      const status = await run.getSessionStatus();
      if (!isPending()) return;
      if (status === "busy") noteWorkingEngine(run);
      else armPromptDispatchPendingCheck(run);
    };
    inBackground(confirm(), "prompt dispatch check failed");
  });
}

/** The engine works, so it has the prompt. Should no event tell of the end, the idle probe finds it. */
function noteWorkingEngine(run: RunningTurn): void {
  run.turn.pendingDispatchFailure = null;
  run.turn.sawEngineEvent = true;
  run.markAccepted("official_busy");
  armIdleProbe(run);
}

/** For a prompt that the engine has taken. */
export function armPromptAcceptanceCheck(run: RunningTurn): void {
  if (!isUnproven(run)) return;
  run.turn.timers.arm("promptAcceptance", run.timing.DISPATCH_FAILURE_GRACE_MS, () =>
    inBackground(confirmPromptAccepted(run), "prompt acceptance check failed"),
  );
}

async function confirmPromptAccepted(run: RunningTurn): Promise<void> {
  const found = await lookForPrompt(run);
  if (found === "settled") return;
  if (found === "unknown") {
    armPromptAcceptanceCheck(run);
    return;
  }
  const { turn, engine } = run;
  const reason = "prompt accepted but no session activity";
  const prompt = promptForRetry(run, reason);
  if (turn.dispatchRetryCount > 0 || !engine.view || !prompt) {
    run.fail(NOT_STARTED, reason, { force: true });
    return;
  }
  turn.dispatchRetryCount += 1;
  try {
    await postTurnPrompt(run, engine.view, prompt);
    run.markAccepted("acceptance_retry_returned");
    armPromptAcceptanceCheck(run);
  } catch (error) {
    scheduleDispatchFailure(run, error);
  }
}

/** For a prompt whose post failed: it may have reached the engine all the same. */
export function scheduleDispatchFailure(run: RunningTurn, error: unknown): void {
  const { turn, timing } = run;
  if (!isUnproven(run)) return;
  turn.pendingDispatchFailure = error;
  turn.timers.arm("dispatchFailure", timing.DISPATCH_FAILURE_GRACE_MS, () =>
    inBackground(confirmDispatchFailure(run, error), "prompt dispatch check failed"),
  );
}

async function confirmDispatchFailure(run: RunningTurn, error: unknown): Promise<void> {
  const { turn, engine } = run;
  if (engine.view) {
    const found = await lookForPrompt(run);
    if (found === "settled") return;
    if (found === "unknown") {
      scheduleDispatchFailure(run, error);
      return;
    }
    if (found === "arrived") {
      turn.pendingDispatchFailure = null;
      armPromptAcceptanceCheck(run);
      return;
    }
    if (turn.dispatchRetryCount === 0) {
      turn.dispatchRetryCount += 1;
      await resendFailedPrompt(run, error);
      return;
    }
  }
  if (isUnproven(run)) run.fail(sanitizeError(failureText(error)), error);
}

/**
 * For an engine that ended before it said anything of the prompt. The next one knows what became of it; whatever it
 * doesn't hold is sent to it unchanged, once in a turn.
 */
export async function askNextEngine(run: RunningTurn, lost: Error): Promise<void> {
  const { turn, engine } = run;
  turn.dispatchRetryCount += 1;
  // A post that broke off with its engine ends by arming a check of its own.
  await turn.dispatched;
  turn.timers.clear("dispatchFailure", "promptDispatchPending", "promptAcceptance");
  try {
    const view = await engine.ensureStarted();
    const found = await lookForPrompt(run);
    if (found === "settled" || !turn.open) return;
    if (found === "unknown" || !turn.pendingPromptPayload) throw lost;
    await postTurnPrompt(run, view, turn.pendingPromptPayload);
    run.markAccepted("dispatch_retry_returned");
    armPromptAcceptanceCheck(run);
  } catch (error) {
    log.warn("opencode prompt not taken to the next engine: %s", failureText(error));
    run.fail(lost.message, undefined, { force: true, facts: { code: "ENGINE_PROCESS_EXITED" } });
  }
}

async function resendFailedPrompt(run: RunningTurn, error: unknown): Promise<void> {
  const { turn } = run;
  const prompt = promptForRetry(run, sanitizeError(failureText(error)));
  try {
    if (!prompt) throw error;
    const view = await viewForRetry(run, transientClassificationText(failureText(error), error));
    if (!turn.open) return;
    await postTurnPrompt(run, view, prompt);
    turn.pendingDispatchFailure = null;
    run.markAccepted("dispatch_retry_returned");
    armPromptAcceptanceCheck(run);
  } catch (failure) {
    scheduleDispatchFailure(run, failure);
  }
}

/**
 * Asks the engine what became of a prompt that no event has told of. Only "absent" and "arrived" leave the turn
 * to the caller: nothing has run then.
 */
async function lookForPrompt(run: RunningTurn): Promise<"settled" | "unknown" | "absent" | "arrived"> {
  if (!isUnproven(run)) return "settled";
  const status = await run.getSessionStatus();
  if (!isUnproven(run)) return "settled";
  if (status === "busy") {
    noteWorkingEngine(run);
    return "settled";
  }
  if (status === "unknown") return "unknown";

  const trace = await tracePrompt(run);
  const answer = trace?.worked ? await findAnswer(run) : null;
  if (!isUnproven(run)) return "settled";
  if (!trace) return "unknown";
  if (answer) {
    const { output, engineMessageId } = answer;
    run.complete({
      code: 0,
      output,
      interrupted: false,
      engineMessageId,
      recoveredFromPromptAcceptance: true,
    });
    return "settled";
  }
  if (trace.worked) {
    if (trace.failure) run.fail(sanitizeError(trace.failure), trace.failure, { force: true });
    else run.fail(BROKEN_OFF, undefined, { force: true, facts: { code: "ENGINE_INTERRUPTED" } });
    return "settled";
  }
  return trace.arrived ? "arrived" : "absent";
}

async function findAnswer(run: RunningTurn) {
  try {
    return await run.history.latestAssistant({ requireCurrentPrompt: true });
  } catch (error) {
    log.warn("opencode prompt acceptance history read failed: %s", failureText(error));
    return null;
  }
}
