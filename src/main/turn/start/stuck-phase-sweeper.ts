import { getLogger } from "../../base/index.ts";
import type { TurnCore, TurnState } from "../model/index.ts";
import { recoverStuckTurn } from "./stuck-turn.ts";

const STUCK_SWEEP_MS = 30_000;

/** Longer than the slowest sound start, which may wait 90 s for fresh model settings alone. */
const STUCK_STARTING_MS = 4 * 60_000;

const STUCK_FINALIZING_MS = 2 * 60_000;

export interface StuckPhaseLimits {
  readonly sweepMs?: number;
  readonly stuckStartingMs?: number;
  readonly stuckFinalizingMs?: number;
}

const log = getLogger("turn-orchestrator");

/**
 * Frees conversations whose turn hangs where no timer of the engine watches: at its start or at its end. The
 * returned timer belongs to the caller.
 */
export function startStuckPhaseGuard(core: TurnCore, limits: StuckPhaseLimits = {}): NodeJS.Timeout {
  const sweepMs = limits.sweepMs || STUCK_SWEEP_MS;
  const limitOf: Partial<Record<TurnState["phase"], number>> = {
    starting: limits.stuckStartingMs || STUCK_STARTING_MS,
    finalizing: limits.stuckFinalizingMs || STUCK_FINALIZING_MS,
  };
  let lastSweep = Date.now();
  let awakeSince = 0;
  const timer = setInterval(() => {
    const now = Date.now();
    // The computer slept, or its clock was set: no turn had that time to get on.
    if (Math.abs(now - lastSweep) > 2 * sweepMs) awakeSince = now;
    lastSweep = now;
    for (const state of core.states.values()) {
      const limit = limitOf[state.phase];
      const progress = state.updatedAt || state.startedAt;
      const age = now - Math.max(progress, awakeSince);
      if (limit && progress && age > limit) freeStuckTurn(core, state, Math.round(age / 1000));
    }
  }, sweepMs);
  return timer.unref();
}

function freeStuckTurn(core: TurnCore, state: TurnState, seconds: number): void {
  const { sessionId, phase, turnId, turnGeneration } = state;
  log.error("stuck phase detected (%s, %ds) — auto-recovering: session=%s", phase, seconds, sessionId);
  void recoverStuckTurn(core, sessionId, {
    errorCode: "TURN_STUCK_RESET",
    error: new Error(`phase stuck at "${phase}" for ${seconds}s`),
    expectedTurnId: turnId,
    expectedTurnGeneration: turnGeneration,
  });
}
