import type { RuntimeEvent, RuntimeEventBatch } from "../../../shared/runtime-events/index.ts";
import { applyRuntimeEvent, type TurnOutcome } from "./apply-event.ts";
import { closeRecoveryProjection, isRecoveryProjectionEvent } from "./recovery.ts";
import type { CachedSession } from "./session-cache.ts";

export interface BatchOptions {
  /** The batch tells what was, possibly again: its number may be an old one, and nobody is alerted. */
  readonly allowReplay?: boolean;
  /** False for a caller that notifies by itself. */
  readonly notifyAfter?: boolean;
}

/** Takes the events in their order. Answers the turns that ended by them. */
export function applyEvents(cached: CachedSession, events: readonly RuntimeEvent[]): TurnOutcome[] {
  const outcomes: TurnOutcome[] = [];
  for (const event of events) {
    try {
      const outcome = applyRuntimeEvent(cached, event);
      if (outcome) outcomes.push(outcome);
    } catch (error) {
      // The numbers have moved on, so the other events would never come back.
      console.error(`[runtime-store] ${event?.type} could not be applied:`, error);
    }
  }
  closeRecoveries(cached, events);
  return outcomes;
}

/** The real end may stand behind the event that tells of the doubt; it wins. */
function closeRecoveries(cached: CachedSession, events: readonly RuntimeEvent[]): void {
  const turn = cached.session.liveTurn;
  const doubt = turn?.recoveryEvent;
  if (turn && doubt && !turn.final && events.some((event) => isRecoveryProjectionEvent(event)))
    closeRecoveryProjection(cached, turn, doubt);
}

/** Whether events were pushed that this page did not get: it was loaded later, or the connection was lost. */
export function isBehind(cached: CachedSession, { batchSeq, events }: RuntimeEventBatch): boolean {
  const { eventSeq } = cached;
  const first = events.find(({ seq }) => Number.isInteger(seq))?.seq;
  if (first === undefined || batchSeq <= cached.batchSeq) return false;
  // A conversation's first batch of all has nothing before it.
  if (eventSeq === 0 && batchSeq === 1) return false;
  return first > eventSeq + 1;
}
