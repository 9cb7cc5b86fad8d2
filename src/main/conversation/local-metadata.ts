import { textOf } from "../../shared/values/index.ts";
import { isPlainRecord } from "../base/index.ts";
import { type ConversationItem, itemText } from "./conversation-item.ts";

const LISTS = ["artifacts", "fileChanges", "resultBlocks", "timeline", "notices", "processEvents"] as const;

/** The engine's id of a message, under which both histories know it, else its own id. */
export function metadataKey(item: ConversationItem): string {
  return item.engineMessageId || textOf(item.record?.engineMessageId) || item.id || "";
}

/** The stored items that know more of a message than the engine does. */
export function buildMetadataIndex(items: readonly ConversationItem[]): Map<string, ConversationItem> {
  const index = new Map<string, ConversationItem>();
  for (const item of items) {
    const key = metadataKey(item);
    if (key && (item.record || item.meta || item.failed || item.turnId)) index.set(key, item);
  }
  return index;
}

/** The engine's item with what the store knows of it; null for an answer that a later one has replaced. */
export function mergeMetadata(
  item: ConversationItem,
  local: ConversationItem | undefined,
): ConversationItem | null {
  if (!local) return item;
  if (item.role === "assistant" && local.meta?.superseded === true) return null;
  const checkedAnswer = checkedAnswerOf(local);
  // To the engine, an answer that the user stopped is a failed one.
  const failed = local.record ? local.failed : item.failed || local.failed;
  const { failed: _told, ...told } = item;
  return {
    ...told,
    ...(checkedAnswer && { content: checkedAnswer }),
    turnId: item.turnId || local.turnId,
    ...(failed && { failed: true }),
    ...(local.meta && { meta: { ...item.meta, ...local.meta } }),
    ...(local.record && item.role === "assistant" && { record: mergeRecords(item, local, checkedAnswer) }),
  };
}

/** The answer that passed the evidence checks, which is shown instead of the engine's. */
function checkedAnswerOf(local: ConversationItem): string {
  const meta = local.record?.meta;
  return isPlainRecord(meta) && meta.evidenceGate ? itemText(local).trim() : "";
}

/** The engine knows the last message of a turn; how the turn went, how long it took and what it used is stored. */
function mergeRecords(item: ConversationItem, local: ConversationItem, checkedAnswer: string) {
  const engine = item.record ?? {};
  const stored = local.record ?? {};
  const engineMeta = isPlainRecord(engine.meta) ? engine.meta : {};
  const storedMeta = isPlainRecord(stored.meta) ? stored.meta : {};
  const known = Object.entries(stored).filter(([, value]) => !isEmpty(value));
  return {
    ...engine,
    ...Object.fromEntries(known),
    assistantText: checkedAnswer || textOf(engine.assistantText) || textOf(stored.assistantText),
    ...Object.fromEntries(LISTS.map((list) => [list, stored[list] ?? engine[list] ?? []])),
    meta: { ...engineMeta, ...storedMeta, opencode: engineMeta.opencode ?? storedMeta.opencode ?? null },
  };
}

const isEmpty = (value: unknown): boolean =>
  value === null || value === undefined || value === "" || (Array.isArray(value) && value.length === 0);
