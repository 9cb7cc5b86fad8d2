import type { Db } from "../db/index.ts";

/** Names the world-book revision that an imported character card carried inside it. */
export function migrateCharacterBookPin(db: Db): void {
  db.exec(
    "ALTER TABLE character_revisions ADD COLUMN character_book_revision_id TEXT REFERENCES world_book_revisions (id);",
  );
}
