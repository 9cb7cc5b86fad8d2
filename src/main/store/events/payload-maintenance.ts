import type { Db } from "../db/index.ts";
import { compactRuntimeEventForPersistence } from "./compaction/compact-event.ts";
import { type EventRow, engineOriginOf, storedEventOf } from "./event-rows.ts";
import { clampLimit } from "./json.ts";

export type CompactionOptions = {
  /** Most rows of one round: 200 unless given, 1000 at most. */
  limit?: number;
  /** Payloads up to this length stay as they are: 20,000 characters unless given, never below 1000. */
  minBytes?: number;
  /** A round ends after this time, since the page waits for it. At least one row is looked at. */
  budgetMs?: number;
};

/** Lengths are in characters and count the shortened payloads only. */
export type CompactionReport = {
  scanned: number;
  compacted: number;
  beforeBytes: number;
  afterBytes: number;
};

type Candidate = EventRow & { position: number; size: number };

/**
 * The largest payload that was stored whole, after the one looked at last. The list of types and the length
 * stand here as in the partial index, or SQLite would read the whole table.
 */
export const NEXT_CANDIDATE = `
  SELECT rowid AS position, length(payload_json) AS size, * FROM runtime_events
  WHERE type IN (
      'process.event', 'subagent.event', 'tool.started', 'tool.input.done', 'tool.done', 'user.committed',
      'assistant.final', 'turn.completed', 'turn.failed', 'turn.interrupted', 'turn.stalled'
    )
    AND length(payload_json) > ? AND length(payload_json) <= ?
    AND NOT (length(payload_json) = ? AND rowid <= ?)
    AND instr(payload_json, '"persistenceCompact":true') = 0
  ORDER BY length(payload_json) DESC, rowid LIMIT 1`;

export function compactStoredPayloads(
  db: Db,
  { limit, minBytes, budgetMs = 30 }: CompactionOptions,
): CompactionReport {
  const most = clampLimit(limit, 200, 1000);
  const threshold = Math.max(Number(minBytes) || 20_000, 1_000);
  const report: CompactionReport = { scanned: 0, compacted: 0, beforeBytes: 0, afterBytes: 0 };
  const endsAt = performance.now() + budgetMs;
  return db.transaction(() => {
    let last = { size: Number.MAX_SAFE_INTEGER, position: 0 };
    while (report.scanned < most && (report.scanned === 0 || performance.now() < endsAt)) {
      const row = db.get<Candidate>(NEXT_CANDIDATE, threshold, last.size, last.size, last.position);
      if (!row) break;
      last = row;
      report.scanned += 1;
      compactRow(db, row, report);
    }
    return report;
  })();
}

function compactRow(db: Db, row: Candidate, report: CompactionReport): void {
  // A damaged payload reads as an empty record: shortening it would destroy what could still be rescued.
  if (!holdsRecord(row.payload_json)) return;
  const { payload } = compactRuntimeEventForPersistence(storedEventOf(row));
  const text = JSON.stringify(payload);
  if (text.length >= row.payload_json.length) return;
  const origin = engineOriginOf(payload);
  db.run(
    `UPDATE runtime_events SET payload_json = ?, original_type = ?, original_event_id = ?
     WHERE session_id = ? AND seq = ?`,
    text,
    origin.type,
    origin.id,
    row.session_id,
    row.seq,
  );
  report.compacted += 1;
  report.beforeBytes += row.payload_json.length;
  report.afterBytes += text.length;
}

function holdsRecord(json: string): boolean {
  try {
    const value: unknown = JSON.parse(json);
    return typeof value === "object" && value !== null;
  } catch {
    return false;
  }
}
