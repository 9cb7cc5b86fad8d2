import type { ConversationMessage } from "../../../../shared/records/index.ts";
import type { RuntimeEventOf } from "../../../../shared/runtime-events/index.ts";
import { withStepEnd } from "../../../../shared/turn/index.ts";
import type { RuntimeSession } from "../runtime-session.ts";
import { COMMITTED } from "./copy-rules.ts";
import { steerMark } from "./message.ts";
import { createMessageList } from "./message-list.ts";

type Committed = Pick<RuntimeSession, "committedMessages">;

/** Names a message for as long as the page shows it, whichever of its copies it is. */
export function committedMessageKey(message: ConversationMessage): string {
  const { role = "", turnId, id, timestamp = "", content } = message;
  if (turnId && role) return `turn:${role}:${turnId}${steerMark(message)}`;
  return id ? `id:${id}` : `fallback:${role}:${timestamp}:${typeof content === "string" ? content : ""}`;
}

/** Adds a message, or brings the copy that is there up to date. */
export function upsertCommittedMessage(session: Committed, message: ConversationMessage): void {
  const list = createMessageList(COMMITTED, session.committedMessages);
  if (list.absorb(message) === null) list.push(message);
  session.committedMessages = list.messages;
}

/** Each message once, where its first copy stands. */
export function dedupeCommittedMessages(messages: readonly ConversationMessage[]): ConversationMessage[] {
  const once = createMessageList(COMMITTED);
  for (const message of messages) if (message.role && once.absorb(message) === null) once.push(message);
  return once.messages;
}

/** The incoming messages in their order, each with what is known of it already. */
export function mergeIncomingCommittedMessages(
  existing: readonly ConversationMessage[],
  incoming: readonly ConversationMessage[],
): ConversationMessage[] {
  const known = createMessageList(COMMITTED, existing);
  return incoming.map((message) => known.merged(message) ?? message);
}

/** A second attempt takes the place of this turn's answer; the question stays. */
export function removeSupersededAssistant(session: Committed, turnId: string): boolean {
  const { committedMessages } = session;
  if (!turnId) return false;
  session.committedMessages = committedMessages.filter(
    (message) => message.role !== "assistant" || message.turnId !== turnId,
  );
  return session.committedMessages.length < committedMessages.length;
}

export function amendAnswer(
  session: Committed,
  turnId: string | null,
  { assistant: content, step, notes }: RuntimeEventOf<"assistant.checked">["payload"],
): void {
  const amended = (record: NonNullable<ConversationMessage["record"]>) => ({
    ...record,
    assistantText: content,
    ...(step && { timeline: withStepEnd(record.timeline ?? [], step) }),
    ...(notes && { meta: { ...record.meta, notes } }),
  });
  session.committedMessages = session.committedMessages.map((message) =>
    message.role === "assistant" && turnId && message.turnId === turnId
      ? {
          ...message,
          content,
          record: message.record && amended(message.record),
          ...(notes && { meta: { ...message.meta, notes } }),
        }
      : message,
  );
}

/** Takes over a loaded page of the conversation. What the running turn said stays, though the page lacks it. */
export function syncCommittedMessages(session: RuntimeSession, page: readonly ConversationMessage[]): void {
  const incoming = mergeIncomingCommittedMessages(session.committedMessages, page);
  const isIdle = session.phase === "idle" && session.turnId === null && session.queue.length === 0;
  const activeTurn = isIdle ? null : (session.turnId ?? session.liveTurn?.turnId);
  const known = new Set(incoming.map(committedMessageKey));
  const ownWords = session.committedMessages.filter(
    (message) => activeTurn && message.turnId === activeTurn && !known.has(committedMessageKey(message)),
  );
  session.committedMessages = dedupeCommittedMessages([...incoming, ...ownWords]);
}
