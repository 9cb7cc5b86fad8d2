import type { ConversationMessage } from "../../../../shared/records/index.ts";
import { PAGED } from "./copy-rules.ts";
import { messageTime } from "./message.ts";
import { createMessageList } from "./message-list.ts";

/** The loaded messages with the newest page, oldest first. */
export function mergeLatestConversationPage(
  local: readonly ConversationMessage[],
  page: readonly ConversationMessage[],
): ConversationMessage[] {
  const { merged, added } = mergePage(local, page);
  return [...merged, ...added].sort(byTime);
}

/** The loaded messages with the page before them; its new ones come first, in their order. */
export function mergeOlderConversationPage(
  older: readonly ConversationMessage[],
  loaded: readonly ConversationMessage[],
): ConversationMessage[] {
  const { merged, added } = mergePage(loaded, older);
  return [...added, ...merged];
}

function mergePage(loaded: readonly ConversationMessage[], page: readonly ConversationMessage[]) {
  const list = createMessageList(PAGED, loaded);
  // A page holds each message once: its own are not compared with each other.
  const added = page.filter((message) => message.role && !list.absorb(message));
  return { merged: list.messages, added };
}

function byTime(one: ConversationMessage, other: ConversationMessage): number {
  const distance = (messageTime(one) ?? 0) - (messageTime(other) ?? 0);
  if (distance !== 0 || !one.turnId || one.turnId !== other.turnId) return distance;
  return Number(one.role === "assistant") - Number(other.role === "assistant");
}
