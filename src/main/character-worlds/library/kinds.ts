/*
 * Describes characters, world books and personas to code that handles revisions of any kind. Each
 * description names its table, schema version and error prefix, prepares new content for storing,
 * and turns a stored row back into a revision. The three share one function for the common columns
 * and add their own names for the entity, the title and the assets.
 */
import type { LibraryKind, RevisionRow } from "../../store/index.ts";
import {
  CHARACTER_SCHEMA_VERSION,
  PERSONA_SCHEMA_VERSION,
  WORLD_BOOK_SCHEMA_VERSION,
} from "../limits/index.ts";
import { preparePersonaRevision } from "../personas/index.ts";
import {
  type AssetDescriptor,
  isoTime,
  type PreparedRevision,
  prepareRevision,
  type RevisionSource,
  unpackJson,
} from "../plain-data/index.ts";
import { prepareWorldBookRevision } from "../world-books/index.ts";
import type { CharacterRevision, PersonaRevision, Revision, WorldBookRevision } from "./records.ts";

/** How the rows of one kind are read and written. */
export interface StoredKind<Stored> {
  readonly table: LibraryKind;
  readonly schemaVersion: number;
  /** Throws when the stored content cannot be unpacked. */
  revisionOf(row: RevisionRow, assets: readonly AssetDescriptor[]): Stored;
  /** Begins the codes and the messages of its errors. */
  readonly names: { readonly code: string; readonly message: string };
  /**
   * The default kind is for content that comes as newly created or as an edit; the result carries
   * the hashes and packed content that a row needs.
   */
  prepare(
    canonical: unknown,
    source: unknown,
    defaultKind: "created" | "edited",
    assets: readonly AssetDescriptor[],
  ): PreparedRevision;
}

export const CHARACTERS: StoredKind<CharacterRevision> = {
  table: "character",
  schemaVersion: CHARACTER_SCHEMA_VERSION,
  names: { code: "CHARACTER", message: "Character" },
  prepare: prepareRevision,
  // The book's revision id is specific to this kind; a row without one gives null.
  revisionOf: (row, cardAssets) => ({
    ...unpackRevision(row, CHARACTER_SCHEMA_VERSION),
    characterId: row.entity_id,
    displayName: row.display_name,
    cardAssets,
    characterBookRevisionId: row.character_book_revision_id ?? null,
  }),
};

export const WORLD_BOOKS: StoredKind<WorldBookRevision> = {
  table: "world_book",
  schemaVersion: WORLD_BOOK_SCHEMA_VERSION,
  names: { code: "WORLD_BOOK", message: "World book" },
  prepare: prepareWorldBookRevision,
  revisionOf: (row, bookAssets) => ({
    ...unpackRevision(row, WORLD_BOOK_SCHEMA_VERSION),
    worldBookId: row.entity_id,
    name: row.display_name,
    bookAssets,
  }),
};

export const PERSONAS: StoredKind<PersonaRevision> = {
  table: "persona",
  schemaVersion: PERSONA_SCHEMA_VERSION,
  names: { code: "PERSONA", message: "Persona" },
  prepare: preparePersonaRevision,
  // The avatar is the first asset with that purpose, and null when there is none. The full list is
  // kept beside it.
  revisionOf: (row, personaAssets) => ({
    ...unpackRevision(row, PERSONA_SCHEMA_VERSION),
    personaId: row.entity_id,
    name: row.display_name,
    avatarAssetId: personaAssets.find(({ purpose }) => purpose === "avatar")?.hash ?? null,
    personaAssets,
  }),
};

/**
 * The schema version comes from the caller, not from the row. An empty parent id becomes null, and
 * an error from unpacking the source or the content goes through to the caller.
 */
function unpackRevision<Canonical>(row: RevisionRow, schemaVersion: number): Revision<Canonical> {
  return {
    schemaVersion,
    id: row.id,
    ownerScope: row.owner_scope,
    parentRevisionId: row.parent_revision_id || null,
    revisionNumber: row.revision_number,
    contentHash: row.canonical_hash,
    revisionHash: row.revision_hash,
    source: unpackJson(row.source_json) as RevisionSource,
    canonical: unpackJson(row.canonical_json) as Canonical,
    createdAt: isoTime(row.created_at),
  };
}
