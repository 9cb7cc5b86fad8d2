import { failureText, inBackground, log } from "./background.ts";
import { replayTransientPromptIfSafe } from "./replay.ts";
import type { RunningTurn } from "./running-turn.ts";

/** Waits whether a failure passes. Progress of the engine calls the wait off. */
export function scheduleTransientFailureRecovery(run: RunningTurn, message: string, cause: unknown): void {
  const { turn } = run;
  if (!turn.open) return;
  const startedAt = turn.pendingTransientFailure?.startedAt ?? Date.now();
  turn.pendingTransientFailure = { message, cause, startedAt };
  turn.pendingDispatchFailure = null;
  turn.timers.clear("dispatchFailure");
  armRecoveryPoll(run);
}

function armRecoveryPoll(run: RunningTurn): void {
  run.turn.timers.arm("transientFailure", run.timing.TRANSIENT_FAILURE_RECOVERY_POLL_MS, () =>
    inBackground(recoverOrContinueAfterTransientFailure(run), "transient recovery failed"),
  );
}

async function recoverOrContinueAfterTransientFailure(run: RunningTurn): Promise<void> {
  const { turn, timing } = run;
  const failure = turn.pendingTransientFailure;
  /** False once the turn has ended or the engine has come back to life by itself. */
  const isStillFailed = () => turn.open && turn.pendingTransientFailure === failure;
  if (!failure || !isStillFailed()) return;

  const answer = await run.history.latestAssistant({ requireCurrentPrompt: true }).catch((error: unknown) => {
    log.warn("opencode transient recovery history read failed: %s", failureText(error));
    return null;
  });
  if (!isStillFailed()) return;
  const status = await run.getSessionStatus();
  if (!isStillFailed()) return;

  if (answer && (answer.completed || status === "idle")) {
    turn.pendingTransientFailure = null;
    const { output, engineMessageId } = answer;
    run.complete({ code: 0, output, interrupted: false, engineMessageId });
    return;
  }
  const replay = status === "idle" ? await replayTransientPromptIfSafe(run, failure) : "later";
  if (replay === "taken" || !isStillFailed()) return;
  const isInTime = Date.now() - failure.startedAt < timing.TRANSIENT_FAILURE_RECOVERY_MS;
  if (replay === "later" && isInTime) {
    armRecoveryPoll(run);
    return;
  }
  // An idle engine whose prompt must not run again has nothing left that could change.
  run.fail(failure.message, failure.cause, { force: true });
}
