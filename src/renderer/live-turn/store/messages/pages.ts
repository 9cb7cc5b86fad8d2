import type { ShownMessage } from "../../../../shared/channels/index.ts";
import { PAGED } from "./copy-rules.ts";
import { messageTime } from "./message.ts";
import { createMessageList } from "./message-list.ts";

/** Names a message of a loaded page; its place tells messages apart that have nothing else. */
export function conversationMessageKey(message: ShownMessage, index = 0): string {
  const { role = "", turnId, timestamp = "", content } = message;
  const id = message.id?.trim() || message.engineMessageId?.trim();
  if (id) return `id:${id}`;
  if (turnId && role) return `turn:${role}:${turnId}`;
  return ["fallback", role, timestamp, typeof content === "string" ? content : "", index].join(":");
}

/** The loaded messages with the newest page, oldest first. */
export function mergeLatestConversationPage(
  local: readonly ShownMessage[],
  page: readonly ShownMessage[],
): ShownMessage[] {
  const { merged, added } = mergePage(local, page);
  return [...merged, ...added].sort(byTime);
}

/** The loaded messages with the page before them; its new ones come first, in their order. */
export function mergeOlderConversationPage(
  older: readonly ShownMessage[],
  loaded: readonly ShownMessage[],
): ShownMessage[] {
  const { merged, added } = mergePage(loaded, older);
  return [...added, ...merged];
}

/** A page that brought nothing new is followed by the next one at once. */
export const shouldContinueLoadingOlder = (loading: {
  readonly hasMore: boolean;
  readonly pageSize: number;
  readonly previousCount: number;
  readonly mergedCount: number;
}): boolean => loading.hasMore && loading.pageSize > 0 && loading.mergedCount <= loading.previousCount;

function mergePage(loaded: readonly ShownMessage[], page: readonly ShownMessage[]) {
  const list = createMessageList(PAGED, loaded);
  // A page holds each message once: its own are not compared with each other.
  const added = page.filter((message) => message.role && !list.absorb(message));
  return { merged: list.messages, added };
}

function byTime(one: ShownMessage, other: ShownMessage): number {
  const distance = (messageTime(one) ?? 0) - (messageTime(other) ?? 0);
  if (distance !== 0 || !one.turnId || one.turnId !== other.turnId) return distance;
  return Number(one.role === "assistant") - Number(other.role === "assistant");
}
