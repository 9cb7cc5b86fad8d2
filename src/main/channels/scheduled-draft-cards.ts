import type { Refusal } from "../../shared/channels/index.ts";
import type { ConversationMessage, CreatedTask, ScheduledDraftCard } from "../../shared/records/index.ts";
import type { ScheduledTaskManager } from "../schedules/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import { turnIdOf } from "../store/index.ts";
import type { ChannelContext } from "./context.ts";

/* What the two buttons of a draft card do. The card's state stands in its message. */

const PAGE_SIZE = 80;

interface CardChoice {
  readonly sessionId: string;
  readonly projectId: string;
  readonly messageId: string;
}

const NOT_PENDING: Refusal = { ok: false, error: "DRAFT_NOT_PENDING" };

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
  return { ok: true, card, turnId: turnIdOf(message), isPending, update } as const;
}

const newestPage = (sessions: SessionManager, sessionId: string): ConversationMessage[] =>
  sessions.getConversationPage(sessionId, { limit: PAGE_SIZE }).conversation;

export function createFromCard(
  sessions: SessionManager,
  scheduler: ScheduledTaskManager,
  choice: CardChoice,
): { ok: true; task: CreatedTask; conversation: ConversationMessage[]; alreadyCreated?: true } | Refusal {
  const { sessionId, projectId } = choice;
  const found = findCard(sessions, choice);
  if (!found.ok) return found;
  const { card } = found;
  if (card.status === "created" && card.taskId) {
    const task = card.task ?? { id: card.taskId };
    return { ok: true, alreadyCreated: true, task, conversation: newestPage(sessions, sessionId) };
  }
  if (!found.isPending) return NOT_PENDING;
  // Named after the card, so that a second click makes no second task when the card could not be written.
  const created = scheduler.create({ ...card.draft, sessionId, projectId, key: choice.messageId });
  if (!created.ok) return created;
  const { id, title, scheduleText, nextRunAt } = created.task;
  found.update({ status: "created", taskId: id, task: { id, title, scheduleText, nextRunAt } });
  return { ok: true, task: created.task, conversation: newestPage(sessions, sessionId) };
}

/** Sends the card's text as an ordinary message, which stands in the conversation already. */
export async function rejectCard({ sessions, turns }: ChannelContext, choice: CardChoice) {
  const { sessionId, projectId, messageId } = choice;
  const found = findCard(sessions, choice);
  if (!found.ok) return found;
  const { card, turnId } = found;
  if (!card.originalText?.trim()) return { ok: false, error: "DRAFT_NOT_FOUND" } as const;
  if (!found.isPending) return NOT_PENDING;
  rejecting.add(messageId);
  try {
    const sent = await turns.sendUserMessage(sessionId, card.originalText, [], {
      recordUser: false,
      sourceTurnId: turnId,
      repeatedTurnId: turnId,
      // The ledger takes this id once, also when the application ends before the card says "rejected".
      turnId: `turn_${messageId}`,
      durableQueueKey: messageId,
    });
    if (!sent.ok) return sent;
    found.update({ status: "rejected", rejectedAt: new Date().toISOString() });
    return { ...sent, sessionId, projectId, conversation: newestPage(sessions, sessionId) };
  } finally {
    rejecting.delete(messageId);
  }
}
