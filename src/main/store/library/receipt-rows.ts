import type { Db } from "../db/index.ts";

export interface ReceiptRow {
  readonly id: string;
  readonly ownerScope: string;
  readonly sessionId: string;
  readonly turnId: string;
  readonly toolCallId: string;
  readonly kind: "character" | "persona" | "worldBook";
  readonly entityId: string;
  readonly revisionId: string;
  readonly safeJson: string;
  readonly createdAt: number;
}

const OF_OWNER = `SELECT id, owner_scope AS ownerScope, session_id AS sessionId, turn_id AS turnId,
    tool_call_id AS toolCallId, kind, entity_id AS entityId, revision_id AS revisionId, safe_json AS safeJson,
    created_at AS createdAt
  FROM character_worlds_receipts WHERE owner_scope = ?`;

/** The drafts that turns have saved. A row is never changed or deleted. */
export class ReceiptRows {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
  }

  /** Answers the row of that tool call, which is an earlier one when the call has been written before. */
  insert(row: ReceiptRow): ReceiptRow | undefined {
    const call = [row.ownerScope, row.sessionId, row.turnId, row.toolCallId];
    this.#db.run(
      `INSERT OR IGNORE INTO character_worlds_receipts (owner_scope, session_id, turn_id, tool_call_id,
         id, kind, entity_id, revision_id, safe_json, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ...call,
      ...[row.id, row.kind, row.entityId, row.revisionId, row.safeJson, row.createdAt],
    );
    return this.#db.get(`${OF_OWNER} AND session_id = ? AND turn_id = ? AND tool_call_id = ?`, ...call);
  }

  /** Of any conversation of the owner. */
  byId(ownerScope: string, id: string): ReceiptRow | undefined {
    return this.#db.get(`${OF_OWNER} AND id = ?`, ownerScope, id);
  }

  latestOfRevision(ownerScope: string, sessionId: string, revisionId: string): ReceiptRow | undefined {
    const sql = `${OF_OWNER} AND session_id = ? AND revision_id = ? ORDER BY created_at DESC, rowid DESC LIMIT 1`;
    return this.#db.get(sql, ownerScope, sessionId, revisionId);
  }
}
