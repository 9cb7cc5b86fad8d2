/*
 * Creates four tables: checkpoints, the components of each checkpoint, the payload of each
 * component, and the restores. A payload belongs to a component and a component to a checkpoint,
 * and both links cascade, so with foreign keys enforced the deletion of a checkpoint clears both.
 * Restores and child checkpoints refer to a checkpoint without a cascade, so they hold back its
 * deletion for as long as they name it.
 */
import type { Db } from "../db/index.ts";

export function migrateRuntimeCheckpointSchema(db: Db): void {
  // The order follows the references: a table comes after the one it points to. IF NOT EXISTS
  // leaves a table that is already there as it is, even if its columns differ from these.
  db.exec(`
    CREATE TABLE IF NOT EXISTS runtime_checkpoints (
      id TEXT PRIMARY KEY,
      parent_checkpoint_id TEXT REFERENCES runtime_checkpoints (id),
      session_id TEXT NOT NULL,
      turn_id TEXT NOT NULL,
      task_run_id TEXT NOT NULL DEFAULT '',
      engine_session_id TEXT NOT NULL DEFAULT '',
      engine_message_id TEXT NOT NULL DEFAULT '',
      kind TEXT NOT NULL,
      event_seq INTEGER NOT NULL DEFAULT 0,
      status TEXT NOT NULL,
      integrity_hash TEXT NOT NULL,
      manifest_json TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      committed_at INTEGER
    );
    CREATE INDEX IF NOT EXISTS idx_runtime_checkpoint_session
      ON runtime_checkpoints (session_id, status, created_at);

    CREATE TABLE IF NOT EXISTS runtime_checkpoint_components (
      checkpoint_id TEXT NOT NULL REFERENCES runtime_checkpoints (id) ON DELETE CASCADE,
      type TEXT NOT NULL,
      ref_id TEXT NOT NULL,
      version INTEGER NOT NULL,
      hash TEXT NOT NULL,
      reversible INTEGER NOT NULL,
      PRIMARY KEY (checkpoint_id, type, ref_id)
    );

    CREATE TABLE IF NOT EXISTS runtime_checkpoint_component_data (
      checkpoint_id TEXT NOT NULL,
      type TEXT NOT NULL,
      ref_id TEXT NOT NULL,
      payload_json TEXT NOT NULL,
      PRIMARY KEY (checkpoint_id, type, ref_id),
      FOREIGN KEY (checkpoint_id, type, ref_id)
        REFERENCES runtime_checkpoint_components (checkpoint_id, type, ref_id) ON DELETE CASCADE
    );

    CREATE TABLE IF NOT EXISTS runtime_checkpoint_restores (
      id TEXT PRIMARY KEY,
      checkpoint_id TEXT NOT NULL REFERENCES runtime_checkpoints (id),
      safety_checkpoint_id TEXT NOT NULL REFERENCES runtime_checkpoints (id),
      session_id TEXT NOT NULL,
      status TEXT NOT NULL,
      unresolved_effects_json TEXT NOT NULL DEFAULT '[]',
      created_at INTEGER NOT NULL,
      completed_at INTEGER,
      error TEXT NOT NULL DEFAULT ''
    );
  `);
}
