/*
 * Creates the registry of task contexts. A turn has at most one snapshot within its session and
 * owner scope, as the UNIQUE constraint refuses a second. The index serves one owner's task in
 * order of creation.
 */
import type { Db } from "../db/index.ts";

export function migrateTaskContextRegistrySchema(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS task_context_registry (
      registry_id TEXT PRIMARY KEY,
      session_id TEXT NOT NULL,
      owner_scope TEXT NOT NULL,
      task_id TEXT NOT NULL,
      turn_id TEXT NOT NULL,
      source_fingerprint TEXT NOT NULL,
      replayability_json TEXT NOT NULL DEFAULT '{}',
      snapshot_json TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      UNIQUE (session_id, owner_scope, turn_id)
    );
    CREATE INDEX IF NOT EXISTS idx_task_context_registry_owner
      ON task_context_registry (owner_scope, task_id, created_at);
  `);
}
