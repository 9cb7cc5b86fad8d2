import type { RevisionMatch, RevisionReference } from "../../store/index.ts";
import { codedError } from "../limits/index.ts";
import { type PreparedRevision, requiredString } from "../plain-data/index.ts";
import { namesakesOf } from "./own-characters.ts";
import type { PreparedAsset } from "./prepared-assets.ts";
import type { CharacterRevision, LibraryEntity, RevisionOutline, WorldBookRevision } from "./records.ts";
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
  /** Has the same name. */
  readonly namesake: RevisionReference | null;
}

export interface ImportInput {
  readonly ownerScope: string;
  readonly character: PreparedRevision;
  /** The book that the card carries. */
  readonly book: PreparedRevision | null;
  /** The card's file, which the character's source names as its original. */
  readonly file: PreparedAsset;
  /**
   * "create_copy" stores a card whose content the library has from another file, "update_existing" makes it the next
   * version of its namesake.
   */
  readonly duplicateResolution?: string | undefined;
  /** Runs inside the transaction, before its first write, and throws when the import is no longer wanted. */
  assertCanCommit?(): void;
}

type StoredBook = RevisionReference & { readonly reused: boolean };

export type CharacterImportResult = {
  readonly entity: LibraryEntity;
  /** The current one, without its content: unpacking that of a large card would hold the main loop. */
  readonly revision: RevisionOutline;
} & (
  | {
      readonly duplicate: { kind: "exact"; reused: true; resolution: "reuse_existing" };
      /** The revision that was made from the file; it need not be the current one. */
      readonly matchedSourceRevisionId: string;
    }
  | {
      readonly duplicate:
        | { kind: "none"; reused: false; resolution: "created" }
        | { kind: "canonical"; reused: false; resolution: "create_copy" }
        | { kind: "namesake"; reused: false; resolution: "update_existing" };
      readonly characterBook: StoredBook | null;
    }
);

const referenceOf = (match: RevisionMatch | null): RevisionReference | null =>
  match && { entityId: match.entityId, revisionId: match.revisionId };

/** By what a card is found again. */
export interface ImportMarks {
  readonly originalHash?: string;
  readonly canonicalHash?: string;
  readonly name?: string;
}

export function findImportDuplicates(
  { characters }: Shelves,
  ownerScope: string,
  { originalHash, canonicalHash, name = "" }: ImportMarks,
): ImportDuplicates {
  const owner = requiredString(ownerScope, "ownerScope");
  const { rows } = characters;
  const [namesake] = namesakesOf(characters, owner, name);
  if (originalHash !== undefined && !/^[0-9a-f]{64}$/.test(originalHash))
    throw new TypeError("originalHash must be a SHA-256 digest");
  if (canonicalHash !== undefined && !/^sha256:[0-9a-f]{64}$/.test(canonicalHash))
    throw new TypeError("canonicalHash must be a SHA-256 content hash");
  return {
    exact: originalHash ? referenceOf(rows.findByHash(owner, "original_hash", originalHash)) : null,
    canonical: canonicalHash ? referenceOf(rows.findByHash(owner, "canonical_hash", canonicalHash)) : null,
    namesake: namesake ? { entityId: namesake.id, revisionId: namesake.currentRevisionId } : null,
  };
}

const RESOLUTIONS: readonly unknown[] = [undefined, "create_copy", "update_existing"];

/**
 * Stores the card, its book and its file together or not at all. The transaction takes the write lock before it
 * looks for the same file, so an import by another process cannot come between the look and the insert.
 */
export function importCharacter(shelves: Shelves, input: ImportInput): CharacterImportResult {
  const { characters } = shelves;
  const { ownerScope, character, file } = input;
  if (!RESOLUTIONS.includes(input.duplicateResolution))
    throw codedError("IMPORT_DUPLICATE_RESOLUTION_INVALID", "Unsupported duplicate import resolution");
  if (character.originalHash !== file.hash)
    throw codedError("IMPORT_SOURCE_INVALID", "Imported character source does not match its original asset");
  const draft = { ...character, ownerScope: requiredString(ownerScope, "ownerScope"), assets: [file] };
  return characters.writeWithAssets(draft, () => {
    const exact = characters.rows.findByHash(draft.ownerScope, "original_hash", file.hash);
    if (input.duplicateResolution === "update_existing") {
      const [namesake] = namesakesOf(characters, draft.ownerScope, draft.displayName);
      // A file stands for one revision alone, which may be another character's.
      const next = exact ? { ...draft, originalHash: null } : draft;
      if (namesake) return updateCharacter(shelves, next, namesake.id, input);
    }
    return exact ? reuseCharacter(shelves, draft, exact, input) : addCharacter(shelves, draft, input);
  });
}

function reuseCharacter(
  { characters }: Shelves,
  draft: Draft,
  match: RevisionMatch,
  input: ImportInput,
): CharacterImportResult {
  const { rows } = characters;
  input.assertCanCommit?.();
  rows.linkAssets(draft.ownerScope, match.revisionId, draft.assets);
  // Else the import would succeed with a character that no list shows.
  if (match.isArchived) rows.unarchive(draft.ownerScope, match.entityId);
  return {
    ...currentOf(characters, draft, match),
    matchedSourceRevisionId: match.revisionId,
    duplicate: { kind: "exact", reused: true, resolution: "reuse_existing" },
  };
}

function updateCharacter(
  { characters, worldBooks }: Shelves,
  draft: Draft,
  entityId: string,
  input: ImportInput,
): CharacterImportResult {
  input.assertCanCommit?.();
  const characterBook =
    input.book && storeBook(worldBooks, { ...input.book, ownerScope: draft.ownerScope, assets: [] });
  const updated = characters.insertNewest(draft, entityId, characterBook?.revisionId ?? null);
  return {
    ...currentOf(characters, draft, updated),
    characterBook,
    duplicate: { kind: "namesake", reused: false, resolution: "update_existing" },
  };
}

function addCharacter(
  { characters, worldBooks }: Shelves,
  draft: Draft,
  input: ImportInput,
): CharacterImportResult {
  const equal = characters.rows.findByHash(draft.ownerScope, "canonical_hash", draft.canonicalHash);
  if (equal && input.duplicateResolution !== "create_copy") {
    throw codedError("IMPORT_DUPLICATE_RESOLUTION_REQUIRED", "An equivalent character already exists", {
      existingEntityId: equal.entityId,
      existingRevisionId: equal.revisionId,
    });
  }
  input.assertCanCommit?.();
  const characterBook =
    input.book && storeBook(worldBooks, { ...input.book, ownerScope: draft.ownerScope, assets: [] });
  const added = characters.insertFirst(draft, characterBook?.revisionId);
  return {
    ...currentOf(characters, draft, added),
    characterBook,
    duplicate: equal
      ? { kind: "canonical", reused: false, resolution: "create_copy" }
      : { kind: "none", reused: false, resolution: "created" },
  };
}

/** Cards that carry the same book share it, unless it was archived. */
function storeBook(worldBooks: Shelves["worldBooks"], book: Draft): StoredBook {
  const equal = worldBooks.rows.findByHash(book.ownerScope, "revision_hash", book.revisionHash);
  if (equal && !equal.isArchived)
    return { entityId: equal.entityId, revisionId: equal.revisionId, reused: true };
  return { ...worldBooks.insertFirst(book), reused: false };
}

function currentOf(
  characters: Shelves["characters"],
  { ownerScope }: Draft,
  { entityId }: RevisionReference,
): { entity: LibraryEntity; revision: RevisionOutline } {
  const entity = characters.get(ownerScope, entityId);
  const head = entity && characters.rows.head(ownerScope, entity.currentRevisionId);
  if (!head) throw codedError("IMPORT_REPOSITORY_PROTOCOL", "Exact import duplicate has no current revision");
  const {
    id,
    display_name: displayName,
    revision_number: revisionNumber,
    canonical_hash: contentHash,
  } = head;
  return { entity, revision: { id, characterId: entityId, displayName, revisionNumber, contentHash } };
}
