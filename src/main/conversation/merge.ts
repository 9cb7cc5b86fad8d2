import { isSteering, recordRichness } from "../../shared/conversation/index.ts";
import { type ConversationItem, contentOf, itemText, timeOf } from "./conversation-item.ts";
import { findEquivalentProjectionIndex, messageKey } from "./equivalence.ts";

/** The turn in which a turn's request was first made. */
export type FirstAttemptOf = (turnId: string) => string;

/**
 * Adds to the stored history, whose order stands, what another history tells of its turns. Where both tell of a
 * message, the stored words stay and the richer record wins. A message that is not stored goes behind those of its
 * turn, or of the turn's earlier attempts.
 */
export function mergeProjectionConversation(
  base: readonly ConversationItem[],
  incoming: readonly ConversationItem[],
  firstAttemptOf: FirstAttemptOf,
): ConversationItem[] {
  const merged = [...base];
  for (const item of incoming) {
    const { role, turnId } = item;
    if (!role || !turnId) continue;
    const key = messageKey(item);
    const same = merged.findIndex((known) => messageKey(known) === key);
    const place = same >= 0 ? same : findEquivalentProjectionIndex(merged, item);
    const known = merged[place];
    if (known) {
      merged[place] = mergeItems(known, item);
      continue;
    }
    const request = firstAttemptOf(turnId);
    // The events of a repetition name its request again, which the user made once.
    if (role === "user" && !isSteering(item) && request !== turnId) continue;
    const at = placeInRequest(merged, item, request, firstAttemptOf) ?? placeInTime(merged, item);
    if (at !== null) merged.splice(at, 0, item);
  }
  return merged;
}

/** Null when the list has nothing of the request. */
function placeInRequest(
  items: readonly ConversationItem[],
  item: ConversationItem,
  request: string,
  firstAttemptOf: FirstAttemptOf,
): number | null {
  const isOfTurn = ({ turnId }: ConversationItem) => turnId === item.turnId;
  const last = items.findLastIndex(isOfTurn);
  if (last >= 0 && item.role !== "user") return last + 1;
  if (last >= 0 && !isSteering(item)) return items.findIndex(isOfTurn);
  if (last >= 0) return items[last]?.role === "assistant" ? last : last + 1;
  if (request === item.turnId) return null;
  const earlier = items.findLastIndex(({ turnId }) => turnId && firstAttemptOf(turnId) === request);
  return earlier < 0 ? null : earlier + 1;
}

/** For a turn that has stored nothing. Null for its end alone, with no words: that tells nobody anything. */
function placeInTime(items: readonly ConversationItem[], item: ConversationItem): number | null {
  if (item.role === "assistant" && !itemText(item)) return null;
  const time = timeOf(item) ?? Number.POSITIVE_INFINITY;
  return items.findLastIndex((known) => (timeOf(known) ?? 0) <= time) + 1;
}

function mergeItems(known: ConversationItem, item: ConversationItem): ConversationItem {
  const turnId = known.turnId || item.turnId;
  if (item.role !== "assistant") return { ...known, turnId };
  return {
    ...known,
    turnId,
    content: contentOf({ content: known.content }) || contentOf({ content: item.content }),
    record: mergeAssistantRecords(known.record, item.record),
    ...(item.failed && { failed: true }),
    meta: { ...item.meta, ...known.meta },
  };
}

function mergeAssistantRecords(
  known: ConversationItem["record"],
  incoming: ConversationItem["record"],
): ConversationItem["record"] {
  if (!known || !incoming) return known ?? incoming;
  const [base, other] =
    recordRichness(incoming) > recordRichness(known) ? [incoming, known] : [known, incoming];
  return { ...base, meta: { ...other.meta, ...base.meta } };
}
