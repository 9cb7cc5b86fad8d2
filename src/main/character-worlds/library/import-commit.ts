import type { RevisionMatch, RevisionReference } from "../../store/index.ts";
import { codedError } from "../limits/index.ts";
import { type RevisionSource, requiredString } from "../plain-data/index.ts";
import type { CharacterRevision, LibraryEntity, RevisionInput, WorldBookRevision } from "./records.ts";
import type { Draft, RevisionStore } from "./revision-store.ts";

interface Shelves {
  readonly characters: RevisionStore<CharacterRevision>;
  readonly worldBooks: RevisionStore<WorldBookRevision>;
}

export interface ImportDuplicates {
  /** Made from the very same file. */
  readonly exact: RevisionReference | null;
  /** Has the same content. */
  readonly canonical: RevisionReference | null;
}

export interface ImportInput extends RevisionInput {
  readonly characterBook?: { readonly canonical: unknown; readonly source?: RevisionSource } | null;
  /** "create_copy" stores a card whose content the library has from another file. */
  readonly duplicateResolution?: string | undefined;
  /** Runs inside the transaction, before its first write, and throws when the import is no longer wanted. */
  assertCanCommit?(): void;
}

type StoredBook = RevisionReference & { readonly reused: boolean };

export type CharacterImportResult = {
  readonly entity: LibraryEntity;
  readonly revision: CharacterRevision;
} & (
  | {
      readonly duplicate: { kind: "exact"; reused: true; resolution: "reuse_existing" };
      /** The revision that was made from the file; it need not be the current one. */
      readonly matchedSourceRevisionId: string;
    }
  | {
      readonly duplicate:
        | { kind: "none"; reused: false; resolution: "created" }
        | { kind: "canonical"; reused: false; resolution: "create_copy" };
      readonly characterBook: StoredBook | null;
    }
);

const referenceOf = (match: RevisionMatch | null): RevisionReference | null =>
  match && { entityId: match.entityId, revisionId: match.revisionId };

export function findImportDuplicates(
  { characters: { rows } }: Shelves,
  ownerScope: string,
  { originalHash, canonicalHash }: { originalHash?: string; canonicalHash?: string },
): ImportDuplicates {
  const owner = requiredString(ownerScope, "ownerScope");
  if (originalHash !== undefined && !/^[0-9a-f]{64}$/.test(originalHash))
    throw new TypeError("originalHash must be a SHA-256 digest");
  if (canonicalHash !== undefined && !/^sha256:[0-9a-f]{64}$/.test(canonicalHash))
    throw new TypeError("canonicalHash must be a SHA-256 content hash");
  return {
    exact: originalHash ? referenceOf(rows.findByHash(owner, "original_hash", originalHash)) : null,
    canonical: canonicalHash ? referenceOf(rows.findByHash(owner, "canonical_hash", canonicalHash)) : null,
  };
}

/**
 * Stores the card, its book and its file together or not at all. The transaction takes the write lock before it
 * looks for the same file, so an import by another process cannot come between the look and the insert.
 */
export function importCharacter(shelves: Shelves, input: ImportInput): CharacterImportResult {
  const { characters } = shelves;
  if (input.duplicateResolution !== undefined && input.duplicateResolution !== "create_copy")
    throw codedError("IMPORT_DUPLICATE_RESOLUTION_INVALID", "Unsupported duplicate import resolution");
  const draft = characters.draft(input, "created");
  const { originalHash } = draft;
  if (!originalHash)
    throw codedError("IMPORT_SOURCE_INVALID", "Imported character source does not match its original asset");
  return characters.writeWithAssets(draft, () => {
    const exact = characters.rows.findByHash(draft.ownerScope, "original_hash", originalHash);
    return exact ? reuseCharacter(shelves, draft, exact, input) : addCharacter(shelves, draft, input);
  });
}

function reuseCharacter(
  shelves: Shelves,
  draft: Draft,
  match: RevisionMatch,
  input: ImportInput,
): CharacterImportResult {
  const { rows } = shelves.characters;
  input.assertCanCommit?.();
  rows.linkAssets(draft.ownerScope, match.revisionId, draft.assets);
  // Else the import would succeed with a character that no list shows.
  if (match.isArchived) rows.unarchive(draft.ownerScope, match.entityId);
  return {
    ...currentOf(shelves, draft, match),
    matchedSourceRevisionId: match.revisionId,
    duplicate: { kind: "exact", reused: true, resolution: "reuse_existing" },
  };
}

function addCharacter(shelves: Shelves, draft: Draft, input: ImportInput): CharacterImportResult {
  const equal = shelves.characters.rows.findByHash(draft.ownerScope, "canonical_hash", draft.canonicalHash);
  if (equal && input.duplicateResolution !== "create_copy") {
    throw codedError("IMPORT_DUPLICATE_RESOLUTION_REQUIRED", "An equivalent character already exists", {
      existingEntityId: equal.entityId,
      existingRevisionId: equal.revisionId,
    });
  }
  input.assertCanCommit?.();
  const characterBook = input.characterBook
    ? importEmbeddedWorldBook(shelves, draft, input.characterBook)
    : null;
  const added = shelves.characters.insertFirst(draft, characterBook?.revisionId);
  return {
    ...currentOf(shelves, draft, added),
    characterBook,
    duplicate: equal
      ? { kind: "canonical", reused: false, resolution: "create_copy" }
      : { kind: "none", reused: false, resolution: "created" },
  };
}

/** Cards that carry the same book share it, unless it was archived. */
function importEmbeddedWorldBook(
  { worldBooks }: Shelves,
  { ownerScope, sourceValue: { format, container } }: Draft,
  { canonical, source }: NonNullable<ImportInput["characterBook"]>,
): StoredBook {
  const embedded = source ?? { kind: "imported", format, container, embedding: "character_book" };
  const book = worldBooks.draft({ ownerScope, canonical, source: embedded }, "created");
  const equal = worldBooks.rows.findByHash(ownerScope, "revision_hash", book.revisionHash);
  if (equal && !equal.isArchived)
    return { entityId: equal.entityId, revisionId: equal.revisionId, reused: true };
  return { ...worldBooks.insertFirst(book), reused: false };
}

function currentOf({ characters }: Shelves, { ownerScope }: Draft, { entityId }: RevisionReference) {
  const current = characters.getCurrent(ownerScope, entityId);
  if (!current)
    throw codedError("IMPORT_REPOSITORY_PROTOCOL", "Exact import duplicate has no current revision");
  return current;
}
