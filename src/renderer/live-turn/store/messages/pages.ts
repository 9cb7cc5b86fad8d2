import type { ConversationMessage } from "../../../../shared/records/index.ts";
import { PAGED } from "./copy-rules.ts";
import { messageTime } from "./message.ts";
import { createMessageList } from "./message-list.ts";

/**
 * The loaded messages with the newest page, oldest first. What the page adds stands there as it does on the page, next
 * to what both have: times say nothing about the order when a clock was set back.
 */
export function mergeLatestConversationPage(
  local: readonly ConversationMessage[],
  page: readonly ConversationMessage[],
): ConversationMessage[] {
  const { messages, absorb } = createMessageList(PAGED, local);
  const behind = new Map<number, ConversationMessage[]>();
  /** The loaded message after which the page goes on. */
  let place = isBefore(page, local) ? -1 : local.length - 1;
  const places = page.map((message) => (message.role ? absorb(message) : null));
  const first = places.find((known) => known !== null);
  if (first != null) place = first - 1;
  page.forEach((message, index) => {
    const known = places[index] ?? null;
    if (known !== null) place = known;
    else if (message.role) behind.set(place, [...(behind.get(place) ?? []), message]);
  });
  return [
    ...(behind.get(-1) ?? []),
    ...messages.flatMap((message, at) => [message, ...(behind.get(at) ?? [])]),
  ];
}

/** For messages of which none are the same. */
function isBefore(page: readonly ConversationMessage[], local: readonly ConversationMessage[]): boolean {
  const [last, first] = [page.at(-1), local[0]].map((message) => message && messageTime(message));
  return (last ?? 0) < (first ?? 0);
}

/** The loaded messages with the page before them; its new ones come first, in their order. */
export function mergeOlderConversationPage(
  older: readonly ConversationMessage[],
  loaded: readonly ConversationMessage[],
): ConversationMessage[] {
  const { messages, absorb } = createMessageList(PAGED, loaded);
  // A page holds each message once: its own are not compared with each other.
  const added = older.filter((message) => message.role && absorb(message) === null);
  return [...added, ...messages];
}
