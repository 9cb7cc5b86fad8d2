import type { Db } from "../db/index.ts";
import { fallbackSnapshot, normalizeSnapshot, type TurnBinding } from "./binding-snapshot.ts";
import { rowOf, storedSnapshot, type TurnInputRow, type TurnKey } from "./rows.ts";
import { INHERITABLE_TURN_STATUSES } from "./turn-input.ts";
import { parseBoundedTurnMetadata } from "./turn-metadata.ts";

/**
 * The character of an earlier turn, for the one that repeats it. A source that cannot be trusted gives no
 * character at all: the conversation's present one may be another.
 */
export function snapshotInheritedCharacterBinding(db: Db, source: TurnKey): TurnBinding | null {
  const row = source.turnId && source.ownerScope ? rowOf(db, source) : undefined;
  if (!row || !INHERITABLE_TURN_STATUSES.includes(row.status)) return fallbackSnapshot();
  const snapshot = snapshotOf(row);
  if (!snapshot?.characterRevisionId) return snapshot;
  const revision = db.get(
    "SELECT 1 FROM character_revisions WHERE id = ? AND owner_scope = ?",
    snapshot.characterRevisionId,
    source.ownerScope,
  );
  return revision ? snapshot : fallbackSnapshot();
}

function snapshotOf(row: TurnInputRow): TurnBinding | null {
  if (row.character_worlds_snapshot_json) return storedSnapshot(row.character_worlds_snapshot_json);
  const metadata = parseBoundedTurnMetadata(row.metadata_json);
  if (metadata && !("characterWorlds" in metadata)) return null;
  return normalizeSnapshot(metadata?.characterWorlds) ?? fallbackSnapshot();
}
