import { randomUUID } from "node:crypto";
import {
  type Db,
  type EntityRow,
  type RevisionReference,
  type RevisionRow,
  RevisionRows,
} from "../../store/index.ts";
import { codedError } from "../limits/index.ts";
import { isoTime, type PreparedRevision, requiredString } from "../plain-data/index.ts";
import type { CharacterAssetLifecycle } from "./asset-lifecycle.ts";
import type { StoredKind } from "./kinds.ts";
import type { PreparedAsset } from "./prepared-assets.ts";
import type { EditInput, LibraryEntity, RevisionInput } from "./records.ts";

/** A revision that is checked, packed and hashed, and not yet written. */
export interface Draft extends PreparedRevision {
  readonly ownerScope: string;
  readonly assets: readonly PreparedAsset[];
}

const ownerOf = (ownerScope: string) => requiredString(ownerScope, "ownerScope");

/**
 * The entities of one kind. Another owner's are answered like missing ones. A revision is never changed: an edit adds
 * one and moves the entity's pointer, or moves the pointer back to an equal one. Nothing is deleted. Files are written
 * before a transaction opens.
 */
export class RevisionStore<Stored> {
  readonly rows: RevisionRows;
  readonly #db: Db;
  readonly #assets: CharacterAssetLifecycle;
  readonly #kind: StoredKind<Stored>;

  constructor(db: Db, assets: CharacterAssetLifecycle, kind: StoredKind<Stored>) {
    this.rows = new RevisionRows(db, kind.table);
    this.#db = db;
    this.#assets = assets;
    this.#kind = kind;
  }

  /** The last changed first. */
  list(ownerScope: string, { includeArchived = false } = {}): LibraryEntity[] {
    return this.rows.entities(ownerOf(ownerScope), includeArchived).map((row) => this.#entityOf(row));
  }

  get(ownerScope: string, entityId: string): LibraryEntity | null {
    const row = this.rows.entity(ownerOf(ownerScope), requiredString(entityId, "entityId"));
    return row ? this.#entityOf(row) : null;
  }

  /** Throws when the stored content cannot be unpacked. */
  getRevision(ownerScope: string, revisionId: string): Stored | null {
    const row = this.rows.revision(ownerOf(ownerScope), requiredString(revisionId, "revisionId"));
    return row ? this.#kind.revisionOf(row, this.rows.assets(row.owner_scope, row.id)) : null;
  }

  /** An entity with its current revision. */
  getCurrent(ownerScope: string, entityId: string): { entity: LibraryEntity; revision: Stored } | null {
    const entity = this.get(ownerScope, entityId);
    const revision = entity && this.getRevision(ownerScope, entity.currentRevisionId);
    return entity && revision ? { entity, revision } : null;
  }

  /** Looks for no duplicate: the same content twice gives two entities. */
  create(input: RevisionInput & { readonly characterBookRevisionId?: string | null }) {
    const draft = this.draft(input, "created");
    return this.writeWithAssets(draft, () => {
      const { entityId } = this.insertFirst(draft, input.characterBookRevisionId ?? null);
      return this.#found(this.getCurrent(draft.ownerScope, entityId));
    });
  }

  /** Answers the revision that is current afterwards. */
  createRevision(input: EditInput): Stored {
    const edit = {
      entityId: requiredString(input.entityId, "entityId"),
      revisionId: requiredString(input.baseRevisionId, "baseRevisionId"),
    };
    const draft = this.draft(input, "edited");
    // Saved without a change: a new revision would only lose the imported file and where it came from.
    const keepsBase = !input.source && draft.assets.length === 0;
    // The transaction looks again, since another process may write between the two.
    const apply = () => {
      const equalId = this.#findEqual(draft, edit, keepsBase);
      const revisionId = equalId ?? this.#insertNext(draft, edit);
      if (revisionId !== edit.revisionId)
        this.rows.makeCurrent(draft.ownerScope, { ...edit, revisionId }, draft.displayName);
      return this.#found(this.getRevision(draft.ownerScope, revisionId));
    };
    const needsFiles = this.#findEqual(draft, edit, keepsBase) === null;
    return needsFiles ? this.writeWithAssets(draft, apply) : this.#db.transaction(apply)();
  }

  /** Hides the entity from the list. It can still be read and edited. */
  archive(ownerScope: string, entityId: string): LibraryEntity | null {
    this.rows.archive(ownerOf(ownerScope), requiredString(entityId, "entityId"));
    return this.get(ownerScope, entityId);
  }

  draft({ ownerScope, canonical, source, assets = [] }: RevisionInput, kind: "created" | "edited"): Draft {
    const owner = ownerOf(ownerScope);
    const prepared = this.#assets.prepare(assets);
    return { ...this.#kind.prepare(canonical, source, kind, prepared), ownerScope: owner, assets: prepared };
  }

  /** Writes the draft's files, then runs `mutation` in a transaction; when that fails the new files go again. */
  writeWithAssets<Result>(draft: Draft, mutation: () => Result): Result {
    return this.#assets.writeForMutation(draft.assets, this.#db.transaction(mutation));
  }

  /** A new entity with the draft as its first revision. Only inside a transaction. */
  insertFirst(draft: Draft, bookRevisionId: string | null = null): RevisionReference {
    const row = this.#insert(draft, {
      entity_id: randomUUID(),
      parent_revision_id: null,
      revision_number: 1,
      character_book_revision_id: bookRevisionId,
    });
    this.rows.insertEntity(row);
    return { entityId: row.entity_id, revisionId: row.id };
  }

  /** The draft as the entity's next revision, whichever it has now. Only inside a transaction. */
  insertNewest(draft: Draft, entityId: string, bookRevisionId: string | null): RevisionReference {
    const { ownerScope, revisionHash } = draft;
    const entity = this.#found(this.rows.entity(ownerScope, entityId));
    const base = { entityId, revisionId: entity.current_revision_id };
    const revisionId =
      this.rows.revisionIdWithHash(ownerScope, entityId, revisionHash) ??
      this.#insertNext(draft, base, bookRevisionId);
    this.rows.makeCurrent(ownerScope, { entityId, revisionId }, draft.displayName);
    return { entityId, revisionId };
  }

  #entityOf(row: EntityRow): LibraryEntity {
    return {
      schemaVersion: this.#kind.schemaVersion,
      id: row.id,
      ownerScope: row.owner_scope,
      displayName: row.display_name,
      currentRevisionId: row.current_revision_id,
      createdAt: isoTime(row.created_at),
      updatedAt: isoTime(row.updated_at),
      archivedAt: isoTime(row.archived_at),
    };
  }

  /** Throws unless `base` is the current revision. */
  #findEqual(draft: Draft, base: RevisionReference, keepsBase: boolean): string | null {
    const { ownerScope } = draft;
    const currentRevisionId = this.#found(this.rows.entity(ownerScope, base.entityId)).current_revision_id;
    const { code, message } = this.#kind.names;
    if (currentRevisionId !== base.revisionId)
      throw codedError(`${code}_REVISION_CONFLICT`, `${message} revision is stale`, { currentRevisionId });
    if (keepsBase && this.rows.head(ownerScope, base.revisionId)?.canonical_hash === draft.canonicalHash)
      return base.revisionId;
    return this.rows.revisionIdWithHash(ownerScope, base.entityId, draft.revisionHash);
  }

  /** Without a book of its own it keeps that of the revision before it. */
  #insertNext(
    draft: Draft,
    { entityId, revisionId }: RevisionReference,
    bookRevisionId: string | null = null,
  ): string {
    const base = this.rows.head(draft.ownerScope, revisionId);
    return this.#insert(draft, {
      entity_id: entityId,
      parent_revision_id: revisionId,
      revision_number: this.rows.nextNumber(draft.ownerScope, entityId),
      character_book_revision_id: bookRevisionId ?? base?.character_book_revision_id ?? null,
    }).id;
  }

  #insert(draft: Draft, place: RevisionPlace): RevisionRow {
    const row: RevisionRow = {
      ...place,
      id: randomUUID(),
      owner_scope: draft.ownerScope,
      display_name: draft.displayName,
      source_kind: draft.source.kind,
      source_format: draft.source.format,
      source_container: draft.source.container,
      canonical_json: draft.canonicalJson,
      source_json: draft.sourceJson,
      canonical_hash: draft.canonicalHash,
      original_hash: draft.originalHash,
      revision_hash: draft.revisionHash,
      created_at: Date.now(),
    };
    this.rows.insertRevision(row);
    this.rows.linkAssets(draft.ownerScope, row.id, draft.assets);
    return row;
  }

  #found<Found>(found: Found | null | undefined): Found {
    const { code, message } = this.#kind.names;
    if (!found) throw codedError(`${code}_NOT_FOUND`, `${message} not found`);
    return found;
  }
}

type RevisionPlace = Pick<
  RevisionRow,
  "entity_id" | "parent_revision_id" | "revision_number" | "character_book_revision_id"
>;
