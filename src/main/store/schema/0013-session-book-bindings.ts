import type { Db } from "../db/index.ts";

/** World books pinned for a conversation, one for each scope. A table that is there already keeps its rows. */
export function migrateMultiBookBindings(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS character_session_book_bindings (
      session_id TEXT NOT NULL,
      owner_scope TEXT NOT NULL,
      scope TEXT NOT NULL,
      world_book_revision_id TEXT NOT NULL,
      merge_strategy TEXT NOT NULL DEFAULT 'constant',
      created_at TEXT NOT NULL,
      PRIMARY KEY (session_id, owner_scope, scope)
    );
  `);
}
