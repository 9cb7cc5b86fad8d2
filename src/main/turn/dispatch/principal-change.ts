import type { TurnCore } from "../model/index.ts";
import { sessionsWithOpenTurns } from "./queue-recovery.ts";

/**
 * Shows the queues of whoever is signed in now. Messages of somebody else leave the memory, not the ledger: they
 * come back with their owner. The running turns go on.
 */
export function showQueuesOfOwner(core: TurnCore): { readonly ok: true } {
  const { sessionManager } = core.services;
  core._withDispatchLinearization(() => {
    // Whatever was about to be dispatched for the one before fails its check.
    core.principalEpoch += 1;
    for (const sessionId of new Set([...core.states.keys(), ...sessionsWithOpenTurns(core)])) {
      const { ownerScope } = sessionManager.turns.resolveTurnOwnerScope(sessionId);
      const state = core._state(sessionId);
      const own = state.queue.filter(
        ({ admittedTurnInput }) => ownerScope !== null && admittedTurnInput?.ownerScope === ownerScope,
      );
      if (own.length < state.queue.length) {
        state.queue = own;
        core._emitQueue(sessionId);
      }
      if (!ownerScope) continue;
      core.restorePendingTurns(sessionId);
      // The gate is open again by then.
      if (state.queue.length > 0) queueMicrotask(() => void core._dispatchNext(sessionId));
    }
  });
  return { ok: true };
}
