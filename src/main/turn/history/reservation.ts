import { untilComplete } from "../dispatch/index.ts";
import { isConversationFree, type TurnCore } from "../model/index.ts";

export const BUSY = { ok: false, error: "BUSY" } as const;

/**
 * Runs a change of a conversation's history that has to wait, for the engine mostly. One runs at a time, and never
 * beside a turn. Messages that come meanwhile wait in the queue; a silent retry that was pausing is given up.
 */
export async function changeHistory<Result>(
  core: TurnCore,
  sessionId: string,
  change: () => Promise<Result>,
): Promise<Result | typeof BUSY> {
  const state = core._state(sessionId);
  if (!isConversationFree(state) || core.services.runnerPool.get(sessionId)?.isBusy()) return BUSY;
  let release: () => void = () => undefined;
  state.historyReservation = new Promise((resolve) => {
    release = resolve;
  });
  state.withdrawals += 1;
  try {
    return await change();
  } finally {
    state.historyReservation = null;
    release();
    void core._dispatchNext(sessionId);
  }
}

/**
 * Ends all that would go on in a conversation which nobody sees any more: its turn, its queue, a silent retry and its
 * runner. A rewind is let finish, or the engine might go back without the transcript, and so is a complete answer.
 */
export async function withdrawConversation(core: TurnCore, sessionId: string): Promise<void> {
  const state = core._state(sessionId);
  const endAll = () => {
    // Stop alone would leave what comes by itself.
    core._removeQueuedItemsDurably(sessionId, () => true, "USER_STOPPED");
    core.interrupt(sessionId);
  };
  endAll();
  await Promise.all([state.historyReservation, untilComplete([state])]);
  // Another message may have come during the wait.
  endAll();
  core.services.runnerPool.terminateSession(sessionId);
}
