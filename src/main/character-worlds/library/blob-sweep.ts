/*
 * Settles the files of the blob tree one by one, in key order. Each batch starts behind the cursor
 * kept in the database and sends each file through one examination, which picks a way to settle it
 * by kind, age and catalogue row. The report and the count of hashed bytes are shared by all steps
 * and never reset, so an instance serves one run. The cursor is stored when a batch stops early
 * and removed when the tree is done.
 */
import { lstatSync, readFileSync, renameSync, unlinkSync } from "node:fs";
import {
  type BlobStore,
  cataloguedBytes,
  type Db,
  readFlag,
  removeFlag,
  writeFlag,
} from "../../store/index.ts";
import { codeOf, settingWithin } from "../file-access/index.ts";
import {
  CHARACTER_BLOB_RECONCILE_CURSOR_KEY as CURSOR_KEY,
  DEFAULT_CHARACTER_ORPHAN_GRACE_MS,
  MAX_CHARACTER_RECONCILE_FILE_BYTES,
  MAX_CHARACTER_RECONCILE_FILES,
} from "../limits/index.ts";
import { sha256Hex } from "../plain-data/index.ts";
import { type BlobFile, blobFilesAfter } from "./blob-files.ts";

/**
 * The usual count is also the most, so an option can only make a batch smaller.
 */
const MAX_FILES = { usual: MAX_CHARACTER_RECONCILE_FILES, least: 1, most: MAX_CHARACTER_RECONCILE_FILES };
const GRACE_MS = { usual: DEFAULT_CHARACTER_ORPHAN_GRACE_MS, least: 0, most: Number.MAX_SAFE_INTEGER };
/** The sweep holds the main loop, so a batch also ends once it has hashed this much. */
const MAX_HASHED_BYTES = 64 * 1024 * 1024;

export interface SweepOptions {
  readonly maxFiles?: number;
  readonly graceMs?: number;
}

type TempIssue = "bytes_mismatch" | "hash_mismatch" | "filesystem_error";

const emptyReport = () => ({
  ...{ scanned: 0, skippedRecent: 0, skippedCataloged: 0, errors: 0 },
  ...{ removed: 0, removedHashes: [] as string[] },
  ...{ removedTemps: 0, recoveredTemps: 0, recoveredHashes: [] as string[] },
  ...{ preservedTemps: 0, tempIssues: [] as { hash: string; reason: TempIssue }[] },
  ...{ removedBackups: 0, preservedBackups: 0 },
  ...{ limitReached: false, cursor: null as string | null },
});

type SweepReport = ReturnType<typeof emptyReport>;

export type BlobReconcileReport = SweepReport & {
  readonly completedReplacementCleanups: number;
  readonly pendingReplacementCleanups: number;
};

/**
 * One batch over the blob tree. A file is written before its catalogue row, by this process or another, so a
 * young one is left alone and the catalogue is asked again right before a removal.
 */
export class BlobSweep {
  readonly #db: Db;
  readonly #blobs: BlobStore;
  readonly #maxFiles: number;
  /**
   * Fixed once for the batch. With a clock of 1,000,000 and a grace of 60,000 it is 940,000: a
   * file changed at 940,000 is old enough, one changed at 940,001 is recent.
   */
  readonly #recentAfter: number;
  readonly #report = emptyReport();
  #hashedBytes = 0;

  constructor(db: Db, blobs: BlobStore, { maxFiles, graceMs }: SweepOptions) {
    this.#db = db;
    this.#blobs = blobs;
    this.#maxFiles = settingWithin(maxFiles, MAX_FILES);
    this.#recentAfter = Date.now() - settingWithin(graceMs, GRACE_MS);
  }

  run(): SweepReport {
    let cursor = readFlag(this.#db, CURSOR_KEY) ?? "";
    for (const file of blobFilesAfter(this.#blobs.baseDir, cursor)) {
      // Asked before the next file is examined, so the cursor still names the last finished one
      // and the waiting file opens the next batch. The last file may carry the hashed bytes past
      // their bound.
      if (this.#report.scanned >= this.#maxFiles || this.#hashedBytes >= MAX_HASHED_BYTES) {
        writeFlag(this.#db, CURSOR_KEY, cursor);
        return { ...this.#report, limitReached: true, cursor };
      }
      this.#examine(file);
      cursor = file.key;
    }
    // The next sweep then begins at the first shard again.
    removeFlag(this.#db, CURSOR_KEY);
    return this.#report;
  }

  #examine(file: BlobFile): void {
    const report = this.#report;
    report.scanned += 1;
    try {
      const status = lstatSync(file.path);
      if (!status.isFile()) return;
      const catalogued = cataloguedBytes(this.#db, file.hash);
      // A catalogued final file is counted here whatever its age; temps and backups go on to the
      // age test even when their hash has a row.
      if (file.kind === "final" && catalogued !== null) report.skippedCataloged += 1;
      else if (status.mtimeMs > this.#recentAfter) report.skippedRecent += 1;
      else if (file.kind === "final") this.#removeOrphan(file, status.size);
      else if (file.kind === "temp") this.#settleTemp(file, status.size, catalogued);
      else this.#settleBackup(file, catalogued);
    } catch (error) {
      // Another process may have moved or removed the file since the folder was listed.
      if (codeOf(error) === "ENOENT") return;
      report.errors += 1;
      if (file.kind === "temp") this.#preserveTemp(file, "filesystem_error");
      if (file.kind === "backup") report.preservedBackups += 1;
    }
  }

  /** A file whose content is not what its name says was not written by us, and stays. */
  #removeOrphan({ hash, path }: BlobFile, size: number): void {
    if (!this.#verifies(hash, size) || cataloguedBytes(this.#db, hash) !== null) return;
    unlinkSync(path);
    this.#report.removed += 1;
    this.#report.removedHashes.push(hash);
  }

  #settleTemp(file: BlobFile, size: number, catalogued: number | null): void {
    const isNeeded = catalogued !== null && !this.#blobs.exists(file.hash);
    const issue = isNeeded ? this.#issueOf(file, size, catalogued) : null;
    if (issue) {
      this.#preserveTemp(file, issue);
    } else if (isNeeded && !this.#blobs.exists(file.hash)) {
      // The second look matters because hashing takes time: if the final file has appeared
      // meanwhile, the temp is removed instead of renamed over it.
      renameSync(file.path, this.#blobs.pathFor(file.hash));
      this.#report.recoveredTemps += 1;
      this.#report.recoveredHashes.push(file.hash);
    } else {
      unlinkSync(file.path);
      this.#report.removedTemps += 1;
    }
  }

  #issueOf(temp: BlobFile, size: number, catalogued: number | null): TempIssue | null {
    // The sizes in the name, on disk and in the catalogue must agree before anything is read. A
    // temp named for 3 bytes that holds 2 is refused unhashed.
    if (temp.declaredBytes !== size || catalogued !== size || size > MAX_CHARACTER_RECONCILE_FILE_BYTES)
      return "bytes_mismatch";
    this.#hashedBytes += size;
    return sha256Hex(readFileSync(temp.path)) === temp.hash ? null : "hash_mismatch";
  }

  #settleBackup({ hash, path }: BlobFile, catalogued: number | null): void {
    // A backup goes only once the final file under the same hash is proved sound; until then it
    // may be the last good copy.
    if (catalogued === null || !this.#verifies(hash, catalogued)) {
      this.#report.preservedBackups += 1;
      return;
    }
    unlinkSync(path);
    this.#report.removedBackups += 1;
  }

  #verifies(hash: string, size: number): boolean {
    // Too large to hash in one go counts as unproved, so the callers leave the file where it is.
    if (size > MAX_CHARACTER_RECONCILE_FILE_BYTES) return false;
    this.#hashedBytes += size;
    return this.#blobs.verify(hash, size);
  }

  #preserveTemp({ hash }: BlobFile, reason: TempIssue): void {
    this.#report.preservedTemps += 1;
    this.#report.tempIssues.push({ hash, reason });
  }
}
