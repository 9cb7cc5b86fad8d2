/*
 * Adds receipts for tool calls, which can't be altered once written, and one replaceable preview
 * for each session and owner. It also gives turn inputs a column for a snapshot, null in the rows
 * already there.
 */
import type { Db } from "../db/index.ts";
import { refuseChanges } from "./revision-tables.ts";

export function migrateCharacterWorldsExperienceSchema(db: Db): void {
  // The UNIQUE on receipts lets a tool call leave one receipt per turn, so a repeated insert fails
  // even with a new id. `kind` accepts 'worldBook', not the `world_book` used in table names, so
  // it can't serve as a table prefix.
  db.exec(`
    CREATE TABLE character_worlds_receipts (
      id TEXT PRIMARY KEY,
      owner_scope TEXT NOT NULL,
      session_id TEXT NOT NULL,
      turn_id TEXT NOT NULL,
      tool_call_id TEXT NOT NULL,
      kind TEXT NOT NULL CHECK (kind IN ('character', 'persona', 'worldBook')),
      entity_id TEXT NOT NULL,
      revision_id TEXT NOT NULL,
      safe_json TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      UNIQUE (owner_scope, session_id, turn_id, tool_call_id)
    );
    CREATE INDEX idx_character_worlds_receipt_turn
      ON character_worlds_receipts (owner_scope, session_id, turn_id);
    ${refuseChanges("character_worlds_receipts", "character_worlds_receipts are immutable")}

    CREATE TABLE character_session_previews (
      session_id TEXT NOT NULL,
      owner_scope TEXT NOT NULL,
      preview_version INTEGER NOT NULL CHECK (preview_version >= 1),
      preview_json TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (session_id, owner_scope)
    );
    CREATE INDEX idx_character_session_preview_owner ON character_session_previews (owner_scope, session_id);

    ALTER TABLE turn_inputs ADD COLUMN character_worlds_snapshot_json TEXT;
  `);
}
