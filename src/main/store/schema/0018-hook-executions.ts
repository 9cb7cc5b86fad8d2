/*
 * Creates the table of hook executions and an index that serves one session's executions, newest
 * start first. An insert may leave out the session, the turn and the completion time.
 */
import type { Db } from "../db/index.ts";

export function migratePublicHookSchema(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS runtime_hook_executions (
      id TEXT PRIMARY KEY,
      hook_id TEXT NOT NULL,
      event_type TEXT NOT NULL,
      mode TEXT NOT NULL,
      status TEXT NOT NULL,
      session_id TEXT NOT NULL DEFAULT '',
      turn_id TEXT NOT NULL DEFAULT '',
      audit_json TEXT NOT NULL,
      started_at INTEGER NOT NULL,
      completed_at INTEGER
    );
    CREATE INDEX IF NOT EXISTS idx_runtime_hook_session
      ON runtime_hook_executions (session_id, started_at DESC);
  `);
}
