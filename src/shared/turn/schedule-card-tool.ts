import { hasPassed } from "../calendar/index.ts";
import type { ScheduledDraftCard, ScheduleSpec } from "../records/index.ts";
import { ownToolOf } from "./own-tool-servers.ts";

/**
 * The tool that puts up the card of a scheduled task. The user's click makes, changes or removes the task. Only a reminder
 * for a single time also comes without it.
 */
export const SCHEDULE_CARD_TOOL = "tovix_schedule_card";

/** The tool that lists the user's tasks for the agent. */
export const SCHEDULE_LIST_TOOL = "tovix_schedule_list";

export const isScheduleCardTool = (name: string): boolean => ownToolOf(name)?.tool === SCHEDULE_CARD_TOOL;

/**
 * Which task a card makes, changes or removes. The id is there before the task is, so that a later card can take the
 * place of one that was never confirmed.
 */
export const taskIdOfCard = (messageId: string, { change, taskId }: Partial<ScheduledDraftCard>): string =>
  change?.taskId || taskId || `sched_${messageId}`;

/** Whether the time that an open card offers has come, or the last of them has passed. One that had come when the card was made is a wish for "now". */
export function isCardLate(
  { change, draft: { schedule }, createdAt }: ScheduledDraftCard,
  now: number,
): boolean {
  const offersTime = !change?.removes && (change?.fields?.includes("schedule") ?? true);
  if (!offersTime || hasPassed(schedule, now)) return offersTime;
  const at = schedule.type === "once" ? Date.parse(schedule.at) : Number.NaN;
  return Date.parse(createdAt) < at && at <= now;
}

/** Whether its button can still be pressed. */
export const isCardOpen = (card: ScheduledDraftCard | undefined, now: number): boolean =>
  card?.status === "pending" && !isCardLate(card, now);

type Offer = Pick<ScheduledDraftCard, "change"> & {
  readonly draft: Pick<ScheduledDraftCard["draft"], "reminds" | "schedule">;
};

/**
 * Such a card asks for nothing but to be told something once, which does no harm. It may move a reminder of that kind, but what
 * repeats, or does work, would end with that.
 */
export function offersReminder({ change, draft }: Offer): boolean {
  if (change && (change.removes || change.newer || !change.before)) return false;
  return [draft, { ...draft, ...change?.before }].every(
    ({ reminds, schedule }) => reminds === true && schedule.type === "once",
  );
}

/** For the model, which has to tell the user what they can rely on. */
export function tellUnanswered(card: Offer): string {
  const { change } = card;
  if (!offersReminder(card))
    return `Until the user presses its button, ${change ? "all stays as it was" : "nothing is scheduled"}.`;
  const former = change ? ", and at its former time as well if that is earlier" : "";
  return `If the user never presses its button, the reminder comes at this time all the same${former}.`;
}

/** What a call of the tool answers, once it is sound, for the main process to make the card of. */
export type ScheduleProposal = CardProposal | CardChange | CardWithdrawal;

/** The user no longer wants what the open card of this task offers. */
export interface CardWithdrawal {
  readonly taskId: string;
  readonly withdraws: true;
}

interface TaskOfCard {
  readonly title: string;
  readonly prompt: string;
  readonly reminds: boolean;
  readonly schedule: ScheduleSpec;
}

interface CardProposal extends Omit<TaskOfCard, "reminds"> {
  /** Without it, as the card has it whose place the new one takes. */
  readonly reminds?: boolean;
  /** That of an earlier card that was not confirmed; a new one without it. */
  readonly taskId?: string;
  /** Without `taskId`: what the task is to be called, so that the same turn can name its card. */
  readonly newTaskId?: string;
  /** The task from which this one goes on, with the same character and in the same conversation. */
  readonly follows?: string;
  readonly characterId?: string;
}

/** Of a task that is there: only what is to be different. */
interface CardChange extends Partial<TaskOfCard> {
  readonly taskId: string;
  readonly removes?: true;
  /** Who takes the task over. It stays in its conversation. */
  readonly characterId?: string;
}
