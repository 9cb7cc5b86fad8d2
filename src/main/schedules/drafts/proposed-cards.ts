import { isDeepStrictEqual } from "node:util";
import type { ListedTask } from "../../../shared/channels/index.ts";
import type { ScheduledDraftCard, ScheduleSpec, TaskField, TaskHome } from "../../../shared/records/index.ts";
import type { RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import { isScheduleCardTool } from "../../../shared/turn/index.ts";
import { fieldsOf, type LooseRecord, parseJsonObject, textOf } from "../../../shared/values/index.ts";
import { TASK_FIELDS, type TaskWords, wordsFrom, wordsWrittenFrom } from "../task-words.ts";
import { promptOf, titleOf } from "../texts.ts";
import { draftOf, scheduleIn } from "./drafts.ts";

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
  findTask(taskId: string): ListedTask | undefined;
  /** What the task said before others than this conversation's agent changed it. */
  formerWords(taskId: string): readonly TaskWords[];
  /** The card that the user has not answered yet, whose place the new one takes. One on its way does not come any more. */
  takeOpenCard(taskId: string): ScheduledDraftCard | undefined;
  /** The name of who does a task. */
  doerOf(home: TaskHome): string;
  /** The same, where that is not who answers in this conversation. */
  otherDoerOf(home: TaskHome): string | undefined;
}

/** The task whose open card the agent takes back; empty for every other proposal. */
export function taskOfWithdrawal(value: unknown): string {
  const { taskId, withdraws } = fieldsOf(value);
  return withdraws === true ? textOf(taskId) : "";
}

/** Null for what is no proposal: it has passed through the engine. */
export function cardOfProposal(value: unknown, scope: CardScope, now: number): ScheduledDraftCard | null {
  const { removes, ...fields } = fieldsOf(value);
  const taskId = textOf(fields.taskId);
  const task = taskId ? scope.findTask(taskId) : undefined;
  const open = taskId ? scope.takeOpenCard(taskId) : undefined;
  const ofOpen = open && !open.change?.removes ? fieldsOfCard(open) : {};
  // What the user has asked for already, and not confirmed.
  const taken = open?.change ? ofOpen : {};
  const given = fieldsIn(fields, task ? { ...task, ...taken }.schedule : ofOpen.schedule);
  const createdAt = new Date(now).toISOString();
  const former = scope.findTask(textOf(fields.follows));
  const characterId = textOf(fields.characterId) || open?.change?.characterId || "";
  // The user has chosen who does it, and sees the name also where that one answers here.
  const chosen = characterId && removes !== true && { ...placeOf(scope), characterId };
  const known = former ? homeOf(former) : open?.home;
  const home = chosen ? { ...chosen, ...(known && placeOf(known)) } : known;
  const doer = task ?? home;
  const doneBy = chosen ? scope.doerOf(chosen) : doer && scope.otherDoerOf(doer);
  const card = {
    ...({ status: "pending", source: "agent", originalText: "", createdAt } as const),
    ...(doneBy !== undefined && { doneBy }),
  };
  if (task) {
    const isPrivate = task.knowsPrivate && task.sessionId !== scope.sessionId && { isPrivate: true as const };
    if (removes === true)
      return {
        ...card,
        change: { taskId, removes, ...isPrivate },
        draft: draftOf(scope, task.schedule, task, now),
      };
    const asked = { ...taken, ...given };
    const wanted = { ...task, ...asked };
    const changed = changedFields(asked, task);
    const earlier = changed.filter((field) => !(field in given));
    const before = {
      ...wordsFrom(task, changed),
      ...wordsWrittenFrom(given, task, scope.formerWords(taskId)),
      ...wordsFrom(open?.change?.before ?? {}, earlier),
    };
    const change = { taskId, fields: changed, ...(characterId && { characterId }), before, ...isPrivate };
    const draft = draftOf({ ...scope, task }, wanted.schedule, wanted, now);
    return { ...card, change: overtakenChange({ change, draft }, task) ?? change, draft };
  }
  const newTaskId = taskId ? "" : textOf(fields.newTaskId);
  const isNew = /^sched_[\da-f-]{36}$/.test(newTaskId) && !scope.findTask(newTaskId);
  const { prompt, schedule, reminds = ofOpen.reminds ?? false } = given;
  if (!schedule || !prompt || removes === true) return null;
  return {
    ...card,
    ...(open && { taskId }),
    ...(isNew && { taskId: newTaskId }),
    ...(home && { home }),
    draft: draftOf(scope, schedule, { ...given, prompt, reminds }, now),
  };
}

const placeOf = ({ projectId, sessionId }: Omit<TaskHome, "characterId">) => ({ projectId, sessionId });
const homeOf = (task: TaskHome): TaskHome => ({ ...placeOf(task), characterId: task.characterId });

function fieldsIn(
  { title, prompt, reminds, schedule: given }: LooseRecord,
  standing: ScheduleSpec | undefined,
): TaskWords {
  const schedule = scheduleIn(given, standing);
  return {
    ...(textOf(title).trim() && { title: titleOf(title) }),
    ...(promptOf(textOf(prompt)) && { prompt: promptOf(prompt) }),
    ...(typeof reminds === "boolean" && { reminds }),
    ...(schedule && { schedule }),
  };
}

/** What the button of a card that changes a task is to change, and nothing else. */
export const fieldsOfCard = ({ change, draft }: ScheduledDraftCard): TaskWords =>
  Object.fromEntries((change?.fields ?? TASK_FIELDS).map((field) => [field, draft[field]]));

/**
 * The change that a card offers anew, with what it would write over and the user has not seen on it: that is newer than the
 * card's words. Null when there is nothing of the kind.
 */
export function overtakenChange(
  { change, draft }: Pick<ScheduledDraftCard, "change" | "draft">,
  task: TaskWords,
): ScheduledDraftCard["change"] | null {
  const { fields = [], before = {}, newer = {} } = change ?? {};
  const holds = (field: TaskField, known: TaskWords) => isDeepStrictEqual(known[field], task[field]);
  const overtaken = fields.filter(
    (field) => field in before && !holds(field, before) && !holds(field, draft),
  );
  if (!change || overtaken.every((field) => holds(field, newer))) return null;
  return { ...change, newer: wordsFrom(task, overtaken) };
}

/**
 * The agent also names what stays. A task without its conversation runs again with the change, so all of it is news; and so
 * is the time of a paused one, which runs again with it.
 */
function changedFields(asked: TaskWords, task: ListedTask): TaskField[] {
  if (!task.hasConversation) return [...TASK_FIELDS];
  const named = TASK_FIELDS.filter((field) => field in asked);
  const changed = named.filter(
    (field) => !isDeepStrictEqual(asked[field], task[field]) || (field === "schedule" && !task.enabled),
  );
  return changed.length > 0 ? changed : named;
}
