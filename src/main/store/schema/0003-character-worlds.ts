/*
 * Creates the versioned store for characters, personas and world books, and the tables that bind a
 * session to a character revision. Each kind has an entities table, whose row points to the
 * current revision, and a revisions table. Three helpers return SQL text that the migration joins
 * into one script, so both halves of a kind use matching names and keys. Change is recorded by
 * adding a revision and moving the entity's pointer.
 */
import type { Db } from "../db/index.ts";
import { refuseChanges, revisionBlobsTable } from "./revision-tables.ts";

/**
 * Entities name their current revision and revisions name their entity. The keys of that circle are checked
 * at commit, so that an entity and its first revision can be inserted in either order.
 */
export function migrateCharacterWorlds(db: Db): void {
  // SQLite lets a foreign key name a table that doesn't exist yet, so entities can come before
  // revisions. `session_id` is already the primary key of the bindings, but the event key needs a
  // UNIQUE over exactly its two columns. Keys include `owner_scope` so that a binding can't point
  // to another owner's revision, while a null character revision passes unchecked. The
  // `refuseChanges` calls stay below the tables they name.
  db.exec(`
    ${entitiesTable("character")}
    CREATE INDEX idx_character_entities_owner ON character_entities (owner_scope, archived_at, updated_at);

    CREATE TABLE character_revisions (
      id TEXT PRIMARY KEY,
      entity_id TEXT NOT NULL,
      owner_scope TEXT NOT NULL,
      parent_revision_id TEXT,
      revision_number INTEGER NOT NULL,
      display_name TEXT NOT NULL,
      source_kind TEXT NOT NULL,
      source_format TEXT NOT NULL,
      source_container TEXT NOT NULL,
      canonical_json TEXT NOT NULL,
      source_json TEXT NOT NULL,
      canonical_hash TEXT NOT NULL,
      revision_hash TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      UNIQUE (id, owner_scope),
      ${revisionKeys("character")}
    );
    CREATE UNIQUE INDEX idx_character_revision_hash
      ON character_revisions (owner_scope, entity_id, revision_hash);
    CREATE INDEX idx_character_revision_content_hash
      ON character_revisions (owner_scope, entity_id, canonical_hash);

    ${revisionBlobsTable("character")}

    CREATE TABLE character_session_bindings (
      session_id TEXT PRIMARY KEY,
      owner_scope TEXT NOT NULL,
      binding_version INTEGER NOT NULL,
      mode TEXT NOT NULL,
      character_revision_id TEXT,
      compatibility_profile TEXT,
      binding_json TEXT NOT NULL,
      updated_at INTEGER NOT NULL,
      UNIQUE (session_id, owner_scope),
      FOREIGN KEY (character_revision_id, owner_scope) REFERENCES character_revisions (id, owner_scope)
    );

    CREATE TABLE character_binding_events (
      id TEXT PRIMARY KEY,
      session_id TEXT NOT NULL,
      owner_scope TEXT NOT NULL,
      binding_version INTEGER NOT NULL,
      event_json TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      FOREIGN KEY (session_id, owner_scope) REFERENCES character_session_bindings (session_id, owner_scope)
    );
    CREATE UNIQUE INDEX idx_character_binding_event_version
      ON character_binding_events (session_id, binding_version);

    ${entitiesTable("persona")}
    ${plainRevisionsTable("persona")}
    ${entitiesTable("world_book")}
    ${plainRevisionsTable("world_book")}

    CREATE TABLE character_scene_checkpoints (
      id TEXT PRIMARY KEY,
      session_id TEXT NOT NULL,
      owner_scope TEXT NOT NULL,
      turn_id TEXT,
      checkpoint_json TEXT NOT NULL,
      created_at INTEGER NOT NULL
    );

    ${refuseChanges("character_revisions", "character_revisions rows are immutable")}
    ${refuseChanges("character_revision_blobs", "character_revision_blobs rows are immutable")}
    ${refuseChanges("character_binding_events", "character_binding_events are append-only")}
    ${refuseChanges("persona_revisions", "persona_revisions rows are immutable")}
    ${refuseChanges("world_book_revisions", "world_book_revisions rows are immutable")}
  `);
}

/**
 * `kind` goes into the SQL as it is, so it must be a plain name prefix: "persona" gives
 * `persona_entities`, which refers to `persona_revisions`. As `current_revision_id` can't be null,
 * an entity without a revision fails at commit.
 */
function entitiesTable(kind: string): string {
  return `
    CREATE TABLE ${kind}_entities (
      id TEXT PRIMARY KEY,
      owner_scope TEXT NOT NULL,
      display_name TEXT NOT NULL,
      current_revision_id TEXT NOT NULL,
      archived_at INTEGER,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      UNIQUE (id, owner_scope),
      FOREIGN KEY (current_revision_id, id, owner_scope)
        REFERENCES ${kind}_revisions (id, entity_id, owner_scope) DEFERRABLE INITIALLY DEFERRED
    );`;
}

/**
 * Serves the kinds without the source columns and revision hash that characters have. Nothing here
 * bars two revisions with an equal `canonical_hash`, so earlier content can come back as a new
 * revision.
 */
function plainRevisionsTable(kind: string): string {
  return `
    CREATE TABLE ${kind}_revisions (
      id TEXT PRIMARY KEY,
      entity_id TEXT NOT NULL,
      owner_scope TEXT NOT NULL,
      parent_revision_id TEXT,
      revision_number INTEGER NOT NULL,
      canonical_json TEXT NOT NULL,
      canonical_hash TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      ${revisionKeys(kind)}
    );`;
}

/**
 * Table constraints must follow the columns, so this text goes last in a table and ends without a
 * comma. The three-column UNIQUE is what the entity's pointer and the parent key refer to; it
 * keeps both within the same entity and owner. Numbers are unique per entity: a second revision 2
 * of one entity fails at once, while the foreign keys wait for commit. A null parent isn't
 * checked.
 */
function revisionKeys(kind: string): string {
  return `UNIQUE (id, entity_id, owner_scope),
      UNIQUE (entity_id, revision_number),
      FOREIGN KEY (entity_id, owner_scope)
        REFERENCES ${kind}_entities (id, owner_scope) DEFERRABLE INITIALLY DEFERRED,
      FOREIGN KEY (parent_revision_id, entity_id, owner_scope)
        REFERENCES ${kind}_revisions (id, entity_id, owner_scope) DEFERRABLE INITIALLY DEFERRED`;
}
