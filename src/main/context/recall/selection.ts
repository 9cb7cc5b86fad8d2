import { shorten } from "../../../shared/values/index.ts";
import { tokenizeForRetrieval } from "./lexical.ts";
import {
  type ContextMemoryRequest,
  type MemoryItem,
  memoryItemText,
  reinforcementKey,
} from "./memory-items.ts";

export interface RankedItem extends MemoryItem {
  readonly relevance: number;
  readonly semanticRelevance: number;
  readonly effectivePriority: number;
  readonly size: number;
}

const CRITICAL_PRIORITY = 90;
const DEFAULT_CRITICAL_MAX_CHARS = 1200;
const RELEVANCE_POINTS = 25;
const SEMANTIC_POINTS = 18;
/** What an item is taken to cost beside its text. */
const HEADING_CHARS = 32;
const MIN_SHORTENED_CHARS = 120;

const isCritical = ({ priority }: MemoryItem): boolean => priority >= CRITICAL_PRIORITY;

/** A turn without a budget of its own still gets what is critical. */
export function resolveMemoryMaxChars(
  items: readonly MemoryItem[],
  { memoryBudget }: ContextMemoryRequest["turnPolicy"],
): number {
  if (memoryBudget.maxChars > 0) return memoryBudget.maxChars;
  return items.some(isCritical) ? memoryBudget.criticalMaxChars || DEFAULT_CRITICAL_MAX_CHARS : 0;
}

/** The best first. Past use reorders items that are relevant, and brings up none that is not. */
export function rankMemoryItems(
  items: readonly MemoryItem[],
  query: string,
  similarities: readonly number[],
  boosts: ReadonlyMap<string, number> | null,
): RankedItem[] {
  const tokens = tokenizeForRetrieval(query);
  const ranked = items.map((item, index) => {
    const text = memoryItemText(item).toLowerCase();
    const relevance = tokens.filter((token) => text.includes(token)).length / (tokens.length || 1);
    const semanticRelevance = similarities[index] ?? 0;
    const points = RELEVANCE_POINTS * relevance + SEMANTIC_POINTS * semanticRelevance;
    const boost = points > 0 ? (boosts?.get(reinforcementKey(item)) ?? 0) : 0;
    const effectivePriority = item.priority + (isCritical(item) ? 0 : points + boost);
    return {
      ...item,
      relevance,
      semanticRelevance,
      effectivePriority,
      size: item.text.length + HEADING_CHARS,
    };
  });
  return ranked.sort(
    (one, other) => other.effectivePriority - one.effectivePriority || other.priority - one.priority,
  );
}

/** Fills the budget in the order of rank. A best item that is too large is shortened and taken alone. */
export function selectMemoryItems(ranked: readonly RankedItem[], maxChars: number): RankedItem[] {
  const [best] = ranked;
  if (!best || maxChars <= 0) return [];
  if (best.size > maxChars) {
    const text = shorten(best.text, Math.max(MIN_SHORTENED_CHARS, maxChars - HEADING_CHARS));
    return [{ ...best, text, size: text.length + HEADING_CHARS }];
  }
  let room = maxChars;
  return ranked.filter(({ size }) => {
    if (size > room) return false;
    room -= size;
    return true;
  });
}
