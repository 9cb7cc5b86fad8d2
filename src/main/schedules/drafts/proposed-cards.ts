import { normalizeScheduleSpec } from "../../../shared/calendar/index.ts";
import type { ScheduledDraftCard } from "../../../shared/records/index.ts";
import type { RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import { isScheduleCardTool } from "../../../shared/turn/index.ts";
import { fieldsOf, parseJsonObject, textOf } from "../../../shared/values/index.ts";
import { promptOf } from "../texts.ts";
import { draftOf } from "./drafts.ts";

/**
 * An observer of the event bus that hands on the proposal of each call with which the agent puts up a card. Calls run
 * side by side and end in any order; their cards stand as the agent has put them.
 */
export function createProposalObserver(
  take: (sessionId: string, proposal: unknown) => void,
): (sessionId: string, events: readonly RuntimeEvent[]) => void {
  /** Of each conversation, what its calls propose; undefined while one runs. */
  const conversations = new Map<string, Map<string, unknown>>();
  return (sessionId, events) => {
    const calls = conversations.get(sessionId) ?? new Map<string, unknown>();
    for (const event of events) {
      if (event.type === "tool.started" && isScheduleCardTool(event.payload.name))
        calls.set(event.payload.id, undefined);
      if (event.type === "tool.done" && calls.has(event.payload.id)) {
        // As the page shows it: the text, and whether it was cut.
        const answer = parseJsonObject(textOf(fieldsOf(event.payload.result).content));
        calls.set(event.payload.id, answer?.ok === true ? answer.proposal : null);
      }
      for (const [id, proposal] of calls) {
        // One that has not ended with its turn never does.
        if (proposal === undefined && event.type !== "assistant.final") break;
        calls.delete(id);
        if (proposal) take(sessionId, proposal);
      }
    }
    if (calls.size) conversations.set(sessionId, calls);
    else conversations.delete(sessionId);
  };
}

interface CardScope {
  readonly sessionId: string;
  readonly projectId: string;
  /** A task that is there can be changed; one that an open card offers gets a new card. Others are made up. */
  stateOf(taskId: string): "made" | "offered" | "unknown";
}

/** The task whose open card the agent takes back; empty for every other proposal. */
export function taskOfWithdrawal(value: unknown): string {
  const { taskId, withdraws } = fieldsOf(value);
  return withdraws === true ? textOf(taskId) : "";
}

/** Null for what is no proposal: it has passed through the engine. */
export function cardOfProposal(value: unknown, scope: CardScope, now: number): ScheduledDraftCard | null {
  const { removes, title, prompt, reminds, schedule: given, ...fields } = fieldsOf(value);
  const taskId = textOf(fields.taskId);
  const state = taskId ? scope.stateOf(taskId) : "unknown";
  const newTaskId = taskId ? "" : textOf(fields.newTaskId);
  const isNew = /^sched_[\da-f-]{36}$/.test(newTaskId) && scope.stateOf(newTaskId) === "unknown";
  const schedule = normalizeScheduleSpec(given);
  const task = promptOf(textOf(prompt));
  if (!schedule || !task || (removes === true && state !== "made")) return null;
  return {
    status: "pending",
    source: "agent",
    originalText: "",
    ...(state === "made" && { change: { taskId, ...(removes === true && { removes }) } }),
    ...(state === "offered" && { taskId }),
    ...(isNew && { taskId: newTaskId }),
    draft: draftOf(scope, schedule, { title: textOf(title), prompt: task, reminds: reminds === true }, now),
    createdAt: new Date(now).toISOString(),
  };
}
