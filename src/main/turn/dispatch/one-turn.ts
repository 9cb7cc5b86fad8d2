import type { QueueItem, TurnCore } from "../model/index.ts";

function queuedItemOf(core: TurnCore, sessionId: string, turnId: string): QueueItem | undefined {
  return core._state(sessionId).queue.find(({ admittedTurnInput }) => admittedTurnInput?.turnId === turnId);
}

export function isOpenTurn(core: TurnCore, sessionId: string, turnId: string): boolean {
  return core._state(sessionId).turnId === turnId || queuedItemOf(core, sessionId, turnId) !== undefined;
}

/** Stops this turn or takes it out of the queue, and nothing else. One that has ended needs neither. */
export function cancelTurn(
  core: TurnCore,
  sessionId: string,
  turnId: string,
): ReturnType<TurnCore["interrupt" | "cancelQueuedMessage"]> {
  if (core._state(sessionId).turnId === turnId)
    return core.interrupt(sessionId, { clearQueue: false, expectedTurnId: turnId });
  const item = queuedItemOf(core, sessionId, turnId);
  return item ? core.cancelQueuedMessage(sessionId, item.id) : { ok: true };
}
