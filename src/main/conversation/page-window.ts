import { type ConversationItem, timeOf } from "./conversation-item.ts";

/** A stretch of the stored history, with its place in the whole. */
export interface StoredPage {
  readonly conversation: readonly ConversationItem[];
  readonly hasMore: boolean;
  /** The number of its oldest message. */
  readonly nextBefore: number;
}

/** Stored messages are numbered without gaps, so a page's items can be told their numbers. */
export function numbered(page: StoredPage): ConversationItem[] {
  return page.conversation.map((item, index) => ({ ...item, storedSeq: page.nextBefore + index }));
}

/** What another history tells of the time of this page; what is older has its place on older pages. */
export function sinceStartOf<Item extends ConversationItem>(
  page: StoredPage,
  items: readonly Item[],
): readonly Item[] {
  const start = page.hasMore && page.conversation[0] ? timeOf(page.conversation[0]) : null;
  return start === null ? items : items.filter((item) => (timeOf(item) ?? start) >= start);
}

/**
 * Keeps the newest items of a merged page. Stored messages that have to give way are the first ones of the
 * next older page.
 */
export function cutToLimit(items: readonly ConversationItem[], page: StoredPage, limit: number) {
  const cut = Math.max(0, items.length - limit);
  const left = items.slice(0, cut).flatMap(({ storedSeq }) => storedSeq ?? []);
  return {
    conversation: items.slice(cut).map(({ storedSeq, ...item }) => item),
    hasMore: page.hasMore || left.length > 0,
    nextBefore: left.length > 0 ? Math.max(...left) + 1 : page.nextBefore,
  };
}
