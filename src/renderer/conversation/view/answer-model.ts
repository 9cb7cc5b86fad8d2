import { computeNextRunAt } from "../../../shared/calendar/index.ts";
import type {
  ConversationMessage,
  ScheduledDraftCard,
  ScheduledTaskDraft,
} from "../../../shared/records/index.ts";
import { isCardLate, offersReminder, taskIdOfCard } from "../../../shared/turn/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { scheduleInWords } from "./schedule-words.ts";

/* What can be done with an answer, and what the card of a proposed schedule says. */

export const copyActionText = ({ content }: ConversationMessage): string => textOf(content).trim();

/** A turn that was stopped at its beginning has no record, as long as the page that saw its end is open. */
const endOf = ({ meta, record }: ConversationMessage): string => record?.terminal ?? meta?.terminal ?? "";

/** A turn whose outcome nobody knows is never offered again: it may have done its work. */
export function shouldShowRetryAction(message: ConversationMessage): boolean {
  const { meta, record } = message;
  if (meta?.outcomeUnknown || record?.meta?.outcomeUnknown) return false;
  const wasClosed = record?.meta?.notes?.some(({ code }) => code === "APPLICATION_CLOSED");
  return wasClosed || hasBrokenOff(message);
}

/** Closing Tovix ends a turn too, but leaves no cause to look for. */
export const hasBrokenOff = (message: ConversationMessage): boolean =>
  Boolean(message.failed) || endOf(message) === "turn.stalled";

/** Whether another answer may be asked for, where nothing went wrong. */
export const mayAskAgain = (message: ConversationMessage): boolean =>
  !shouldShowRetryAction(message) &&
  !(message.meta?.outcomeUnknown || message.record?.meta?.outcomeUnknown) &&
  ["turn.completed", "turn.interrupted"].includes(endOf(message));

/** A retry repeats the latest message, so only the latest answer may offer it. */
export function isCurrentRetryTarget(
  messages: readonly ConversationMessage[] | null | undefined,
  message: ConversationMessage,
): boolean {
  const last = messages?.at(-1);
  if (!last) return false;
  return last === message || (Boolean(last.turnId) && last.turnId === message.turnId);
}

/** The turn that a way back leads to. However it ended, its message can be taken back. */
export const turnToRewind = ({ turnId, record }: ConversationMessage): string | null =>
  turnId || record?.turnId || null;

export interface ScheduledDraftPreview {
  messageId: string;
  /** What the card does with its task. */
  action: "create" | "change" | "remove";
  /** The task that it makes, changes or removes. */
  taskId: string;
  /** No message waits for the answer: the agent put the card up, or has taken it back. */
  isAgents: boolean;
  created: boolean;
  rejected?: true;
  replaced?: true;
  /** The user is only reminded. */
  reminds?: true;
  /** Nobody has confirmed it in time, so there is nothing left to confirm. */
  isLate?: true;
  /** Also if nobody confirms it. */
  comesAnyway?: true;
  title: string;
  /** What the task is called while the card still waits to give it another name. */
  formerTitle?: string;
  prompt: string;
  scheduleText: string;
  nextRunAt: string;
  /** What comes next is a look whether its condition holds. */
  isConditional?: true;
  /** The condition that the change takes away. */
  droppedCondition?: string;
  /** What the task says where the card would write over something newer. */
  present?: string[];
  /** The conversation of a new task, where the card stands in another one. */
  runsIn?: string;
  /** Who does the task, where somebody else has put up the card. Empty for Tovix as itself. */
  doneBy?: string;
}

/** The card may have waited for its click until after the one that it was made with. */
const comingRunOf = ({ schedule, nextRunAt }: ScheduledTaskDraft, now: number): string =>
  (nextRunAt && Date.parse(nextRunAt) < now ? computeNextRunAt(schedule, now) : nextRunAt) ?? "";

type Card = Pick<ScheduledDraftCard, "change" | "draft">;

function presentWords({ change, draft }: Card): string[] {
  const { title = "", prompt = "", schedule } = change?.newer ?? {};
  const when = schedule ? scheduleInWords({ schedule }) : "";
  const offered = [draft.title, draft.prompt, scheduleInWords(draft)];
  return [title, prompt, when].filter((words, index) => words && words !== offered[index]);
}

export function scheduledDraftPreviewModel({ id, meta }: ConversationMessage): ScheduledDraftPreview {
  const card = meta?.scheduledDraft;
  const { status, draft, task, change, source, home, doneBy } = card ?? {};
  // One that the card leaves as it is may have changed since.
  const showsSchedule = change?.fields?.includes("schedule") ?? true;
  const condition = draft?.schedule.onlyIf ? "" : change?.before?.schedule?.onlyIf;
  return {
    messageId: id || "",
    action: change?.removes ? "remove" : change ? "change" : "create",
    taskId: taskIdOfCard(id ?? "", card ?? {}),
    isAgents: source === "agent" || status === "withdrawn",
    created: status === "created",
    ...(status === "replaced" && { replaced: true }),
    ...((status === "rejected" || status === "withdrawn") && { rejected: true }),
    ...(draft?.reminds && { reminds: true }),
    ...(card && status === "pending" && isCardLate(card, Date.now()) && { isLate: true }),
    ...(card && offersReminder(card) && { comesAnyway: true }),
    title: draft?.title ?? "",
    ...(status === "pending" &&
      change?.before?.title &&
      !change.newer?.title && { formerTitle: change.before.title }),
    // Whoever gives a reminder another day may find the old one in its words.
    prompt: draft?.prompt ?? "",
    scheduleText: showsSchedule ? scheduleInWords(draft ?? {}) : "",
    // Of what happens once, the schedule says it already.
    nextRunAt:
      !showsSchedule || !draft || draft.schedule.type === "once"
        ? ""
        : task?.nextRunAt || comingRunOf(draft, Date.now()),
    ...(draft?.schedule.onlyIf && { isConditional: true }),
    ...(condition && { droppedCondition: condition }),
    ...(status === "pending" && change?.newer && draft && { present: presentWords({ change, draft }) }),
    ...(home && home.sessionId !== draft?.sessionId && { runsIn: home.sessionId }),
    ...(doneBy !== undefined && { doneBy }),
  };
}
