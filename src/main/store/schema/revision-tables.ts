import type { Db } from "../db/index.ts";

// Shared by steps that have shipped: what these functions produce never changes.

/** A SHA-256 digest as text, or nothing. */
export const ORIGINAL_HASH_COLUMN = `original_hash TEXT CHECK (
        original_hash IS NULL OR (length(original_hash) = 64 AND original_hash NOT GLOB '*[^0-9a-f]*')
      )`;

/** Links from a revision to its content blobs. Text lengths are limited in bytes, which `length` counts for blobs only. */
export function revisionBlobsTable(kind: string): string {
  return `
    CREATE TABLE ${kind}_revision_blobs (
      revision_id TEXT NOT NULL,
      owner_scope TEXT NOT NULL,
      hash TEXT NOT NULL REFERENCES blobs (hash),
      bytes INTEGER NOT NULL CHECK (bytes >= 0),
      mime TEXT CHECK (mime IS NULL OR length(CAST(mime AS BLOB)) <= 255),
      purpose TEXT NOT NULL CHECK (length(CAST(purpose AS BLOB)) <= 256),
      PRIMARY KEY (revision_id, hash, purpose),
      FOREIGN KEY (revision_id, owner_scope) REFERENCES ${kind}_revisions (id, owner_scope)
    );`;
}

export function refuseChanges(table: string, message: string): string {
  return refuse(table, "update", message) + refuse(table, "delete", message);
}

/**
 * Gives persona or world-book revisions the discipline of character revisions: where they came from, hashes
 * that find duplicates, and immutable links to blobs. Revisions that are there already get a hash that only
 * they can have; their missing source stays empty.
 */
export function addRevisionProvenance(db: Db, kind: "persona" | "world_book"): void {
  const revisions = `${kind}_revisions`;
  const immutable = `${revisions} rows are immutable`;
  db.exec(`
    ALTER TABLE ${revisions} ADD COLUMN display_name TEXT NOT NULL DEFAULT '';
    ALTER TABLE ${revisions} ADD COLUMN source_kind TEXT NOT NULL DEFAULT '';
    ALTER TABLE ${revisions} ADD COLUMN source_format TEXT NOT NULL DEFAULT '';
    ALTER TABLE ${revisions} ADD COLUMN source_container TEXT NOT NULL DEFAULT '';
    ALTER TABLE ${revisions} ADD COLUMN source_json TEXT NOT NULL DEFAULT '';
    ALTER TABLE ${revisions} ADD COLUMN revision_hash TEXT NOT NULL DEFAULT '';
    ALTER TABLE ${revisions} ADD COLUMN ${ORIGINAL_HASH_COLUMN};

    DROP TRIGGER IF EXISTS ${revisions}_no_update;
    UPDATE ${revisions} SET revision_hash = 'legacy:' || id WHERE revision_hash = '';
    ${refuse(revisions, "update", immutable)}

    CREATE UNIQUE INDEX idx_${kind}_revision_hash ON ${revisions} (owner_scope, entity_id, revision_hash);
    CREATE UNIQUE INDEX idx_${kind}_revisions_id_owner ON ${revisions} (id, owner_scope);
    CREATE INDEX idx_${kind}_revision_content_hash ON ${revisions} (owner_scope, entity_id, canonical_hash);
    CREATE UNIQUE INDEX idx_${kind}_revision_owner_original ON ${revisions} (owner_scope, original_hash)
      WHERE original_hash IS NOT NULL;
    CREATE INDEX idx_${kind}_revision_owner_canonical
      ON ${revisions} (owner_scope, canonical_hash, created_at, id);
    CREATE INDEX idx_${kind}_entities_owner ON ${kind}_entities (owner_scope, archived_at, updated_at);

    ${revisionBlobsTable(kind)}
    ${refuseChanges(`${kind}_revision_blobs`, `${kind}_revision_blobs rows are immutable`)}
  `);
}

function refuse(table: string, change: "update" | "delete", message: string): string {
  return `
    CREATE TRIGGER ${table}_no_${change} BEFORE ${change.toUpperCase()} ON ${table} BEGIN
      SELECT RAISE(ABORT, '${message}');
    END;`;
}
