/*
 * Adds to two group tables whichever listed columns they lack, so a database that has some of them
 * gets only the rest.
 */
import type { Db } from "../db/index.ts";

/**
 * These strings go into the SQL text unescaped, since identifiers cannot be bound as parameters,
 * so they must stay literals. Each NOT NULL carries a default for the rows already stored.
 */
const LATER_COLUMNS = [
  ["group_scenes", "allow_multiple_speakers", "INTEGER NOT NULL DEFAULT 1"],
  ["group_scenes", "allow_self_responses", "INTEGER NOT NULL DEFAULT 0"],
  ["group_scenes", "last_speaker_revision_ids", "TEXT NOT NULL DEFAULT '[]'"],
  ["group_scenes", "active_greeting_index_by_revision_id", "TEXT NOT NULL DEFAULT '{}'"],
  ["group_scenes", "scenario_override", "TEXT NOT NULL DEFAULT ''"],
  ["group_response_variants", "owner_scope", "TEXT NOT NULL DEFAULT 'device:local'"],
  ["group_response_variants", "binding_snapshot_json", "TEXT NOT NULL DEFAULT '{}'"],
  ["group_response_variants", "side_effecting", "INTEGER NOT NULL DEFAULT 0"],
] as const;

/** Group tables that an earlier version made at their first use lack some columns. */
export function migrateSceneColumns(db: Db): void {
  // Both tables must exist by now: for a missing one the lookup finds no column, and the ALTER
  // fails.
  for (const [table, column, definition] of LATER_COLUMNS)
    if (!db.get("SELECT 1 FROM pragma_table_info(?) WHERE name = ?", table, column))
      db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`);
}
