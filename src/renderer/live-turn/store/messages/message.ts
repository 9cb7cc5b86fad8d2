import { isSteering, ownText } from "../../../../shared/conversation/index.ts";
import type { ConversationMessage, TurnMeta } from "../../../../shared/records/index.ts";
import { oneLine } from "../../../../shared/values/index.ts";

/* What two copies of one message are compared by. */

/** Messages are replaced, never changed, and each is compared with many others. */
const texts = new WeakMap<ConversationMessage, string>();

/** A text that was too large to be kept in the message is not here to be compared. */
export function messageText(message: ConversationMessage): string {
  const known = texts.get(message);
  if (known !== undefined) return known;
  const normalized = oneLine(ownText(message) || message.record?.assistantText || "");
  texts.set(message, normalized);
  return normalized;
}

/** Spaces between words mean nothing in Chinese, and histories differ in them. */
export const spacelessText = (message: ConversationMessage): string =>
  messageText(message).replace(/\s/g, "");

/** Milliseconds; null for a message that does not say when it was. */
export function messageTime({ timestamp }: ConversationMessage): number | null {
  const time = Date.parse(timestamp ?? "");
  return Number.isNaN(time) ? null : time;
}

/** Which of the messages that joined a turn it is; "" for one that started it. */
export function steerMark(message: ConversationMessage): string {
  if (!isSteering(message)) return "";
  return `:steer:${message.steerSeq ?? message.meta?.steerSeq ?? messageText(message)}`;
}

const flag = ({ meta, record }: ConversationMessage, name: keyof TurnMeta): boolean =>
  Boolean(meta?.[name] || record?.meta?.[name]);

/** It stands in place of an answer of which nobody knows, until the real end is told. */
export const isRecovery = (message: ConversationMessage): boolean =>
  flag(message, "outcomeUnknown") || flag(message, "dispatchBlocked");

/** Rebuilt from what was stored of the turn, not written down when it was said. */
export const isProjected = (message: ConversationMessage): boolean =>
  Boolean(message.id?.startsWith("projection:")) ||
  flag(message, "projected") ||
  message.meta?.displaySource === "tovix-raw-user";
