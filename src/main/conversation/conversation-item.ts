import { ownText } from "../../shared/conversation/index.ts";
import type { BlobRef, ConversationMessage, MessageMeta } from "../../shared/records/index.ts";

/** A message of a conversation, whichever history it comes from. Merging makes copies, never changes. */
export interface ConversationItem extends Readonly<ConversationMessage> {
  /** The number under which the message is stored, while a page is put together; the page never sees it. */
  readonly storedSeq?: number;
}

export function itemText(item: ConversationItem): string {
  return ownText(item) || item.record?.assistantText || "";
}

/** What to show of an item: its text, or the reference to one that was too large to be stored in it. */
export function contentOf(item: ConversationItem): string | BlobRef {
  return itemText(item) || item.content || "";
}

/** Milliseconds, or null for an item that does not say when it was. */
export function timeOf(item: ConversationItem): number | null {
  const time = Date.parse(item.timestamp ?? "");
  return Number.isNaN(time) ? null : time;
}

export function timeDistance(one: ConversationItem, other: ConversationItem): number {
  const times = [timeOf(one), timeOf(other)] as const;
  return times[0] === null || times[1] === null ? Number.POSITIVE_INFINITY : Math.abs(times[0] - times[1]);
}

export function steerSeqOf(item: ConversationItem): MessageMeta["steerSeq"] {
  return item.steerSeq ?? item.meta?.steerSeq;
}
