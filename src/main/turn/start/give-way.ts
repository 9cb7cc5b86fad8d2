import { setImmediate as nextRound } from "node:timers/promises";
import { mustBeCurrent, type StartingTurn } from "./starting-turn.ts";

/**
 * Lets the page be served between two steps of a start that would hold it up in one round: one whose steps go through
 * the whole text of documents, a slow one, and one of many that start together. A plain message on a quiet machine
 * goes straight on.
 */
export async function giveWay(turn: StartingTurn): Promise<void> {
  const { loopRounds } = turn.core.services;
  if (loopRounds.isFull) await loopRounds.giveWay();
  else if (turn.files.length > 0) await nextRound();
  else return;
  mustBeCurrent(turn);
}
