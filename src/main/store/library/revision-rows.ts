/*
 * Reads and writes the entities of one library kind, their numbered revisions and the asset links
 * of those revisions. The kind given to the constructor is the prefix of the table names, so one
 * class serves characters, personas and world books. An entity points to its current revision and
 * carries a copy of that revision's display name. New content is inserted as a further revision
 * and then made current by a separate update, so a caller that adds content needs both steps.
 * Every query is bound to an owner scope.
 */
import { holdBlob } from "../blobs/index.ts";
import type { Db } from "../db/index.ts";
import { findReferences } from "./revision-references.ts";

/** The start of the names of a kind's three tables. */
export type LibraryKind = "character" | "persona" | "world_book";

export interface EntityRow {
  readonly id: string;
  readonly owner_scope: string;
  readonly display_name: string;
  readonly current_revision_id: string;
  /**
   * Null while the entity is in use; unarchiving sets it back to null.
   */
  readonly archived_at: number | null;
  readonly created_at: number;
  readonly updated_at: number;
}

export type RevisionRow = {
  readonly id: string;
  readonly entity_id: string;
  readonly owner_scope: string;
  readonly parent_revision_id: string | null;
  /**
   * Counted within one entity, starting from 1 when it is taken from nextNumber.
   */
  readonly revision_number: number;
  readonly display_name: string;
  readonly source_kind: string;
  readonly source_format: string;
  readonly source_container: string;
  readonly canonical_json: Uint8Array;
  readonly source_json: Uint8Array;
  readonly canonical_hash: string;
  readonly original_hash: string | null;
  readonly revision_hash: string;
  readonly created_at: number;
  /** Only characters have this column. */
  readonly character_book_revision_id?: string | null;
};

/** All of a revision but its content, which may be large. */
export type RevisionHead = Pick<
  RevisionRow,
  | "id"
  | "entity_id"
  | "display_name"
  | "revision_number"
  | "parent_revision_id"
  | "canonical_hash"
  | "source_kind"
  | "character_book_revision_id"
>;

export interface HistoryRow {
  readonly revisionId: string;
  readonly revisionNumber: number;
  readonly revisionHash: string;
  readonly contentHash: string;
  readonly sourceKind: string;
  readonly displayName: string;
  readonly parentRevisionId: string | null;
  readonly createdAt: number;
}

export interface AssetLink {
  readonly hash: string;
  readonly bytes: number;
  readonly mime: string | null;
  readonly purpose: string;
}

export interface RevisionReference {
  readonly entityId: string;
  readonly revisionId: string;
}

export interface RevisionMatch extends RevisionReference {
  readonly isArchived: boolean;
}

/**
 * Each name serves both as a column of the table and as a key of RevisionRow, so the two must stay
 * spelled alike. A column that only one kind has belongs in #ownColumns instead.
 */
const REVISION_COLUMNS = [
  ...["id", "entity_id", "owner_scope", "parent_revision_id", "revision_number", "display_name"],
  ...["source_kind", "source_format", "source_container", "canonical_json", "source_json"],
  ...["canonical_hash", "original_hash", "revision_hash", "created_at"],
] as const;

/** Entities, their immutable revisions and the revisions' assets. Another owner's row reads as a missing one. */
export class RevisionRows {
  readonly #db: Db;
  readonly #kind: LibraryKind;
  readonly #ownColumns: readonly "character_book_revision_id"[];

  constructor(db: Db, kind: LibraryKind) {
    this.#db = db;
    this.#kind = kind;
    // Goes into the column lists of head and insertRevision. SQL that names a column the table
    // lacks fails, so the other kinds get an empty list.
    this.#ownColumns = kind === "character" ? ["character_book_revision_id"] : [];
  }

  /** The last changed first. */
  entities(owner: string, includeArchived: boolean): EntityRow[] {
    // The id settles ties between entities that were changed in the same millisecond, which keeps
    // the order stable from call to call.
    return this.#db.all<EntityRow>(
      `SELECT * FROM ${this.#kind}_entities WHERE owner_scope = ? ${includeArchived ? "" : "AND archived_at IS NULL"}
       ORDER BY updated_at DESC, id`,
      owner,
    );
  }

  entity(owner: string, id: string): EntityRow | undefined {
    const sql = `SELECT * FROM ${this.#kind}_entities WHERE id = ? AND owner_scope = ?`;
    return this.#db.get<EntityRow>(sql, id, owner);
  }

  revision(owner: string, id: string): RevisionRow | undefined {
    const sql = `SELECT * FROM ${this.#kind}_revisions WHERE id = ? AND owner_scope = ?`;
    return this.#db.get<RevisionRow>(sql, id, owner);
  }

  /**
   * Lists its columns instead of selecting all, so that the two JSON blobs are not loaded. A field
   * added to RevisionHead must be added here as well, since the type argument of the query checks
   * nothing at run time.
   */
  head(owner: string, id: string): RevisionHead | undefined {
    const columns = [
      "id",
      "entity_id",
      "display_name",
      "revision_number",
      "parent_revision_id",
      "canonical_hash",
      "source_kind",
      ...this.#ownColumns,
    ];
    const sql = `SELECT ${columns.join()} FROM ${this.#kind}_revisions WHERE id = ? AND owner_scope = ?`;
    return this.#db.get<RevisionHead>(sql, id, owner);
  }

  /** The newest first. */
  history(owner: string, entityId: string, limit: number): HistoryRow[] {
    return this.#db.all<HistoryRow>(
      `SELECT id AS revisionId, revision_number AS revisionNumber, revision_hash AS revisionHash,
         canonical_hash AS contentHash, source_kind AS sourceKind, display_name AS displayName,
         parent_revision_id AS parentRevisionId, created_at AS createdAt
       FROM ${this.#kind}_revisions WHERE owner_scope = ? AND entity_id = ? ORDER BY revision_number DESC, id LIMIT ?`,
      ...[owner, entityId, limit],
    );
  }

  /** The kinds of rows that name a revision of the entity, sorted. */
  references(owner: string, entityId: string): string[] {
    return findReferences(this.#db, this.#kind, owner, entityId);
  }

  assets(owner: string, revisionId: string): AssetLink[] {
    return this.#db.all<AssetLink>(
      `SELECT hash, bytes, mime, purpose FROM ${this.#kind}_revision_blobs
       WHERE revision_id = ? AND owner_scope = ? ORDER BY purpose, hash`,
      revisionId,
      owner,
    );
  }

  /** Among all the owner's entities: one that is not archived first, then the oldest revision. */
  findByHash(
    owner: string,
    column: "original_hash" | "canonical_hash" | "revision_hash",
    hash: string,
  ): RevisionMatch | null {
    // The test for an archived entity yields 0 or 1, and 0 sorts first. An active entity's
    // revision from time 200 therefore wins over an archived entity's from time 100; age decides
    // only between equals. The column name cannot be a bound parameter, so it is put into the text
    // and the parameter's type limits it to three names.
    const row = this.#db.get<RevisionReference & { archivedAt: number | null }>(
      `SELECT entity.id AS entityId, revision.id AS revisionId, entity.archived_at AS archivedAt
       FROM ${this.#kind}_revisions AS revision JOIN ${this.#kind}_entities AS entity
         ON entity.id = revision.entity_id AND entity.owner_scope = revision.owner_scope
       WHERE revision.owner_scope = ? AND revision.${column} = ?
       ORDER BY entity.archived_at IS NOT NULL, revision.created_at, revision.id LIMIT 1`,
      owner,
      hash,
    );
    return row
      ? { entityId: row.entityId, revisionId: row.revisionId, isArchived: row.archivedAt !== null }
      : null;
  }

  /**
   * Looks within one entity only, unlike findByHash, and so tells whether this entity already has
   * such a revision.
   */
  revisionIdWithHash(owner: string, entityId: string, revisionHash: string): string | null {
    const sql = `SELECT id FROM ${this.#kind}_revisions WHERE owner_scope = ? AND entity_id = ? AND revision_hash = ?`;
    return this.#db.get<{ id: string }>(sql, owner, entityId, revisionHash)?.id ?? null;
  }

  nextNumber(owner: string, entityId: string): number {
    const sql = `SELECT MAX(revision_number) AS highest FROM ${this.#kind}_revisions WHERE entity_id = ? AND owner_scope = ?`;
    // MAX over no rows still gives a row, holding null, so the first number is 1. With revisions
    // 1, 2 and 5 the next is 6: gaps are not filled. Nothing is reserved, so insert the revision
    // before asking again.
    return (this.#db.get<{ highest: number | null }>(sql, entityId, owner)?.highest ?? 0) + 1;
  }

  insertRevision(row: RevisionRow): void {
    const columns = [...REVISION_COLUMNS, ...this.#ownColumns];
    // Columns, placeholders and values all come from the same list, so their positions agree. A
    // field that is left out is stored as NULL, because undefined becomes null here.
    this.#db.run(
      `INSERT INTO ${this.#kind}_revisions (${columns.join()}) VALUES (${columns.map(() => "?").join()})`,
      ...columns.map((column) => row[column] ?? null),
    );
  }

  /** In the transaction that inserts `first`: each names the other. */
  insertEntity(first: RevisionRow): void {
    // The first revision's creation time serves as both times of the entity.
    this.#db.run(
      `INSERT INTO ${this.#kind}_entities (id, owner_scope, display_name, current_revision_id, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
      ...[
        first.entity_id,
        first.owner_scope,
        first.display_name,
        first.id,
        first.created_at,
        first.created_at,
      ],
    );
  }

  /** Adds the links that the revision lacks. */
  linkAssets(owner: string, revisionId: string, assets: readonly AssetLink[]): void {
    const link = `INSERT OR IGNORE INTO ${this.#kind}_revision_blobs (revision_id, owner_scope, hash, bytes, mime, purpose)
      VALUES (?, ?, ?, ?, ?, ?)`;
    for (const asset of assets) {
      const { hash, bytes, mime, purpose } = asset;
      // The link is written inside the callback, so holdBlob decides when the insert runs in
      // relation to its own work on the blob.
      holdBlob(this.#db, asset, () => this.#db.run(link, revisionId, owner, hash, bytes, mime, purpose));
    }
  }

  /**
   * The caller must pass a revision of this same entity, since the update selects only by the
   * entity's id and owner.
   */
  makeCurrent(owner: string, { entityId, revisionId }: RevisionReference, displayName: string): void {
    this.#update(owner, entityId, "current_revision_id = ?, display_name = ?", revisionId, displayName);
  }

  /** The first time of archiving stays. */
  archive(owner: string, entityId: string): void {
    // Archived at 100 and again at 200, the entity keeps 100 as its archiving time, though
    // updated_at still moves to 200.
    this.#update(owner, entityId, "archived_at = COALESCE(archived_at, ?)", Date.now());
  }

  unarchive(owner: string, entityId: string): void {
    this.#update(owner, entityId, "archived_at = NULL");
  }

  /**
   * The values must follow the order of the placeholders in the assignments, because the time, id
   * and owner are bound after them. Each call renews updated_at and so moves the entity to the
   * front of the entities list. An unknown id or another owner's changes no row and raises no
   * error.
   */
  #update(owner: string, entityId: string, assignments: string, ...values: (string | number)[]): void {
    const sql = `UPDATE ${this.#kind}_entities SET ${assignments}, updated_at = ? WHERE id = ? AND owner_scope = ?`;
    this.#db.run(sql, ...values, Date.now(), entityId, owner);
  }
}
