import {
  isSilentAnswer,
  ownText,
  readTaskPrompt,
  type ScheduledRequest,
} from "../../shared/conversation/index.ts";
import { client } from "../base/index.ts";
import { runtimeStore, type TurnOutcome } from "../live-turn/index.ts";
import { dueWords, type EndedTask } from "./completion-alerts.ts";
import { knowsPrivate } from "./private-words.ts";

/**
 * Hands on the ends of tasks. A turn that failed may be repeated at once, or gone over again: that is decided after its
 * end, and only the last of such turns ends the task. One that the user stopped or archived is no news to them, nor is a
 * scheduled run that has nothing to tell.
 */
export function createTaskEnds(tell: (task: EndedTask) => void): (turn: TurnOutcome) => Promise<void> {
  /** Of the attempts before a turn, by its id: the first, and how long they took. */
  const spentBefore = new Map<string, Pick<EndedTask, "id" | "durationMs" | "scheduled">>();
  return async ({ turnId, type, ...task }) => {
    const before = spentBefore.get(turnId);
    const id = before?.id ?? turnId;
    const durationMs = task.durationMs + (before?.durationMs ?? 0);
    const scheduled = before?.scheduled ?? scheduledRequestOf(task.sessionId, turnId);
    spentBefore.delete(turnId);
    if (type === "turn.interrupted") return;
    const answer = await client.getTurnSuccessor(task.sessionId, turnId);
    if (answer.ok && answer.successorId) spentBefore.set(answer.successorId, { id, durationMs, scheduled });
    else if (!(scheduled && task.ok && isSilentAnswer(task.snippet))) {
      // What only reminds needs no model: without an answer, its own words do.
      const reminder = !task.ok && scheduled?.reminds && { ok: true, snippet: dueWords(scheduled) };
      const isPrivate = await knowsPrivate(task.sessionId);
      tell({ ...task, ...reminder, id, durationMs, isPrivate, ...(scheduled && { scheduled }) });
    }
  };
}

/** Undefined for a turn that no schedule began. */
export function scheduledRequestOf(sessionId: string, turnId: string): ScheduledRequest | undefined {
  const messages = runtimeStore.peekRuntimeSession(sessionId)?.committedMessages ?? [];
  const request = messages.find((message) => message.role === "user" && message.turnId === turnId);
  return (request && readTaskPrompt(ownText(request))) ?? undefined;
}
