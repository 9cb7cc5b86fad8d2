import type { Refusal, WaitingCards } from "../../shared/channels/index.ts";
import type { ConversationMessage, CreatedTask, ScheduledDraftCard } from "../../shared/records/index.ts";
import { isCardLate, isCardOpen, offersReminder, taskIdOfCard } from "../../shared/turn/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { fieldsOfCard, overtakenChange, type ScheduledTaskManager } from "../schedules/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import { type ReminderCard, turnIdOf } from "../store/index.ts";
import type { ChannelContext } from "./context.ts";

/* What a draft card's two buttons do, and its time where nobody presses them. The card's state stands in its message. */

const PAGE_SIZE = 80;

interface CardChoice {
  readonly sessionId: string;
  readonly projectId: string;
  readonly messageId: string;
}

const NOT_PENDING: Refusal = { ok: false, error: "DRAFT_NOT_PENDING" };
const TIME_HAS_PASSED: Refusal = { ok: false, error: "AI_DRAFT_INVALID_NEXT_RUN" };
const TASK_IS_NEWER: Refusal = { ok: false, error: "TASK_NEWER_THAN_CARD" };

/** Cards whose text is on its way to the agent. Not stored: an end in between would leave them so for ever. */
const rejecting = new Set<string>();

function findCard(sessions: SessionManager, { sessionId, messageId }: CardChoice) {
  if (!messageId.trim()) return { ok: false, error: "MISSING_MESSAGE" } as const;
  const message = sessions.findMessage(sessionId, messageId.trim());
  const card = message?.meta?.scheduledDraft;
  if (!message || !card?.draft) return { ok: false, error: "DRAFT_NOT_FOUND" } as const;
  // Earlier versions stored "rejecting".
  const isPending = (card.status === "pending" || card.status === "rejecting") && !rejecting.has(messageId);
  const update = (changes: Partial<ScheduledDraftCard>) =>
    sessions.updateMessageMeta(sessionId, messageId.trim(), (meta) => ({
      ...meta,
      scheduledDraft: { ...card, ...changes, updatedAt: new Date().toISOString() },
    }));
  const noteTask = (
    { id, title, scheduleText, nextRunAt }: CreatedTask,
    facts: Pick<ScheduledDraftCard, "isUnanswered"> = {},
  ) => {
    const task = { id, title, scheduleText, nextRunAt };
    update({ status: "created", taskId: id, task, ...facts });
    return task;
  };
  return { ok: true, card, turnId: turnIdOf(message) ?? "", isPending, update, noteTask } as const;
}

const newestPage = (sessions: SessionManager, sessionId: string): ConversationMessage[] =>
  sessions.getConversationPage(sessionId, { limit: PAGE_SIZE }).conversation;

/** Without the answers whose place others have taken. */
const shownPage = (sessions: SessionManager, sessionId: string): ConversationMessage[] =>
  newestPage(sessions, sessionId).filter(({ meta }) => !meta?.superseded);

export function createFromCard(
  sessions: SessionManager,
  scheduler: ScheduledTaskManager,
  choice: CardChoice,
): { ok: true; task: CreatedTask; conversation: ConversationMessage[]; alreadyCreated?: true } | Refusal {
  const { sessionId } = choice;
  const found = findCard(sessions, choice);
  if (!found.ok) return found;
  const { card } = found;
  if (card.status === "created" && card.taskId) {
    const task = card.task ?? { id: card.taskId };
    return { ok: true, alreadyCreated: true, task, conversation: shownPage(sessions, sessionId) };
  }
  if (!found.isPending) return NOT_PENDING;
  if (isCardLate(card, Date.now())) return TIME_HAS_PASSED;
  if (isOvertaken(scheduler, found)) return TASK_IS_NEWER;
  const done = confirm(scheduler, found, choice);
  if (!done.ok) return done;
  const task = found.noteTask(done.task);
  return { ok: true, task, conversation: shownPage(sessions, sessionId) };
}

/** Whether the card would write over something newer. It shows that from then on. */
function isOvertaken(
  scheduler: ScheduledTaskManager,
  { card, update }: Pick<Extract<ReturnType<typeof findCard>, { ok: true }>, "card" | "update">,
): boolean {
  const standing = card.change && scheduler.list({}).find(({ id }) => id === card.change?.taskId);
  const change = standing && overtakenChange(card, standing);
  if (change) update({ change });
  return Boolean(change);
}

/**
 * By conversation. What stands in an archived one nobody can press. None while the messages can't be read: the tasks beside them can
 * still be paused.
 */
export function countOpenCards(...given: Parameters<typeof openCardsIn>): WaitingCards[] {
  try {
    return openCardsIn(...given);
  } catch (error) {
    getLogger("schedules").warn("not known which cards still wait: %s", errorMessage(error));
    return [];
  }
}

function openCardsIn(
  sessions: SessionManager,
  scheduler: ScheduledTaskManager,
  projectId = "",
): WaitingCards[] {
  const open = scheduler.openCards(({ sessionId, messageId }) => {
    // Its workspace may be away for now.
    if (!sessions.findById(sessionId)) return true;
    const meta = sessions.findMessage(sessionId, messageId)?.meta;
    return !meta?.superseded && isCardOpen(meta?.scheduledDraft, Date.now());
  });
  return distinct(open.map(({ sessionId }) => sessionId)).flatMap((sessionId) => {
    const session = sessions.findById(sessionId);
    const isShown =
      session && session.status !== "archived" && (!projectId || session.projectId === projectId);
    const count = open.filter((card) => card.sessionId === sessionId).length;
    return isShown ? { sessionId, projectId: session.projectId, count } : [];
  });
}

/** The time has come for which these cards offer a reminder. One that nobody has answered counts as confirmed. */
export function confirmReminders(
  sessions: SessionManager,
  scheduler: ScheduledTaskManager,
  { sessionId, dueAt }: ReminderCard,
): void {
  const { projectId = "" } = sessions.findById(sessionId) ?? {};
  for (const { id: messageId = "", meta } of newestPage(sessions, sessionId)) {
    const card = meta?.scheduledDraft;
    if (!card || !offersReminder(card) || card.draft.nextRunAt !== dueAt) continue;
    const found = findCard(sessions, { sessionId, projectId, messageId });
    if (!found.ok || !found.isPending) continue;
    if (isOvertaken(scheduler, found)) continue;
    const made = confirm(scheduler, found, { sessionId, projectId, messageId }, true);
    if (made.ok) found.noteTask(made.task, { isUnanswered: true });
  }
}

function confirm(
  scheduler: ScheduledTaskManager,
  { card, turnId }: { card: ScheduledDraftCard; turnId: string },
  { sessionId, projectId, messageId }: CardChoice,
  isOverdue = false,
): { ok: true; task: CreatedTask } | Refusal {
  const { change } = card;
  const draft = { ...card.draft, sessionId, projectId, isOverdue };
  if (!change) {
    // Another card of the same task may have been confirmed meanwhile.
    const { characterId } = card.home ?? {};
    const changed = card.taskId
      ? scheduler.change(card.taskId, { ...draft, characterId }, {}, sessionId)
      : null;
    // Named after the card, so that a second click makes no second task when the card could not be written.
    const id = taskIdOfCard(messageId, card);
    return changed?.ok ? changed : scheduler.create({ ...draft, id, turnId, home: card.home });
  }
  // The task may belong to another conversation.
  if (!change.removes) {
    const { taskId, characterId } = change;
    const changes = { ...fieldsOfCard(card), characterId, sessionId, projectId, isOverdue };
    return scheduler.change(taskId, changes, {}, sessionId);
  }
  const removed = scheduler.remove(change.taskId, {});
  return removed.ok ? { ok: true, task: { id: change.taskId, title: draft.title } } : removed;
}

const DO_IT_NOW =
  "(The user was offered to schedule this, and chose to have it done now instead, once. Do not put up a card for it.)";
const NO_REMINDER =
  "(The user was offered to be reminded of this, and wants an answer instead. Do not put up a card for it.)";

/** Sends the card's text as an ordinary message, which stands in the conversation already. The agent's card has none. */
export async function rejectCard({ sessions, turns }: ChannelContext, choice: CardChoice) {
  const { sessionId, projectId, messageId } = choice;
  const found = findCard(sessions, choice);
  if (!found.ok) return found;
  const { card, turnId } = found;
  if (!found.isPending) return NOT_PENDING;
  const reject = () => {
    found.update({ status: "rejected", rejectedAt: new Date().toISOString() });
    return { sessionId, projectId, conversation: shownPage(sessions, sessionId) };
  };
  if (card.source === "agent") return { ok: true, ...reject() } as const;
  if (!card.originalText?.trim()) return { ok: false, error: "DRAFT_NOT_FOUND" } as const;
  rejecting.add(messageId);
  try {
    const sent = await turns.sendUserMessage(sessionId, card.originalText, [], {
      recordUser: false,
      engineText: `${card.originalText}\n\n${card.draft.reminds ? NO_REMINDER : DO_IT_NOW}`,
      sourceTurnId: turnId,
      repeatedTurnId: turnId,
      // The ledger takes this id once, also when the application ends before the card says "rejected".
      turnId: `turn_${messageId}`,
      durableQueueKey: messageId,
    });
    return sent.ok ? { ...sent, ...reject() } : sent;
  } finally {
    rejecting.delete(messageId);
  }
}
