import { describeScheduleToModel, withoutCondition } from "../../../shared/calendar/index.ts";
import { KEPT_PRIVATE_NAME } from "../../../shared/engine-plugins/index.ts";
import type { ConversationMessage, ScheduledDraftCard } from "../../../shared/records/index.ts";
import { SCHEDULE_LIST_TOOL, taskIdOfCard, tellUnanswered } from "../../../shared/turn/index.ts";
import { shorten, textOf } from "../../../shared/values/index.ts";
import type { ChangedTask } from "../model/index.ts";

const MAX_CHARS = 300;

const TITLE =
  "Since your last answer the application itself has written this into the conversation. The user may mean it:";

const CHANGED_TASKS =
  "Since your last answer the user has changed scheduled tasks outside this conversation. This now holds, and not what you wrote or read of it before. When you write such a text anew, start from this one:";

/** The engine's history has the old words, from which the model would write the next text. */
export function tellChangedTasks(
  messages: readonly ConversationMessage[],
  changedSince: (since: number) => readonly ChangedTask[],
): string {
  const lines = changedSince(startOfLastTurn(messages)).map(({ taskId, title, now }) => {
    const { schedule, ...words } = now;
    const told = { ...words, ...(schedule && { when: describeScheduleToModel(schedule) }) };
    return `- ${quoted(title)}, taskId ${taskId}: ${JSON.stringify(told)}`;
  });
  return lines.length > 0 ? [CHANGED_TASKS, ...lines].join("\n") : "";
}

/**
 * What the application has answered since the engine's last turn, as with the card of a schedule. The engine's history
 * has nothing of it, and "make it four o'clock" may be all that the user says next. An older card that the user has
 * pressed since that turn began is told again: the model still takes it for open.
 */
export function tellOwnAnswers(messages: readonly ConversationMessage[]): string {
  const last = findLastAnswer(messages);
  const recent = messages.slice(last + 1);
  const lastTurnAt = startOfLastTurn(messages);
  const pressedSince = ({ meta }: ConversationMessage) =>
    (meta?.scheduledDraft?.status === "created" ||
      meta?.scheduledDraft?.status === "rejected" ||
      meta?.scheduledDraft?.change?.newer) &&
    timeOf(meta.scheduledDraft.updatedAt) > lastTurnAt;
  const older = messages.slice(0, Math.max(last, 0)).filter(pressedSince);
  const lines = [...older, ...recent].filter(isOwnAnswer).map((answer) => {
    const question = recent.find(({ role, turnId }) => role === "user" && turnId === answer.turnId);
    const asked = question ? `To ${quoted(question.content)}: ` : "";
    const card = answer.meta?.scheduledDraft;
    return `- ${asked}${card ? describeCard(answer.id ?? "", card) : quoted(answer.content)}`;
  });
  return lines.length > 0 ? [TITLE, ...lines].join("\n") : "";
}

/** Of the engine. */
const findLastAnswer = (messages: readonly ConversationMessage[]): number =>
  messages.findLastIndex(({ role, meta }) => role === "assistant" && meta?.engine);

/** What happens while it runs is news for the next one. */
function startOfLastTurn(messages: readonly ConversationMessage[]): number {
  const answer = messages[findLastAnswer(messages)];
  return timeOf(answer && messages.find(({ turnId }) => turnId === answer.turnId)?.timestamp);
}

const timeOf = (date: string | undefined): number => Date.parse(date ?? "") || 0;

/** It told the model nothing, and did nothing for it. */
export const isOwnAnswer = ({ role, meta }: ConversationMessage): boolean =>
  role === "assistant" && meta?.terminal === "turn.completed" && meta.engine === null;

const quoted = (text: unknown): string => JSON.stringify(shorten(textOf(text), MAX_CHARS));

function describeCard(messageId: string, card: ScheduledDraftCard): string {
  const { status, change, draft, isUnanswered } = card;
  const deed = change?.removes ? "remove" : change ? "change" : "schedule";
  const state = {
    created: isUnanswered
      ? "The user had not pressed its button when its time came, and the reminder went off all the same."
      : "The user has confirmed it, so this is done.",
    rejected: "The user has declined it.",
    withdrawn: "You have taken it back.",
    replaced: "A newer card has taken its place.",
    pending: change?.newer
      ? `Nothing was saved: the task was changed after you had written what the card offers, and the card shows the user both. If they want both, read the task with ${SCHEDULE_LIST_TOOL} and put up a card that holds both.`
      : `The user has not pressed its button yet. ${tellUnanswered(card)}`,
  };
  const title = change?.isPrivate ? KEPT_PRIVATE_NAME : quoted(draft.title);
  const when = describeScheduleToModel(change?.isPrivate ? withoutCondition(draft.schedule) : draft.schedule);
  return [
    `a card to ${deed} the ${draft.reminds ? "reminder" : "task"} ${title} (${when}), taskId ${taskIdOfCard(messageId, card)}.`,
    status === "rejecting" ? state.pending : state[status],
  ].join(" ");
}
