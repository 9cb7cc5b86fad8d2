import type { AuthoringKind, RevisionSummary } from "../../../shared/channels/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import type { BlobStore } from "../../store/index.ts";
import type { AssetInput, LibraryEntity, Revision, RevisionStore } from "../library/index.ts";
import { readAsset } from "../library/index.ts";
import { codedError, FEATURE_DISABLED } from "../limits/index.ts";
import { type AssetDescriptor, isoTime, type RevisionSource } from "../plain-data/index.ts";

const HISTORY_DEFAULT_LIMIT = 50;
const HISTORY_MAX_LIMIT = 200;
const CREATED = { kind: "created", format: "tovix", container: "json" };

/** What differs between the kinds of library entries. */
export interface AuthoredKind<Stored> {
  readonly name: AuthoringKind;
  /** Begins the codes of its errors. */
  readonly code: string;
  readonly store: RevisionStore<Stored>;
  entityIdOf(revision: Stored): string;
  assetsOf(revision: Stored): readonly AssetDescriptor[];
  /** For a kind that its store takes unchecked. Appends the keys that it left out to `dropped`. */
  normalize?(canonical: unknown, dropped: string[]): unknown;
  /** The book revision that a copy of this revision keeps. */
  pinOf?(revision: Stored): string | null;
}

export interface AuthoringSetting {
  readonly blobs: BlobStore;
  readonly isWritable: boolean;
  /** Throws unless the caller's claim is the owner of this moment. */
  assertOwner(claimed: string): void;
}

export interface NewEntry {
  readonly ownerScope: string;
  readonly canonical: unknown;
  readonly assets?: readonly AssetInput[];
  readonly source?: RevisionSource;
}

interface EntryRequest {
  readonly ownerScope: string;
  readonly entityId: string;
}

interface BasedRequest extends EntryRequest {
  /** Refused with the kind's conflict code unless this is the current revision. */
  readonly expectedBaseRevisionId: string;
}

interface RestoreRequest {
  readonly revisionId: string;
  readonly changes?: object;
  readonly source?: RevisionSource;
}

/** Creates and changes the entries of one kind. Every change is a new revision, and every failure a coded error. */
export class KindAuthoring<Stored extends Revision<object>> {
  readonly #kind: AuthoredKind<Stored>;
  readonly #setting: AuthoringSetting;

  constructor(kind: AuthoredKind<Stored>, setting: AuthoringSetting) {
    this.#kind = kind;
    this.#setting = setting;
  }

  create(entry: NewEntry) {
    this.#assertMayWrite(entry);
    const { canonical, report } = this.#normalize(entry.canonical);
    return { ok: true as const, ...this.#kind.store.create({ ...entry, canonical }), ...report };
  }

  /** Replaces the whole content. Without a source, content that equals the base writes nothing. */
  edit(request: NewEntry & BasedRequest) {
    this.#assertMayWrite(request);
    const ids = { entityId: this.#entityId(request), baseRevisionId: this.#baseId(request) };
    const { canonical, report } = this.#normalize(request.canonical);
    const revision = this.#kind.store.createRevision({ ...request, ...ids, canonical });
    return { ok: true as const, revision, ...report };
  }

  /** Replaces only the top-level fields that are given, for a writer who has not seen the others. */
  amend(request: NewEntry & BasedRequest & { readonly canonical: object }) {
    this.#assertMayWrite(request);
    const base = this.#kind.store.getRevision(request.ownerScope, this.#baseId(request));
    if (base) return this.edit({ ...request, canonical: { ...base.canonical, ...request.canonical } });
    const { currentRevisionId } = this.#entity(request);
    throw codedError(`${this.#kind.code}_REVISION_CONFLICT`, "The base revision is unknown", {
      currentRevisionId,
    });
  }

  /** The newest first, without their content. Also for a kind that cannot be written. */
  history(request: EntryRequest & { readonly limit?: number | undefined }) {
    this.#setting.assertOwner(request.ownerScope);
    const { id } = this.#entity(request);
    const limit = Math.min(
      Math.max(Math.trunc(request.limit || HISTORY_DEFAULT_LIMIT), 1),
      HISTORY_MAX_LIMIT,
    );
    const revisions: RevisionSummary[] = this.#kind.store.rows
      .history(request.ownerScope, id, limit)
      .map((row) => ({ ...row, createdAt: isoTime(row.createdAt) }));
    return { ok: true as const, revisions };
  }

  /** The content of an earlier revision becomes the newest one, but for the top-level fields that are given. */
  restore(request: BasedRequest & RestoreRequest) {
    this.#assertMayWrite(request);
    const entity = this.#entity(request);
    const revisionId = this.#required(request.revisionId, "revisionId", "REVISION_NOT_FOUND");
    const baseRevisionId = this.#baseId(request);
    const { changes = {}, source = CREATED } = request;
    const content = this.#contentOf(this.#revision(entity, revisionId));
    const { canonical, report } =
      Object.keys(changes).length > 0
        ? this.#normalize({ ...content.canonical, ...changes })
        : { canonical: content.canonical, report: {} };
    const revision = this.#kind.store.createRevision({
      ...{ ...content, canonical, baseRevisionId, entityId: entity.id },
      source: { ...source, restoredFromRevisionId: revisionId },
    });
    return { ok: true as const, revision, ...report };
  }

  duplicate(request: EntryRequest) {
    this.#assertMayWrite(request);
    const entity = this.#entity(request);
    const current = this.#revision(entity, entity.currentRevisionId);
    const content = this.#contentOf(current);
    const copy = this.#kind.store.create({
      ...content,
      canonical: { ...content.canonical, name: this.#freeName(entity) },
      source: { ...CREATED, duplicatedFromEntityId: entity.id, duplicatedFromRevisionId: current.id },
      characterBookRevisionId: this.#kind.pinOf?.(current) ?? null,
    });
    return { ok: true as const, ...copy };
  }

  /** Neither the user nor the agent could tell two of one name apart. A number reads the same in every language. */
  #freeName({ ownerScope, displayName }: LibraryEntity): string {
    const taken = new Set(this.#kind.store.list(ownerScope).map((entity) => entity.displayName));
    for (let number = 2; ; number += 1) {
      const name = `${displayName} (${number})`;
      if (!taken.has(name)) return name;
    }
  }

  archive(request: EntryRequest) {
    this.#assertMayWrite(request);
    const entity = this.#entity(request);
    return { ok: true as const, entity: this.#kind.store.archive(entity.ownerScope, entity.id) ?? entity };
  }

  unarchive(request: EntryRequest) {
    this.#assertMayWrite(request);
    const { ownerScope, id } = this.#entity(request);
    this.#kind.store.rows.unarchive(ownerScope, id);
    return { ok: true as const, entity: this.#entity(request) };
  }

  /** Archives an entry that nothing refers to. No row and no file is removed. */
  delete(request: EntryRequest) {
    this.#assertMayWrite(request);
    const { id, ownerScope } = this.#entity(request);
    const references = this.#kind.store.rows.references(ownerScope, id);
    if (references.length > 0) {
      const message = `${this.#kind.name} is still referenced and cannot be hard-deleted`;
      throw codedError("CHARACTER_ENTITY_IN_USE", message, { references });
    }
    return { ...this.archive(request), entityId: id, archived: true, hardDelete: "deferred_gc" };
  }

  #assertMayWrite({ ownerScope }: { readonly ownerScope: string }): void {
    if (!this.#setting.isWritable) throw codedError(FEATURE_DISABLED, "Only character cards are supported");
    this.#setting.assertOwner(ownerScope);
  }

  #normalize(given: unknown): { canonical: unknown; report: { droppedExecutableKeys?: string[] } } {
    const dropped: string[] = [];
    const canonical = this.#kind.normalize?.(given, dropped) ?? given;
    return { canonical, report: dropped.length > 0 ? { droppedExecutableKeys: dropped } : {} };
  }

  #entity(request: EntryRequest): LibraryEntity {
    const { store, code, name } = this.#kind;
    const entity = store.get(request.ownerScope, this.#entityId(request));
    if (!entity) throw codedError(`${code}_NOT_FOUND`, `${name} not found`);
    return entity;
  }

  #revision(entity: LibraryEntity, revisionId: string): Stored {
    const { store, code, name, entityIdOf } = this.#kind;
    const revision = store.getRevision(entity.ownerScope, revisionId);
    if (!revision || entityIdOf(revision) !== entity.id)
      throw codedError(`${code}_REVISION_NOT_FOUND`, `${name} revision was not found`);
    return revision;
  }

  /** As stored, not normalized again, with the bytes of its assets. */
  #contentOf(revision: Stored) {
    const { blobs } = this.#setting;
    const assets = this.#kind
      .assetsOf(revision)
      .map((asset) => ({ ...asset, data: readAsset(blobs, asset) }));
    return { ownerScope: revision.ownerScope, canonical: revision.canonical, assets };
  }

  #entityId({ entityId }: EntryRequest): string {
    return this.#required(entityId, "entityId", "NOT_FOUND");
  }

  #baseId({ expectedBaseRevisionId }: BasedRequest): string {
    return this.#required(expectedBaseRevisionId, "expectedBaseRevisionId", "REVISION_CONFLICT");
  }

  #required(value: string, label: string, codeEnding: string): string {
    const id = textOf(value).trim();
    if (!id) throw codedError(`${this.#kind.code}_${codeEnding}`, `${label} is required`);
    return id;
  }
}
