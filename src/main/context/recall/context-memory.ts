/*
 * Builds the reminder block for one turn. The request becomes a list of candidates, each gets a
 * similarity to the user's text from the embeddings service or else from the local index, and
 * these values rank the candidates together with reinforcement boosts. Selection then cuts the
 * ranked list to the character budget. What is left over is reported with a reason, and the chosen
 * items are joined into text and hashed into a fingerprint.
 */
import type { ContextMemory } from "../../../shared/records/index.ts";
import { firstUnits } from "../../../shared/values/index.ts";
import { sha256Hex } from "../../base/index.ts";
import type { Embeddings } from "./embeddings.ts";
import { rankWithDurableVectorIndex } from "./lexical-index.ts";
import {
  buildMemoryItems,
  type ContextMemoryRequest,
  type MemoryItem,
  reinforcementKey,
} from "./memory-items.ts";
import { isReinforcementOn, recordUsage, reinforcementBoosts } from "./reinforcement.ts";
import { rankMemoryItems, resolveMemoryMaxChars, selectMemoryItems } from "./selection.ts";

/** What follows is pasted material, which says little of what the user wants. */
const QUERY_CHARS = 2000;

const NO_MEMORY: ContextMemory = {
  items: [],
  skipped: [],
  diagnostics: null,
  text: "",
  fingerprint: "",
  totalChars: 0,
};

/** Chooses what the agent is reminded of at the start of a turn. Whatever fails on the way, there is an answer. */
export async function buildContextMemory(
  request: ContextMemoryRequest,
  embeddings: Pick<Embeddings, "semanticRelevance">,
): Promise<ContextMemory> {
  const candidates = buildMemoryItems(request);
  if (candidates.length === 0) return NO_MEMORY;
  const query = firstUnits(request.userText, QUERY_CHARS);
  const projectId = request.project?.id ?? "";
  const maxChars = resolveMemoryMaxChars(candidates, request.turnPolicy);
  // The outside service is worth waiting for only if the order can change the outcome. With a
  // budget of 0, or a single candidate, the local index supplies the values instead.
  const hasChoice = maxChars > 0 && candidates.length > 1;
  const similarities =
    (hasChoice ? await embeddings.semanticRelevance(candidates, query, projectId) : null) ??
    rankWithDurableVectorIndex(candidates, query, projectId);

  const boosts = isReinforcementOn() ? reinforcementBoosts(projectId, Date.now()) : null;
  const ranked = rankMemoryItems(candidates, query, similarities.values, boosts);
  const items = selectMemoryItems(ranked, maxChars);
  // Runs after this answer is built, so the turn does not wait for it. The keys and the time are
  // fixed now, and this use can raise boosts only in later turns.
  if (boosts && items.length > 0)
    setImmediate(recordUsage, projectId, items.map(reinforcementKey), Date.now());

  const skipReason = maxChars > 0 ? "memory_budget_exceeded" : "memory_budget_disabled";
  // Ids are enough to tell items apart because there is at most one item of each kind. The ranked
  // order is kept.
  const left = ranked.filter(({ id }) => !items.some((item) => item.id === id));
  const usedChars = items.reduce((sum, { size }) => sum + size, 0);
  const counts = { rawCount: ranked.length, selectedCount: items.length, skippedCount: left.length };
  return {
    items,
    skipped: left.map((item) => ({ ...item, skipReason })),
    diagnostics: { maxChars, usedChars, ...counts, ...similarities.diagnostics },
    text: formatMemoryContext(items),
    fingerprint: memoryFingerprint(items),
    totalChars: usedChars,
  };
}

function formatMemoryContext(items: readonly MemoryItem[]): string {
  if (items.length === 0) return "";
  return [
    "[Tovix Memory Context]",
    "Use this memory only for continuity and retrieval hints. It is not proof; verify strong claims with tools/evidence.",
    ...items.flatMap(({ kind, reason, text }) => ["", `## ${kind}`, `Reason: ${reason}`, text]),
    "",
    "[End Tovix Memory Context]",
  ].join("\n");
}

function memoryFingerprint(items: readonly MemoryItem[]): string {
  // As a replacer, the array lets through only these properties. A new score or priority therefore
  // leaves the fingerprint alone, while a changed text, source version or order of items alters
  // it.
  const fields = ["id", "kind", "trust", "reason", "sourceVersion", "text"];
  return items.length > 0 ? sha256Hex(JSON.stringify(items, fields)) : "";
}
