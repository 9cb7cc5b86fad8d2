import { type BlobReplacement, type BlobStore, cataloguedBytes, type Db } from "../../store/index.ts";
import { codedError } from "../limits/index.ts";
import { type BlobReconcileReport, BlobSweep, type SweepOptions } from "./blob-sweep.ts";
import { type PreparedAsset, prepareAssets } from "./prepared-assets.ts";

/** What one write has done to the blob files, so that it can be undone. */
interface FileChanges {
  readonly created: string[];
  readonly repairs: BlobReplacement[];
}

const corrupt = (what: string) => codedError("CHARACTER_BLOB_CORRUPT", `Character asset blob ${what}`);

/** Keeps the files of revisions' assets in step with the catalogue. Messages keep theirs in the same tree. */
export class CharacterAssetLifecycle {
  readonly #db: Db;
  readonly #blobs: BlobStore;
  /** Repairs whose backup file could not be removed yet. */
  readonly #pendingCleanups = new Set<BlobReplacement>();

  constructor(db: Db, blobs: BlobStore) {
    this.#db = db;
    this.#blobs = blobs;
  }

  prepare(assets: unknown): PreparedAsset[] {
    return prepareAssets(assets);
  }

  /** Gives every asset a sound file, then runs the synchronous `mutation`. When that throws, the files are as before. */
  writeForMutation<Result>(assets: readonly PreparedAsset[], mutation: () => Result): Result {
    this.#cleanUpBackups();
    const changes: FileChanges = { created: [], repairs: [] };
    let result: Result;
    try {
      for (const asset of new Map(assets.map((asset) => [asset.hash, asset])).values())
        this.#ensureFile(asset, changes);
      result = mutation();
    } catch (error) {
      this.#undo(changes);
      throw error;
    }
    for (const repair of changes.repairs) this.#pendingCleanups.add(repair);
    this.#cleanUpBackups();
    return result;
  }

  /** One bounded batch of the sweep for files that nobody holds. The next call goes on behind it. */
  reconcile(options: SweepOptions = {}): BlobReconcileReport {
    const completedReplacementCleanups = this.#cleanUpBackups();
    return {
      ...new BlobSweep(this.#db, this.#blobs, options).run(),
      completedReplacementCleanups,
      pendingReplacementCleanups: this.#pendingCleanups.size,
    };
  }

  #ensureFile({ hash, bytes, data }: PreparedAsset, changes: FileChanges): void {
    if (!this.#blobs.exists(hash)) {
      this.#blobs.write(data, hash);
      changes.created.push(hash);
    }
    if (this.#blobs.verify(hash, bytes)) return;
    if (!this.#blobs.exists(hash)) throw corrupt("is unavailable");
    try {
      changes.repairs.push(this.#blobs.beginAtomicReplace(data, hash));
    } catch (cause) {
      throw Object.assign(corrupt("could not be repaired"), { cause });
    }
  }

  #undo({ created, repairs }: FileChanges): void {
    let cause: unknown = null;
    for (const repair of [...repairs].reverse()) {
      try {
        repair.rollback();
      } catch (error) {
        cause = error;
      }
    }
    for (const hash of created) if (cataloguedBytes(this.#db, hash) === null) this.#blobs.remove(hash);
    if (cause) throw Object.assign(corrupt("rollback failed"), { cause });
  }

  /** Two attempts for each; answers how many are done. */
  #cleanUpBackups(): number {
    const before = this.#pendingCleanups.size;
    for (const repair of this.#pendingCleanups)
      if (repair.commitCleanup() || repair.commitCleanup()) this.#pendingCleanups.delete(repair);
    return before - this.#pendingCleanups.size;
  }
}
