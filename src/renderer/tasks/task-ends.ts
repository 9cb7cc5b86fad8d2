import { ownText, readTaskPrompt } from "../../shared/conversation/index.ts";
import { client } from "../base/index.ts";
import { runtimeStore, type TurnOutcome } from "../live-turn/index.ts";
import type { EndedTask } from "./completion-alerts.ts";

/**
 * Hands on the ends of tasks. A turn that failed may be repeated at once, or gone over again: that is decided after its
 * end, and only the last of such turns ends the task. One that the user stopped or archived is no news to them.
 */
export function createTaskEnds(tell: (task: EndedTask) => void): (turn: TurnOutcome) => Promise<void> {
  /** How long the attempts before a turn took, by its id. */
  const spentBefore = new Map<string, Pick<EndedTask, "durationMs" | "scheduledTitle">>();
  return async ({ turnId, type, ...task }) => {
    const before = spentBefore.get(turnId);
    const durationMs = task.durationMs + (before?.durationMs ?? 0);
    const scheduledTitle = before?.scheduledTitle || scheduledTitleOf(task.sessionId, turnId);
    spentBefore.delete(turnId);
    if (type === "turn.interrupted") return;
    const answer = await client.getTurnSuccessor(task.sessionId, turnId);
    if (answer.ok && answer.successorId) spentBefore.set(answer.successorId, { durationMs, scheduledTitle });
    else tell({ ...task, durationMs, ...(scheduledTitle && { scheduledTitle }) });
  };
}

/** "" for a turn that no schedule began. */
function scheduledTitleOf(sessionId: string, turnId: string): string {
  const messages = runtimeStore.peekRuntimeSession(sessionId)?.committedMessages ?? [];
  const request = messages.find((message) => message.role === "user" && message.turnId === turnId);
  return (request && readTaskPrompt(ownText(request))?.title) ?? "";
}
