/*
 * Lets a session binding name a persona revision; existing rows get null.
 */
import type { Db } from "../db/index.ts";

export function migratePersonaPin(db: Db): void {
  db.exec(
    "ALTER TABLE character_session_bindings ADD COLUMN persona_revision_id TEXT REFERENCES persona_revisions (id);",
  );
}
