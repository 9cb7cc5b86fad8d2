import type { StoredTurnRecord } from "../records/index.ts";

const WEIGHTS = [
  ["resultBlocks", 5],
  ["artifacts", 4],
  ["contentBlocks", 4],
  ["timeline", 2],
  ["processEvents", 2],
  ["notices", 1],
  ["tools", 1],
] as const;

/** How much a turn's record has to show; of two records of one turn the richer one is kept. */
export function recordRichness(record: StoredTurnRecord | null | undefined): number {
  if (!record) return 0;
  let richness = 1;
  for (const [list, weight] of WEIGHTS) richness += (record[list]?.length ?? 0) * weight;
  if (record.assistantText) richness += 1;
  if (record.engineMessageId) richness += 1;
  // Stored in short form: whatever it lists is only the beginning.
  if (record.persistenceCompact) richness -= 4;
  return richness;
}
