import type { RunningTurn } from "./running-turn.ts";
import type { RunnerDonePayload } from "./types.ts";

/** A turn that waits for the user stays open, and no watchdog ends it meanwhile. */
export function pauseForPendingUserInput(run: RunningTurn, payload: RunnerDonePayload): boolean {
  const { turn, liveness } = run;
  if (payload.interrupted || payload.stalled || payload.code || !turn.awaitsUser) return false;
  turn.pendingCompletePayload = null;
  turn.timers.clear("idleSettle", "idleProbe");
  liveness.clearResponseTimer();
  liveness.clearProgressNoticeTimer();
  liveness.clearTurnWatchdog();
  return true;
}

/** The other gates look only at turns that ended well. */
export function isCleanEnd(payload: RunnerDonePayload): boolean {
  return !payload.interrupted && !payload.stalled && payload.code === 0;
}
