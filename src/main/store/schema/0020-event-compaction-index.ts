import type { Db } from "../db/index.ts";

/**
 * Finds the largest payloads that compaction may shorten. SQLite uses a partial index only for a query that
 * repeats its expression and its list of types, so the two change together, in a new step.
 */
export function migrateRuntimeEventCompactionIndex(db: Db): void {
  db.exec(`
    CREATE INDEX idx_runtime_events_compaction_candidates ON runtime_events (length(payload_json) DESC)
      WHERE type IN (
        'process.event', 'subagent.event', 'tool.started', 'tool.input.done', 'tool.done', 'user.committed',
        'assistant.final', 'turn.completed', 'turn.failed', 'turn.interrupted', 'turn.stalled'
      );
  `);
}
