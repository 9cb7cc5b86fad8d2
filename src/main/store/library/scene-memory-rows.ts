import { parseJson, uniqueStrings } from "../../../shared/values/index.ts";
import type { Db, SqlValue } from "../db/index.ts";
import { OF_SESSION, type SessionAuthority, sessionValues } from "./session-authority.ts";

export const MEMORY_KINDS = ["scene_fact", "character_belief", "relationship", "open_thread"] as const;
export const CONFIDENCES = ["explicit", "derived"] as const;

export interface MemoryScope extends SessionAuthority {
  readonly characterRevisionId: string;
}

export interface SceneMemoryItem extends MemoryScope {
  readonly id: string;
  /** The turn whose completion wrote it. */
  readonly turnId: string;
  readonly kind: (typeof MEMORY_KINDS)[number];
  readonly text: string;
  readonly sourceTurnIds: readonly string[];
  readonly confidence: (typeof CONFIDENCES)[number];
  readonly supersedesId: string | null;
  readonly createdAt: number;
}

const OF_SCOPE = `${OF_SESSION} AND character_revision_id = ?`;
const scopeValues = (scope: MemoryScope) => [...sessionValues(scope), scope.characterRevisionId];

/** Also under its other revisions: a character that the user changes still knows what was said. */
const OF_CHARACTER = `${OF_SESSION} AND character_revision_id IN (SELECT ? UNION SELECT id FROM character_revisions
  WHERE entity_id = (SELECT entity_id FROM character_revisions WHERE id = ?))`;

/** What a character remembers of a conversation. An item that a rewind has invalidated is never read again. */
export class SceneMemoryRows {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
  }

  /** False when the scope has an item with both hashes already. */
  insert(item: SceneMemoryItem, hashes: { text: string; sources: string }): boolean {
    const { changes } = this.#db.run(
      `INSERT INTO character_scene_memory (owner_scope, session_id, character_revision_id, id, turn_id, kind, text,
         normalized_hash, source_turn_ids, source_hash, confidence, supersedes_id, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
      ...[...scopeValues(item), item.id, item.turnId, item.kind, item.text, hashes.text],
      ...[
        JSON.stringify(item.sourceTurnIds),
        hashes.sources,
        item.confidence,
        item.supersedesId,
        item.createdAt,
      ],
    );
    return changes > 0;
  }

  /** The newest items that no valid item supersedes, the oldest of them first. */
  active(scope: MemoryScope, limit: number): SceneMemoryItem[] {
    const superseded = `SELECT supersedes_id FROM character_scene_memory
      WHERE ${OF_CHARACTER} AND invalidated_at IS NULL AND supersedes_id IS NOT NULL`;
    const values = [...scopeValues(scope), scope.characterRevisionId];
    return this.#newest(`${OF_CHARACTER} AND id NOT IN (${superseded})`, [...values, ...values], limit);
  }

  /** The newest items of every character of the conversation, superseded ones too. */
  valid(at: SessionAuthority, limit: number): SceneMemoryItem[] {
    return this.#newest(OF_SESSION, sessionValues(at), limit);
  }

  invalidate(at: SessionAuthority, ids: readonly string[]): number {
    return this.#db.run(
      `UPDATE character_scene_memory SET invalidated_at = ?
       WHERE ${OF_SESSION} AND invalidated_at IS NULL AND id IN (SELECT value FROM json_each(?))`,
      ...[Date.now(), ...sessionValues(at), JSON.stringify(ids)],
    ).changes;
  }

  /** The ids of the items that were active after the turn. */
  checkpoint(scope: MemoryScope, turnId: string): string[] | null {
    const row = this.#db.get<{ json: string }>(
      `SELECT memory_ids_json AS json FROM character_scene_memory_checkpoints WHERE ${OF_SCOPE} AND turn_id = ?`,
      ...[...scopeValues(scope), turnId],
    );
    return row ? JSON.parse(row.json) : null;
  }

  replaceCheckpoint(scope: MemoryScope, turnId: string, memoryIds: readonly string[], now: number): void {
    this.#db.run(
      `INSERT OR REPLACE INTO character_scene_memory_checkpoints (owner_scope, session_id, character_revision_id,
         turn_id, memory_ids_json, created_at) VALUES (?, ?, ?, ?, ?, ?)`,
      ...[...scopeValues(scope), turnId, JSON.stringify(memoryIds), now],
    );
  }

  /** The items of one append have one time, so the row's number keeps their order. */
  #newest(condition: string, values: SqlValue[], limit: number): SceneMemoryItem[] {
    return this.#db
      .all<Omit<SceneMemoryItem, "sourceTurnIds"> & { sources: string }>(
        `SELECT id, owner_scope AS ownerScope, session_id AS sessionId, character_revision_id AS characterRevisionId,
           turn_id AS turnId, kind, text, source_turn_ids AS sources, confidence, supersedes_id AS supersedesId,
           created_at AS createdAt
         FROM character_scene_memory WHERE ${condition} AND invalidated_at IS NULL
         ORDER BY created_at DESC, rowid DESC LIMIT ?`,
        ...[...values, limit],
      )
      .map(({ sources, ...item }) => ({ ...item, sourceTurnIds: uniqueStrings(parseJson(sources)) }))
      .reverse();
  }
}
