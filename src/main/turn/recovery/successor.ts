import { setTimeout as pause } from "node:timers/promises";
import type { TurnCore } from "../model/index.ts";

const LOOK_MS = 25;

/** Counts `decide` as a decision that may still send a turn after the one that has just ended. */
export async function whileDeciding<Result>(
  core: Pick<TurnCore, "_state">,
  sessionId: string,
  decide: () => Promise<Result>,
): Promise<Result> {
  const state = core._state(sessionId);
  state.openDecisions += 1;
  try {
    return await decide();
  } finally {
    state.openDecisions -= 1;
  }
}

/** For a turn that has ended: the turn that repeats or continues it, once it is decided that one does. */
export async function successorOf(core: TurnCore, sessionId: string, turnId: string): Promise<string | null> {
  const state = core._state(sessionId);
  do await pause(LOOK_MS);
  while (!core.isClosed && (state.openDecisions > 0 || (state.finalizing && state.lastTurnId === turnId)));
  if (state.lastStartOptions?.sourceTurnId === turnId) return state.lastTurnId;
  const waiting = state.queue.find(({ options }) => options.sourceTurnId === turnId);
  return waiting?.admittedTurnInput?.turnId ?? null;
}
