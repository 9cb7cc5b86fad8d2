import { sanitizeError } from "../policy/index.ts";
import { inBackground } from "./background.ts";
import { deliverableGate } from "./deliverable-gate.ts";
import { askForLastWords } from "./last-words.ts";
import { tracePrompt } from "./prompt-trace.ts";
import { replayEmptyCompletionIfSafe } from "./replay.ts";
import { requiredToolGate } from "./required-tool-gate.ts";
import { successfulRequiredToolResults } from "./required-tool-state.ts";
import type { RunningTurn } from "./running-turn.ts";
import { continueUnfinishedTodosBeforeCompletion } from "./todo-gate.ts";
import type { RunnerDonePayload } from "./types.ts";
import { pauseForPendingUserInput } from "./user-input-gate.ts";
import { cancelRequests } from "./user-requests.ts";

/** The engine's idle report can overtake its last text, so the turn completes after a quiet moment. */
export function scheduleCompleteTurn(run: RunningTurn, payload: RunnerDonePayload): void {
  const { turn } = run;
  if (!turn.open) return;
  turn.pendingCompletePayload = payload;
  turn.timers.clear("idleProbe");
  turn.timers.arm("idleSettle", run.timing.IDLE_SETTLE_MS, () =>
    inBackground(confirmIdleAndComplete(run), "turn could not be completed"),
  );
}

/** False for a turn that the engine still works on. */
export function completeWithoutDelay(run: RunningTurn): boolean {
  const { turn } = run;
  if (!turn.open || (!turn.isReadingEnd && !turn.pendingCompletePayload)) return false;
  turn.mustEnd = true;
  if (turn.isReadingEnd) return true;
  turn.timers.clear("idleSettle");
  inBackground(confirmIdleAndComplete(run), "turn could not be completed");
  return true;
}

async function confirmIdleAndComplete(run: RunningTurn): Promise<void> {
  const { turn } = run;
  const payload = turn.pendingCompletePayload;
  if (!payload || !turn.open) return;
  const promptsBefore = turn.promptsPosted;
  const status = await run.getSessionStatus();
  if (!turn.pendingCompletePayload || !turn.open) return;
  if (status === "busy") {
    scheduleCompleteTurn(run, payload);
    return;
  }
  turn.pendingCompletePayload = null;
  const output = turn.collectedOutput.trim();
  turn.isReadingEnd = true;
  const reconciled = await run.history.syncFinalOutput({ ...payload, output }).finally(() => {
    turn.isReadingEnd = false;
  });
  if (!turn.open) return;
  // The user steered the turn meanwhile: the engine has work again, and this was not its end.
  if (turn.promptPosts.size > 0 || turn.promptsPosted > promptsBefore) {
    armIdleProbe(run);
    return;
  }
  if (!turn.mustEnd && (await replayEmptyCompletionIfSafe(run, reconciled))) return;
  completeTurn(run, reconciled);
}

/** The engine has new work: an end that it reported before was not the turn's. */
export function resumeAfterSteer(run: RunningTurn): void {
  run.turn.pendingCompletePayload = null;
  run.turn.timers.clear("idleSettle");
  run.noteProgress();
}

/** Asks the engine itself whether it is done, in case its idle report got lost. */
export function armIdleProbe(run: RunningTurn): void {
  const { turn } = run;
  turn.timers.clear("idleProbe");
  if (!turn.open || turn.pendingCompletePayload || !turn.isProven) return;
  turn.timers.arm("idleProbe", run.timing.IDLE_STATUS_PROBE_MS, () =>
    inBackground(probeOfficialIdleAndComplete(run), "idle probe failed"),
  );
}

async function probeOfficialIdleAndComplete(run: RunningTurn): Promise<void> {
  const { turn } = run;
  const isDue = () => turn.open && !turn.pendingCompletePayload && !turn.pendingTransientFailure;
  if (!isDue()) return;
  const status = turn.awaitsUser ? "busy" : await run.getSessionStatus();
  const trace = status === "idle" ? await tracePrompt(run) : null;
  if (!isDue()) return;
  // Idle can also mean that the engine has yet to begin.
  if (status !== "idle" || trace?.isWaiting || !(turn.sawActivity || trace?.worked)) {
    armIdleProbe(run);
    return;
  }
  // What lost the idle report can have lost the report of a failure.
  if (trace?.failure) {
    run.fail(sanitizeError(trace.failure), new Error(trace.failure));
    return;
  }
  const output = turn.collectedOutput.trim();
  scheduleCompleteTurn(run, { code: 0, output, interrupted: false, completedByIdleProbe: true });
}

/** Each gate may keep the turn open; the first that does ends the list. */
export function completeTurn(run: RunningTurn, payload: RunnerDonePayload): void {
  if (!run.turn.open) return;
  if (pauseForPendingUserInput(run, payload)) return;
  if (requiredToolGate(run, payload)) return;
  // In plan mode the list says what would be done, and no file can be made.
  const mayWork = run.engine.spawnOptions?.permissionMode !== "plan";
  if (mayWork && continueUnfinishedTodosBeforeCompletion(run, payload)) return;
  if (mayWork && deliverableGate(run, payload)) return;
  if (askForLastWords(run, payload)) return;
  run.settle(payload);
}

export function settleTurn(run: RunningTurn, payload: RunnerDonePayload): void {
  const { turn } = run;
  if (!turn.open) return;
  closeTurn(run);
  run.notifyDone({
    ...payload,
    requiredToolResults: successfulRequiredToolResults(run.requiredTools),
    engineMessageId: payload.engineMessageId || turn.turnEngineMessageId,
  });
}

/** Nothing that still waits for something in this turn does anything from here on. */
export function closeTurn(run: RunningTurn): void {
  const { turn, liveness } = run;
  turn.open = false;
  turn.timers.clearAll();
  turn.pendingCompletePayload = null;
  turn.activeTools.clear();
  liveness.clearResponseTimer();
  liveness.clearProgressNoticeTimer();
  liveness.clearHealthProbe();
  liveness.clearTurnWatchdog();
  cancelRequests(run);
  if (turn.heldFiles.size > 0) inBackground(letGoOnceEnded(run), "held files were not let go");
  run.subagents.reset();
}

/** A command that is stopped writes on until the engine has ended it, and that is its work too. */
async function letGoOnceEnded(run: RunningTurn): Promise<void> {
  await run.endEngineWork();
  await Promise.all([...run.turn.heldFiles].map((letGo) => letGo()));
}
