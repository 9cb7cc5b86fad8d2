import type { Db } from "../db/index.ts";

/** The timed effects of world-book entries. Each successful turn replaces its row, so these rows may change. */
export function migrateWorldBookCheckpointSchema(db: Db): void {
  db.exec(`
    CREATE TABLE world_book_checkpoints (
      owner_scope TEXT NOT NULL,
      session_id TEXT NOT NULL,
      world_book_revision_id TEXT NOT NULL,
      checkpoint_json TEXT NOT NULL,
      turn_id TEXT NOT NULL,
      activation_fingerprint TEXT NOT NULL DEFAULT '',
      version INTEGER NOT NULL CHECK (version >= 1),
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (owner_scope, session_id, world_book_revision_id)
    );
    CREATE INDEX idx_world_book_checkpoints_owner_session ON world_book_checkpoints (owner_scope, session_id);
  `);
}
