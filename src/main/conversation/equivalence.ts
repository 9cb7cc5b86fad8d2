import { isSteering, ownText } from "../../shared/conversation/index.ts";
import { oneLine } from "../../shared/values/index.ts";
import { type ConversationItem, itemText, steerSeqOf, timeDistance } from "./conversation-item.ts";
import { scheduledDraftsMatch } from "./scheduled-drafts.ts";

const PROJECTION_TIME_MATCH_WINDOW_MS = 30 * 60 * 1000;
/** Answers that share this much are the same one, told with more or less around it. */
const SHARED_TEXT = 80;

export function messageKey(item: ConversationItem): string {
  const key = roleTurnKey(item);
  if (key) return `turn:${key}`;
  if (item.role && item.turnId) {
    const seq = steerSeqOf(item) ?? oneLine(itemText(item));
    return `turn:${item.role}:${item.turnId}:steer:${seq}`;
  }
  if (item.id) return `id:${item.id}`;
  return `${item.role ?? ""}:${item.timestamp ?? ""}:${ownText(item)}`;
}

function roleTurnKey(item: ConversationItem): string {
  return item.role && item.turnId && !isSteering(item) ? `${item.role}:${item.turnId}` : "";
}

/**
 * The place of the first item that tells the same as another one from a different history, or -1. Only messages of
 * earlier versions are compared by words and time: they have no turn id.
 */
export function findEquivalentProjectionIndex(
  items: readonly ConversationItem[],
  other: ConversationItem,
): number {
  return items.findIndex(
    (item) =>
      !item.turnId &&
      (isSameUserMessage(item, other) ||
        (other.role === "assistant" && (scheduledDraftsMatch(item, other) || isSameAnswer(item, other)))),
  );
}

function isSameUserMessage(one: ConversationItem, other: ConversationItem): boolean {
  if (one.role !== "user" || other.role !== "user" || isSteering(one) || isSteering(other)) return false;
  if (timeDistance(one, other) > PROJECTION_TIME_MATCH_WINDOW_MS) return false;
  const text = oneLine(itemText(one));
  return text !== "" && text === oneLine(itemText(other));
}

function isSameAnswer(one: ConversationItem, other: ConversationItem): boolean {
  if (one.role !== "assistant" || other.role !== "assistant") return false;
  if (timeDistance(one, other) > PROJECTION_TIME_MATCH_WINDOW_MS) return false;
  return assistantTextEquivalent(itemText(one), itemText(other));
}

function assistantTextEquivalent(one: string, other: string): boolean {
  const [shorter = "", longer = ""] = [one, other]
    .map((text) => text.replace(/\s+/g, ""))
    .sort((a, b) => a.length - b.length);
  if (!shorter) return false;
  if (shorter === longer) return true;
  if (shorter.length < SHARED_TEXT) return false;
  return longer.includes(shorter) || longer.startsWith(shorter.slice(0, SHARED_TEXT));
}
