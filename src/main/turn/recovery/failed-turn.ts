import { isSideEffectFreeToolRun } from "../../tools/index.ts";
import { isConversationFree, type TurnCore } from "../model/index.ts";

/** The conversation's last turn, remembered before a wait. */
export interface FailedTurn {
  readonly turnId: string | null;
  readonly generation: number;
  readonly withdrawals: number;
}

type FailedTurnCore = Pick<TurnCore, "services" | "_state">;

export function lastTurnOf(core: FailedTurnCore, sessionId: string): FailedTurn {
  const { lastTurnId, turnGeneration, withdrawals } = core._state(sessionId);
  return { turnId: lastTurnId, generation: turnGeneration, withdrawals };
}

/** No turn has begun since that one, and the user has not stopped, rewound or archived the conversation. */
export function isStillWanted(core: FailedTurnCore, sessionId: string, failed: FailedTurn): boolean {
  const { generation, withdrawals } = lastTurnOf(core, sessionId);
  return generation === failed.generation && withdrawals === failed.withdrawals;
}

/** Whether nothing has happened in the conversation since that turn, so that repeating it is still wanted. */
export function isStillLast(core: FailedTurnCore, sessionId: string, failed: FailedTurn): boolean {
  const state = core._state(sessionId);
  const isFree = isConversationFree(state) && state.queue.length === 0;
  return (
    isFree && isStillWanted(core, sessionId, failed) && !core.services.runnerPool.get(sessionId)?.isBusy()
  );
}

/** The state keeps the last turn's tools until the next turn starts. */
export function isReplaySafe(core: FailedTurnCore, sessionId: string): boolean {
  return isSideEffectFreeToolRun([...core._state(sessionId).tools.values()]);
}
