import type { Db } from "../db/index.ts";
import { ORIGINAL_HASH_COLUMN } from "./revision-tables.ts";

/** Lets an import find the same original file, or the same content, among its owner's characters. */
export function migrateCharacterOriginalHash(db: Db): void {
  db.exec(`
    ALTER TABLE character_revisions ADD COLUMN ${ORIGINAL_HASH_COLUMN};
    CREATE UNIQUE INDEX idx_character_revision_owner_original ON character_revisions (owner_scope, original_hash)
      WHERE original_hash IS NOT NULL;
    CREATE INDEX idx_character_revision_owner_canonical
      ON character_revisions (owner_scope, canonical_hash, created_at, id);
  `);
}
