import { setImmediate as nextRound } from "node:timers/promises";
import { mustBeCurrent, type StartingTurn } from "./starting-turn.ts";

/**
 * Lets the page be served between two steps of a start that would hold it up in one round: when the steps before took
 * a while, when others wait for their round, and when each step goes through the whole text of documents.
 */
export async function giveWay(turn: StartingTurn): Promise<void> {
  const { loopRounds } = turn.core.services;
  if (loopRounds.isFull) await loopRounds.giveWay();
  else if (turn.files.length > 0) await nextRound();
  else return;
  mustBeCurrent(turn);
}
