import { client } from "../base/index.ts";
import type { TurnOutcome } from "../live-turn/index.ts";
import type { EndedTask } from "./completion-alerts.ts";

/**
 * Hands on the ends of tasks. A turn that failed may be repeated at once, or gone over again: that is decided after its
 * end, and only the last of such turns ends the task. One that the user stopped or archived is no news to them.
 */
export function createTaskEnds(tell: (task: EndedTask) => void): (turn: TurnOutcome) => Promise<void> {
  /** How long the attempts before a turn took, by its id. */
  const spentBefore = new Map<string, number>();
  return async ({ turnId, type, ...task }) => {
    const durationMs = task.durationMs + (spentBefore.get(turnId) ?? 0);
    spentBefore.delete(turnId);
    if (type === "turn.interrupted") return;
    const answer = await client.getTurnSuccessor(task.sessionId, turnId);
    if (answer.ok && answer.successorId) spentBefore.set(answer.successorId, durationMs);
    else tell({ ...task, durationMs });
  };
}
