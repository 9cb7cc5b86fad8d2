import type { Db } from "../db/index.ts";

/** An answer that a later turn replaced stays stored, but is not shown and so not counted. */
export function migrateSupersededMessages(db: Db): void {
  db.exec(`
    ALTER TABLE messages ADD COLUMN superseded INTEGER NOT NULL DEFAULT 0;
    CREATE INDEX idx_messages_superseded ON messages (session_id) WHERE superseded = 1;
  `);
}
