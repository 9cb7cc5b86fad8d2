import type { LooseRecord } from "../runtime-events/index.ts";

const WEIGHTS = {
  resultBlocks: 5,
  artifacts: 4,
  contentBlocks: 4,
  timeline: 2,
  processEvents: 2,
  notices: 1,
  tools: 1,
};

/** How much a turn's record has to show; of two records of one turn the richer one is kept. */
export function recordRichness(record: LooseRecord | null | undefined): number {
  if (!record) return 0;
  let richness = 1;
  for (const [list, weight] of Object.entries(WEIGHTS)) {
    const entries = record[list];
    if (Array.isArray(entries)) richness += entries.length * weight;
  }
  if (record.assistantText) richness += 1;
  if (record.engineMessageId) richness += 1;
  // Stored in short form: whatever it lists is only the beginning.
  if (record.persistenceCompact) richness -= 4;
  return richness;
}
