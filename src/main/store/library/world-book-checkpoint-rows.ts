/*
 * Stores one checkpoint for each combination of owner, conversation and world-book revision, as
 * JSON text that is passed through unparsed. A replacement overwrites the whole row, while removal
 * works for a single book or for a whole conversation.
 */
import type { Db } from "../db/index.ts";

export interface WorldBookCheckpointKey {
  readonly ownerScope: string;
  readonly sessionId: string;
  readonly worldBookRevisionId: string;
}

export interface WorldBookCheckpointRow {
  readonly json: string;
  readonly turnId: string;
  readonly activationFingerprint: string;
  readonly version: number;
}

/**
 * The placeholders and valuesOf must keep the same order, which is also that of the first three
 * columns in the INSERT. All three values are strings, so a swap would compile and simply match
 * the wrong rows.
 */
const OF_KEY = "owner_scope = ? AND session_id = ? AND world_book_revision_id = ?";
const valuesOf = (key: WorldBookCheckpointKey) => [key.ownerScope, key.sessionId, key.worldBookRevisionId];

/** The timed effects of world-book entries: one row for each conversation and book revision. */
export class WorldBookCheckpointRows {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
  }

  read(key: WorldBookCheckpointKey): WorldBookCheckpointRow | undefined {
    return this.#db.get<WorldBookCheckpointRow>(
      `SELECT checkpoint_json AS json, turn_id AS turnId, activation_fingerprint AS activationFingerprint, version
       FROM world_book_checkpoints WHERE ${OF_KEY}`,
      ...valuesOf(key),
    );
  }

  /**
   * The JSON, turn, fingerprint and version are written together, so a row never mixes values from
   * two calls.
   */
  replace(key: WorldBookCheckpointKey, row: WorldBookCheckpointRow): void {
    this.#db.run(
      `INSERT OR REPLACE INTO world_book_checkpoints (owner_scope, session_id, world_book_revision_id,
         checkpoint_json, turn_id, activation_fingerprint, version, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      ...valuesOf(key),
      ...[row.json, row.turnId, row.activationFingerprint, row.version, Date.now()],
    );
  }

  delete(key: WorldBookCheckpointKey): void {
    this.#db.run(`DELETE FROM world_book_checkpoints WHERE ${OF_KEY}`, ...valuesOf(key));
  }

  /** Those of every book; answers their number. */
  deleteForSession(ownerScope: string, sessionId: string): number {
    const sql = "DELETE FROM world_book_checkpoints WHERE owner_scope = ? AND session_id = ?";
    return this.#db.run(sql, ownerScope, sessionId).changes;
  }
}
