/*
 * Sends a turn's prompt once more after a passing model failure or an empty completion. Both ways
 * check the turn's state, read the engine's history, and check again, as the turn may have changed
 * during the wait. Only then do they reset the turn, post the prompt and arm the timers anew. They
 * share one replay count, so a replay by either rules out another while it stands above zero.
 */
import {
  classifyAssistantError,
  isSafeReplayableModelFailure,
  sanitizeError,
  transientClassificationText,
} from "../policy/index.ts";
import { failureText } from "./background.ts";
import { viewForRetry } from "./fresh-session.ts";
import { postTurnPrompt, promptForRetry } from "./post-prompt.ts";
import { tracePrompt } from "./prompt-trace.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { PendingTransientFailure } from "./turn.ts";
import type { RunnerDonePayload } from "./types.ts";

/** What a replay would repeat or contradict forbids it: an unsafe tool, text that was read, an open question. */
function maySendAgain({ turn, engine }: RunningTurn): boolean {
  return (
    turn.pendingPromptPayload !== null &&
    engine.view !== null &&
    turn.transientReplayCount === 0 &&
    !turn.sawUnsafeToolActivity &&
    !turn.collectedOutput.trim() &&
    !turn.awaitsUser
  );
}

function beginAgain(run: RunningTurn): void {
  run.turn.transientReplayCount += 1;
  run.turn.beginAgain();
  run.subagents.reset();
}

function watchAgain({ liveness, expectAcceptance }: RunningTurn): void {
  liveness.armResponseTimer();
  liveness.armProgressNoticeTimer();
  liveness.armHealthProbe();
  expectAcceptance();
}

/**
 * Sends the prompt again after a failure that may pass.
 * - "taken": the turn goes on, or has ended meanwhile.
 * - "later": the engine didn't say what has run already.
 */
export async function replayTransientPromptIfSafe(
  run: RunningTurn,
  failure: PendingTransientFailure,
): Promise<"taken" | "later" | "impossible"> {
  const { turn, engine } = run;
  const raw = transientClassificationText(failure.message, failure.cause);
  const classified = classifyAssistantError(raw);
  // A function and not a value, because it has to be asked again after the history was read.
  const isReplayable = () =>
    maySendAgain(run) && isSafeReplayableModelFailure(classified, raw, engine.spawnOptions ?? undefined);
  if (!isReplayable()) return "impossible";
  const trace = await tracePrompt(run);
  // Another failure object, or none, means that this one was dealt with during the wait.
  if (!turn.open || turn.pendingTransientFailure !== failure) return "taken";
  if (!trace) return "later";
  const failed = turn.pendingPromptPayload;
  if (trace.ranUnsafeTool || !isReplayable() || !failed) return "impossible";

  // Cleared before the next wait: a second call still reading the history for this failure then
  // ends as "taken" above.
  turn.pendingTransientFailure = null;
  turn.timers.clear("transientFailure");
  beginAgain(run);
  try {
    const prompt = promptForRetry(run, sanitizeError(raw || "transient model transport failure")) ?? failed;
    const view = await viewForRetry(run, raw);
    if (!turn.open) return "taken";
    await postTurnPrompt(run, view, prompt);
    // The turn may have ended while the prompt was being posted; timers are armed for an open one
    // only.
    if (turn.open) watchAgain(run);
  } catch (error) {
    run.recoverLater(sanitizeError(failureText(error)), error);
  }
  return "taken";
}

/** A model that ended without a word gets one more try. True when it took the completion over. */
export async function replayEmptyCompletionIfSafe(
  run: RunningTurn,
  payload: RunnerDonePayload,
): Promise<boolean> {
  const { turn } = run;
  // A code of 0 or none counts as empty, and so does output of mere blanks.
  const isEmpty = () =>
    maySendAgain(run) &&
    !turn.owesWords &&
    !payload.output?.trim() &&
    !payload.interrupted &&
    !payload.stalled &&
    !payload.code;
  if (!isEmpty()) return false;
  const trace = await tracePrompt(run);
  const view = run.engine.view;
  if (!turn.open) return true;
  if (!view || !trace || trace.ranUnsafeTool || !isEmpty()) return false;

  // Built before the reset, so that without a prompt the turn and its replay count stay as they
  // were.
  const prompt = promptForRetry(run, "previous model attempt ended with an empty completion");
  if (!prompt) return false;
  beginAgain(run);
  try {
    await postTurnPrompt(run, view, prompt);
    if (turn.open) watchAgain(run);
  } catch (error) {
    run.fail(sanitizeError(failureText(error)), error, { force: true });
  }
  return true;
}
