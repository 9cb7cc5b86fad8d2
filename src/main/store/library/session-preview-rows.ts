/*
 * Keeps what a conversation tries out before it is bound, as one versioned JSON row for each owner
 * and session. Writing splits the version from the selection and stores each in its own column;
 * reading joins them again and checks each part by itself, so one damaged reference does not cost
 * the others. A separate function turns the tried character into the revision to use at that
 * moment.
 */
import { fieldsOf, listOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { stableStringify } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { BOOK_SCOPES, MERGE_STRATEGIES } from "../turn-inputs/world-book-bindings.ts";
import { type RevisionReference, RevisionRows } from "./revision-rows.ts";
import { OF_SESSION, type SessionAuthority, sessionValues } from "./session-authority.ts";

export interface TriedCharacter extends RevisionReference {
  /** It was the latest revision when the trial began, so the trial goes on with whatever is changed of it. */
  readonly isLatest?: boolean;
}

/** What a conversation tries out beside its binding. Only `character` is ever set; the others are kept as read. */
export interface SessionPreview {
  /**
   * At least 1 when read from an intact row; 0 stands for a stored version that is not usable, and
   * is also the default of an empty preview.
   */
  readonly previewVersion: number;
  readonly character: TriedCharacter | null;
  readonly persona: RevisionReference | null;
  readonly worldBooks: readonly (RevisionReference & { scope: string; mergeStrategy: string })[];
}

interface PreviewRow {
  readonly version: number;
  readonly json: string;
}

export function emptyPreview(previewVersion = 0): SessionPreview {
  return { previewVersion, character: null, persona: null, worldBooks: [] };
}

/** The revision that answers during a trial, and that is bound at its end. */
export function revisionOnTrial(db: Db, ownerScope: string, tried: TriedCharacter): string {
  const { entityId, revisionId, isLatest } = tried;
  // Looked up on each call, so the trial follows later changes. If it began on r1 as the latest
  // and r2 has since become current, this gives r2; without isLatest it stays r1. An entity that
  // is not found also falls back to r1.
  const entity = isLatest ? new RevisionRows(db, "character").entity(ownerScope, entityId) : undefined;
  return entity?.current_revision_id ?? revisionId;
}

export class SessionPreviewRows {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
  }

  /** What is damaged in a row reads as not previewed. */
  read(at: SessionAuthority): SessionPreview | null {
    const row = this.#db.get<PreviewRow>(
      `SELECT preview_version AS version, preview_json AS json FROM character_session_previews WHERE ${OF_SESSION}`,
      ...sessionValues(at),
    );
    return row ? parsePreview(row) : null;
  }

  write(at: SessionAuthority, { previewVersion, ...selected }: SessionPreview, now = Date.now()): void {
    // On a conflict created_at is not among the updated columns, so it keeps the time of the first
    // write.
    this.#db.run(
      `INSERT INTO character_session_previews (owner_scope, session_id, preview_version, preview_json, created_at,
         updated_at) VALUES (?, ?, ?, ?, ?, ?)
       ON CONFLICT (session_id, owner_scope) DO UPDATE SET preview_version = excluded.preview_version,
         preview_json = excluded.preview_json, updated_at = excluded.updated_at`,
      ...[...sessionValues(at), previewVersion, stableStringify(selected), now, now],
    );
  }

  delete(at: SessionAuthority): void {
    this.#db.run(`DELETE FROM character_session_previews WHERE ${OF_SESSION}`, ...sessionValues(at));
  }
}

function parsePreview({ version, json }: PreviewRow): SessionPreview {
  const stored = fieldsOf(parseJson(json));
  const character = referenceOf(stored.character);
  // A book needs both ids, a known scope and a known merge strategy. One that lacks any of them is
  // dropped alone, and the rest keep their order.
  const worldBooks = listOf(stored.worldBooks).flatMap((book) => {
    const reference = referenceOf(book);
    const scope = BOOK_SCOPES.find((known) => known === fieldsOf(book).scope);
    const mergeStrategy = MERGE_STRATEGIES.find((known) => known === fieldsOf(book).mergeStrategy);
    return reference && scope && mergeStrategy ? [{ ...reference, scope, mergeStrategy }] : [];
  });
  // A version such as 2.5 or -1 becomes 0. Only a literal true counts as isLatest, so a missing or
  // odd value pins the trial to its stored revision.
  return {
    previewVersion: Number.isSafeInteger(version) && version >= 1 ? version : 0,
    character: character && { ...character, isLatest: fieldsOf(stored.character).isLatest === true },
    persona: referenceOf(stored.persona),
    worldBooks: worldBooks.slice(0, BOOK_SCOPES.length),
  };
}

/**
 * Half a reference counts as none: both ids must be non-empty.
 */
function referenceOf(value: unknown): RevisionReference | null {
  const entityId = textOf(fieldsOf(value).entityId);
  const revisionId = textOf(fieldsOf(value).revisionId);
  return entityId && revisionId ? { entityId, revisionId } : null;
}
