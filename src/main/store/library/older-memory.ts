/*
 * Keeps remembered items for a pair of session and character revision in a table it creates
 * itself. Items are only added: a newer one can name the item it supersedes, and the older row
 * stays in the table. Listing returns the full history, while the active view is worked out from
 * that list at each call.
 */
import { randomUUID } from "node:crypto";
import { firstUnits, parseJson, uniqueStrings } from "../../../shared/values/index.ts";
import type { Db } from "../db/index.ts";
import { CONFIDENCES, MEMORY_KINDS } from "./scene-memory-rows.ts";

/**
 * Limits what activeMemory answers; rows beyond it remain stored.
 */
const MAX_ITEMS_PER_SCOPE = 64;
const MAX_OUTCOME_UNITS = 512;

interface OlderScope {
  readonly sessionId: string;
  readonly characterRevisionId: string;
}

interface OlderItem {
  readonly id: string;
  readonly kind: string;
  readonly text: string;
  readonly sourceTurnIds: readonly string[];
  readonly confidence: string;
  /**
   * The id of the item this one takes the place of, or null.
   */
  readonly supersedesId: string | null;
  readonly createdAt: string;
}

/** The memory of early versions: it has no owner and knows no rewind, so no turn reads or writes it. */
export class OlderMemory {
  readonly #db: Db;

  /** No schema step makes its table. */
  constructor(db: Db) {
    this.#db = db;
    // Runs each time an instance is made, so both statements must tolerate a table and index that
    // exist.
    db.exec(`
      CREATE TABLE IF NOT EXISTS character_memory (
        id TEXT PRIMARY KEY, session_id TEXT NOT NULL, character_revision_id TEXT NOT NULL, kind TEXT NOT NULL,
        text TEXT NOT NULL, source_turn_ids TEXT NOT NULL, confidence TEXT NOT NULL, supersedes_id TEXT,
        created_at TEXT NOT NULL
      );
      CREATE INDEX IF NOT EXISTS idx_character_memory_scope
        ON character_memory (session_id, character_revision_id, created_at);
    `);
  }

  /**
   * All checks come before the insert, so a rejected item leaves no row. Defaults apply to omitted
   * fields: confidence is "explicit", there are no source turns, and nothing is superseded.
   */
  appendMemory(scope: OlderScope, item: Pick<OlderItem, "kind" | "text"> & Partial<Omit<OlderItem, "id">>) {
    const { sessionId, characterRevisionId } = scope;
    const { kind, text, confidence = "explicit", sourceTurnIds = [], supersedesId = null } = item;
    if (!sessionId) throw new TypeError("sessionId required");
    if (!characterRevisionId) throw new TypeError("characterRevisionId required");
    if (!MEMORY_KINDS.some((known) => known === kind)) throw new TypeError(`unknown memory kind: ${kind}`);
    if (!text.trim()) throw new TypeError("text required");
    if (!CONFIDENCES.some((known) => known === confidence))
      throw new TypeError(`unknown confidence: ${confidence}`);
    const id = randomUUID();
    // Values go in by position, so their order must follow the table's columns.
    this.#db.run(
      "INSERT INTO character_memory VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
      ...[id, sessionId, characterRevisionId, kind, text, JSON.stringify(sourceTurnIds), confidence],
      ...[supersedesId, item.createdAt ?? new Date().toISOString()],
    );
    return { id, kind, text, characterRevisionId };
  }

  /**
   * Times are compared as text, which gives the right order for ISO strings of one format. Items
   * with the same time keep their order of insertion through rowid.
   */
  listMemory({ sessionId, characterRevisionId }: OlderScope): OlderItem[] {
    return this.#db
      .all<Omit<OlderItem, "sourceTurnIds"> & { sources: string }>(
        `SELECT id, kind, text, source_turn_ids AS sources, confidence, supersedes_id AS supersedesId,
           created_at AS createdAt
         FROM character_memory WHERE session_id = ? AND character_revision_id = ? ORDER BY created_at, rowid`,
        ...[sessionId, characterRevisionId],
      )
      .map(({ sources, ...item }) => ({ ...item, sourceTurnIds: uniqueStrings(parseJson(sources)) }));
  }

  activeMemory(scope: OlderScope): OlderItem[] {
    const items = this.listMemory(scope);
    // Null gets into the set too, but no id is null. If B supersedes A and C supersedes B, the set
    // holds A and B, and only C stays active.
    const superseded = new Set(items.map(({ supersedesId }) => supersedesId));
    // Superseded items are removed before the cut, so they use up no places. Of 70 that remain,
    // the oldest 6 are left out.
    return items.filter(({ id }) => !superseded.has(id)).slice(-MAX_ITEMS_PER_SCOPE);
  }

  /**
   * Any outcome but "completed" writes nothing and answers null. Blank text is replaced before
   * appendMemory could reject it: turn "t1" is stored as "finalized-only t1" with "t1" as its
   * source, and without a turn id the text is "finalized-only turn" with no source.
   */
  recordTurnOutcome(scope: OlderScope, { outcome, turnId = "", text = "" }: TurnOutcome) {
    if (outcome !== "completed") return null;
    return this.appendMemory(scope, {
      kind: "scene_fact",
      text: firstUnits(text.trim() || `finalized-only ${turnId || "turn"}`, MAX_OUTCOME_UNITS),
      confidence: "derived",
      sourceTurnIds: turnId ? [turnId] : [],
    });
  }
}

type TurnOutcome = { readonly outcome: string; readonly turnId?: string; readonly text?: string };
