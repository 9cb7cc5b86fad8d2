import { isSideEffectFreeToolRun } from "../../tools/index.ts";
import type { TurnCore } from "../model/index.ts";

/** The conversation's last turn, remembered before a wait. */
export interface FailedTurn {
  readonly turnId: string | null;
  readonly generation: number;
}

type FailedTurnCore = Pick<TurnCore, "services" | "_state">;

export function lastTurnOf(core: FailedTurnCore, sessionId: string): FailedTurn {
  const { lastTurnId, turnGeneration } = core._state(sessionId);
  return { turnId: lastTurnId, generation: turnGeneration };
}

/** Whether nothing has happened in the conversation since that turn, so that repeating it is still wanted. */
export function isStillLast(core: FailedTurnCore, sessionId: string, { generation }: FailedTurn): boolean {
  const { turnGeneration, turnId, startInFlight, queue } = core._state(sessionId);
  const isFree = !turnId && !startInFlight && queue.length === 0;
  return isFree && turnGeneration === generation && !core.services.runnerPool.get(sessionId)?.isBusy();
}

/** The state keeps the last turn's tools until the next turn starts. */
export function isReplaySafe(core: FailedTurnCore, sessionId: string): boolean {
  return isSideEffectFreeToolRun([...core._state(sessionId).tools.values()]);
}
