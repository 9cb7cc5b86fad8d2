import type { Db } from "../db/index.ts";
import { OF_SESSION, type SessionAuthority, sessionValues } from "./session-authority.ts";

export const CHARACTER_BINDING_SCHEMA_VERSION = 1;
/** What a conversation's binding records. The rollout policy and the activation know other names. */
export const CHARACTER_COMPATIBILITY_PROFILE = "tovix-character-worlds-v1";

export interface BindingRow {
  readonly session_id: string;
  readonly owner_scope: string;
  readonly binding_version: number;
  readonly mode: string;
  readonly character_revision_id: string | null;
  readonly persona_revision_id: string | null;
  readonly compatibility_profile: string | null;
  readonly binding_json: string;
  readonly updated_at: number;
}

export interface BookBindingRow {
  readonly scope: string;
  readonly worldBookRevisionId: string;
  readonly mergeStrategy: string;
}

/** Who speaks in a conversation: one row for each conversation, and one event for each version of it. */
export class BindingRows {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
  }

  /** Whoever owns it: a conversation has one row, and its first write fixes the owner. */
  read(sessionId: string): BindingRow | undefined {
    return this.#db.get<BindingRow>(
      "SELECT * FROM character_session_bindings WHERE session_id = ?",
      sessionId,
    );
  }

  /** Only inside a transaction. */
  write(row: Omit<BindingRow, "persona_revision_id">, event: { id: string; json: string }): void {
    this.#db.run(
      `INSERT INTO character_session_bindings (session_id, owner_scope, binding_version, mode, character_revision_id,
         compatibility_profile, binding_json, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (session_id) DO UPDATE SET binding_version = excluded.binding_version, mode = excluded.mode,
         character_revision_id = excluded.character_revision_id, persona_revision_id = NULL,
         compatibility_profile = excluded.compatibility_profile, binding_json = excluded.binding_json,
         updated_at = excluded.updated_at`,
      ...[row.session_id, row.owner_scope, row.binding_version, row.mode, row.character_revision_id],
      ...[row.compatibility_profile, row.binding_json, row.updated_at],
    );
    this.#db.run(
      `INSERT INTO character_binding_events (id, session_id, owner_scope, binding_version, event_json, created_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
      ...[event.id, row.session_id, row.owner_scope, row.binding_version, event.json, row.updated_at],
    );
  }

  /** A conversation that goes on from another one speaks as that one does now. Its events begin with its next change. */
  copy(from: SessionAuthority, toSessionId: string): void {
    const copied = `owner_scope, binding_version, mode, character_revision_id, persona_revision_id,
      compatibility_profile, binding_json, updated_at`;
    this.#db.run(
      `INSERT INTO character_session_bindings (session_id, ${copied})
       SELECT ?, ${copied} FROM character_session_bindings WHERE ${OF_SESSION}`,
      toSessionId,
      ...sessionValues(from),
    );
  }

  /** The conversations that this character answers in, though as another revision than this one; the last bound first. All without one. */
  conversationsBehind(owner: string, entityId: string, revisionId: string): string[] {
    return this.#db
      .all<{ id: string }>(
        `SELECT bound.session_id AS id FROM character_session_bindings AS bound
         JOIN character_revisions AS revision
           ON revision.id = bound.character_revision_id AND revision.owner_scope = bound.owner_scope
         WHERE bound.owner_scope = ? AND revision.entity_id = ? AND revision.id <> ?
         ORDER BY bound.updated_at DESC`,
        ...[owner, entityId, revisionId],
      )
      .map(({ id }) => id);
  }

  events(at: SessionAuthority, afterVersion: number, limit: number) {
    return this.#db.all<{ bindingVersion: number; json: string }>(
      `SELECT binding_version AS bindingVersion, event_json AS json FROM character_binding_events
       WHERE ${OF_SESSION} AND binding_version > ? ORDER BY binding_version LIMIT ?`,
      ...[...sessionValues(at), afterVersion, limit],
    );
  }

  books(at: SessionAuthority): BookBindingRow[] {
    return this.#db.all<BookBindingRow>(
      `SELECT scope, world_book_revision_id AS worldBookRevisionId,
         COALESCE(NULLIF(merge_strategy, ''), 'constant') AS mergeStrategy
       FROM character_session_book_bindings WHERE ${OF_SESSION} ORDER BY rowid`,
      ...sessionValues(at),
    );
  }

  /** Only inside a transaction. */
  replaceBooks(at: SessionAuthority, books: readonly BookBindingRow[]): void {
    this.#db.run(`DELETE FROM character_session_book_bindings WHERE ${OF_SESSION}`, ...sessionValues(at));
    for (const { scope, worldBookRevisionId, mergeStrategy } of books)
      this.#db.run(
        `INSERT INTO character_session_book_bindings (owner_scope, session_id, scope, world_book_revision_id,
           merge_strategy, created_at) VALUES (?, ?, ?, ?, ?, ?)`,
        ...[...sessionValues(at), scope, worldBookRevisionId, mergeStrategy, new Date().toISOString()],
      );
  }
}
