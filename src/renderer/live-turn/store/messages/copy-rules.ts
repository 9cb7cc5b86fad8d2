import { isSteering } from "../../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../../shared/records/index.ts";
import { mergeCommittedMessage, mergeConversationMessage } from "./merge.ts";
import { isProjected, messageText, spacelessText } from "./message.ts";

/** When two messages that know no common turn are copies of one, and what becomes of them. */
export interface CopyRule {
  readonly windowMs: number;
  /** What to think of a message that doesn't say when it was. */
  readonly trustsMissingTime: boolean;
  isSameText(one: ConversationMessage, other: ConversationMessage): boolean;
  merge(existing: ConversationMessage, incoming: ConversationMessage): ConversationMessage;
}

const MINUTE_MS = 60_000;
/** Answers that share this much are one answer, told with more or less around it. */
const SHARED_TEXT = 80;

/** For what live events bring, and loaded pages beside them. */
export const COMMITTED: CopyRule = {
  windowMs: 30 * MINUTE_MS,
  trustsMissingTime: false,
  isSameText(one, other) {
    if (one.role === "assistant") return assistantTextEquivalent(spacelessText(one), spacelessText(other));
    if (isSteering(one) || isSteering(other) || messageText(one) !== messageText(other)) return false;
    return isProjected(one) || isProjected(other) || Boolean(one.turnId) !== Boolean(other.turnId);
  },
  merge: mergeCommittedMessage,
};

/** For the pages of a stored conversation. */
export const PAGED: CopyRule = {
  windowMs: 10 * MINUTE_MS,
  trustsMissingTime: true,
  isSameText: (one, other) =>
    messageText(one) === messageText(other) ||
    (one.role === "assistant" && contentOverlaps(spacelessText(one), spacelessText(other))),
  merge: mergeConversationMessage,
};

function assistantTextEquivalent(one: string, other: string): boolean {
  if (!one || !other) return false;
  if (one === other) return true;
  return Math.min(one.length, other.length) >= SHARED_TEXT && contentOverlaps(one, other);
}

function contentOverlaps(one: string, other: string): boolean {
  if (!one || !other) return false;
  if (one.includes(other) || other.includes(one)) return true;
  const hasEnough = Math.min(one.length, other.length) >= SHARED_TEXT;
  return hasEnough && one.slice(0, SHARED_TEXT) === other.slice(0, SHARED_TEXT);
}
