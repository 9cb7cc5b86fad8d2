/*
 * Joins the stores for characters, world books, personas, bindings and scenes over one database
 * and one blob store. Imports are handed this object itself, so they work on the same stores. What
 * is worked out here is descent: a character revision is traced back to the import it came from,
 * and that import supplies the portrait.
 */
import { textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { BlobStore, Db } from "../../store/index.ts";
import { SessionBindings } from "../binding/index.ts";
import { originalAssetOf } from "../plain-data/index.ts";
import { CharacterSceneMemoryService, GroupScenes } from "../scene/index.ts";
import { CharacterAssetLifecycle } from "./asset-lifecycle.ts";
import { WorldBookCheckpointStore } from "./checkpoint-store.ts";
import {
  type CharacterImportResult,
  findImportDuplicates,
  type ImportDuplicates,
  type ImportInput,
  type ImportMarks,
  importCharacter,
} from "./import-commit.ts";
import { CHARACTERS, PERSONAS, WORLD_BOOKS } from "./kinds.ts";
import type { CharacterRevision, PersonaRevision, WorldBookRevision } from "./records.ts";
import { RevisionStore } from "./revision-store.ts";

/** All that the feature stores, for each owner apart. Every call is synchronous. */
export class CharacterWorldsRepository {
  readonly db: Db;
  readonly blobs: BlobStore;
  readonly assetLifecycle: CharacterAssetLifecycle;
  readonly characters: RevisionStore<CharacterRevision>;
  readonly worldBooks: RevisionStore<WorldBookRevision>;
  readonly personas: RevisionStore<PersonaRevision>;
  readonly worldBookCheckpoints: WorldBookCheckpointStore;
  readonly bindings: SessionBindings;
  readonly scenes: GroupScenes;
  readonly sceneMemory: CharacterSceneMemoryService;

  /** Runs one batch of the sweep for orphaned blobs. */
  constructor({ db, blobs }: { readonly db: Db; readonly blobs: BlobStore }) {
    this.db = db;
    this.blobs = blobs;
    // Made before the three revision stores, which share it to prepare and write their files.
    this.assetLifecycle = new CharacterAssetLifecycle(db, blobs);
    this.characters = new RevisionStore(db, this.assetLifecycle, CHARACTERS);
    this.worldBooks = new RevisionStore(db, this.assetLifecycle, WORLD_BOOKS);
    this.personas = new RevisionStore(db, this.assetLifecycle, PERSONAS);
    this.worldBookCheckpoints = new WorldBookCheckpointStore(db);
    this.bindings = new SessionBindings(db);
    this.scenes = new GroupScenes(db);
    this.sceneMemory = new CharacterSceneMemoryService(db);
    try {
      this.assetLifecycle.reconcile();
    } catch (error) {
      // A failed sweep is only logged, so the library still opens; the next construction tries
      // again.
      getLogger("character-worlds").warn("the sweep for orphaned blobs failed: %s", errorMessage(error));
    }
  }

  /** What `importCharacter` would find. */
  findImportDuplicates(ownerScope: string, marks: ImportMarks): ImportDuplicates {
    return findImportDuplicates(this, ownerScope, marks);
  }

  importCharacter(input: ImportInput): CharacterImportResult {
    return importCharacter(this, input);
  }

  /** The imported revision that this one is, or was edited, restored or copied from; null when there is none. */
  importedRevisionOf(revision: CharacterRevision): CharacterRevision | null {
    // Say r1 was imported, r2 and r3 are edits of it, and r4 is a copy whose source names r3. From
    // r4 the walk goes to r3, passes over r3 and r2, and loads r1, which is the answer.
    const { source, ownerScope, parentRevisionId } = revision;
    if (source.kind === "imported") return revision;
    // The revision named in the source goes before the parent, because the parent only tells what
    // came earlier in the same entity, not where the content was taken from.
    const taken = textOf(source.restoredFromRevisionId ?? source.duplicatedFromRevisionId);
    const before = this.#beforeEdits(ownerScope, taken || parentRevisionId);
    return before && this.importedRevisionOf(before);
  }

  /** Where the page gets the picture that the character's card came in. */
  portraitOf(revision: CharacterRevision): string | null {
    // Without an import behind it, the revision's own source and assets are searched.
    const { source, cardAssets } = this.importedRevisionOf(revision) ?? revision;
    const file = originalAssetOf(source, cardAssets);
    // A file with no MIME, or one that is not an image, gives null.
    return file?.mime?.startsWith("image/") ? `app-blob://${file.hash}?t=${file.mime}` : null;
  }

  /** The edits may be megabytes each, so they are passed over without being unpacked. */
  #beforeEdits(ownerScope: string, revisionId: string | null): CharacterRevision | null {
    const { rows } = this.characters;
    let head = revisionId ? rows.head(ownerScope, revisionId) : undefined;
    // Stops at the first revision that is not an edit, or at an edit without a parent. A parent
    // that is not found ends the walk with null.
    while (head?.source_kind === "edited" && head.parent_revision_id)
      head = rows.head(ownerScope, head.parent_revision_id);
    // Only the revision where the walk stops is loaded whole, and this throws when its content
    // cannot be unpacked.
    return head ? this.characters.getRevision(ownerScope, head.id) : null;
  }
}
