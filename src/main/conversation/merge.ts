import { recordRichness } from "../../shared/conversation/index.ts";
import type { LooseRecord } from "../../shared/runtime-events/index.ts";
import { isPlainRecord } from "../base/index.ts";
import { byTime, type ConversationItem, contentOf, timeOf } from "./conversation-item.ts";
import { type EngineTextReader, visibleItems } from "./engine-prompts.ts";
import { findEquivalentProjectionIndex, messageKey } from "./equivalence.ts";

/**
 * Merges one history of a conversation into another, oldest message first. Where both tell of a message, the
 * base's words stay and the richer record wins. Of the incoming items only stored ones may lack a turn.
 */
export function mergeProjectionConversation(
  base: readonly ConversationItem[],
  incoming: readonly ConversationItem[],
  texts: EngineTextReader,
): ConversationItem[] {
  const merged = visibleItems(base, texts);
  const places = new Map(merged.map((item, place) => [messageKey(item), place]));
  for (const item of visibleItems(incoming, texts)) {
    if (!item.role || (!item.turnId && item.storedSeq === undefined)) continue;
    const place = places.get(messageKey(item)) ?? findEquivalentProjectionIndex(merged, item);
    const known = merged[place];
    if (known) {
      merged[place] = mergeItems(known, item);
    } else {
      places.set(messageKey(item), merged.length);
      merged.push(item);
    }
  }
  return questionsFirst(merged.sort(byTime));
}

function mergeItems(known: ConversationItem, item: ConversationItem): ConversationItem {
  const seqs = [known.storedSeq, item.storedSeq].filter((seq) => seq !== undefined);
  const place = seqs.length > 0 ? { storedSeq: Math.max(...seqs) } : {};
  if (item.role !== "assistant") return { ...known, ...place };
  const record = mergeAssistantRecords(known.record, item.record);
  // The engine takes an answer that the user stopped for a failed one; how its turn ended is stored.
  const end = known.source === "opencode" ? item.record?.terminal : undefined;
  const { failed: isKnownAsFailed, ...rest } = known;
  const failed = (!end && isKnownAsFailed) || item.failed;
  return {
    ...rest,
    ...place,
    content: contentOf({ content: known.content }) || contentOf({ content: item.content }),
    record: record && end ? { ...record, terminal: end } : record,
    ...(failed && { failed: true }),
    meta: { ...item.meta, ...known.meta },
  };
}

function mergeAssistantRecords(
  known: LooseRecord | null | undefined,
  incoming: LooseRecord | null | undefined,
): LooseRecord | null | undefined {
  if (!known || !incoming) return known ?? incoming;
  const [base, other] =
    recordRichness(incoming) > recordRichness(known) ? [incoming, known] : [known, incoming];
  return { ...base, meta: { ...metaOf(other), ...metaOf(base) } };
}

function metaOf(record: LooseRecord): LooseRecord {
  return isPlainRecord(record.meta) ? record.meta : {};
}

/** Of the messages of one moment, a turn's question goes before its answer. */
function questionsFirst(items: readonly ConversationItem[]): ConversationItem[] {
  const ordered: ConversationItem[] = [];
  for (const item of items) {
    let place = ordered.length;
    if (item.role === "user" && item.turnId) {
      for (let earlier = place - 1; earlier >= 0; earlier -= 1) {
        const other = ordered[earlier];
        if (!other || timeOf(other) !== timeOf(item)) break;
        if (other.role === "assistant" && other.turnId === item.turnId) place = earlier;
      }
    }
    ordered.splice(place, 0, item);
  }
  return ordered;
}
