import { randomBytes } from "node:crypto";
import {
  closeSync,
  existsSync,
  fsyncSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  unlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { sha256Hex } from "../../base/index.ts";

type ReplacementState = "active" | "committed" | "cleanup_pending" | "rollback";

/** A finished replacement that keeps the earlier file until one of its operations decides. */
export interface BlobReplacement {
  readonly state: ReplacementState;
  readonly backupPath: string;
  /** Lets the earlier file go. False when it could not be removed; then it may be tried again. */
  commit(): boolean;
  commitCleanup(): boolean;
  /** Brings the earlier file back. */
  rollback(): boolean;
}

interface ReplaceTarget {
  pathFor(hash: string): string;
  verify(hash: string, expectedBytes: number): boolean;
}

type ReplacementErrorCode =
  "BLOB_HASH_MISMATCH" | "BLOB_TARGET_INVALID" | "BLOB_REPLACEMENT_INVALID" | "BLOB_ROLLBACK_FAILED";

function replacementError(code: ReplacementErrorCode, message: string, cause?: unknown): Error {
  return Object.assign(new Error(message, { cause }), { code });
}

export function beginAtomicReplace(store: ReplaceTarget, source: Uint8Array, hash: string): BlobReplacement {
  // A copy: the caller's buffer may change, the checked bytes must not.
  const bytes = Buffer.from(source);
  if (sha256Hex(bytes) !== hash)
    throw replacementError("BLOB_HASH_MISMATCH", "Blob replacement hash mismatch");
  const target = store.pathFor(hash);
  mkdirSync(path.dirname(target), { recursive: true });
  if (!lstatSync(target).isFile())
    throw replacementError("BLOB_TARGET_INVALID", "Blob replacement target is invalid");

  const suffix = `${process.pid}-${randomBytes(12).toString("hex")}`;
  const backupPath = `${target}.backup-${suffix}`;
  const temporary = `${target}.replace-${suffix}`;
  try {
    linkSync(target, backupPath);
    writeFlushed(temporary, bytes);
    renameSync(temporary, target);
    if (!store.verify(hash, bytes.length))
      throw replacementError("BLOB_REPLACEMENT_INVALID", "Blob replacement verification failed");
  } catch (error) {
    undo(target, backupPath, temporary);
    throw error;
  }
  return openReplacement(target, backupPath);
}

function writeFlushed(file: string, bytes: Uint8Array): void {
  const handle = openSync(file, "wx", 0o600);
  try {
    writeFileSync(handle, bytes);
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

function undo(target: string, backupPath: string, temporary: string): void {
  let failure: unknown;
  try {
    if (existsSync(backupPath)) restore(backupPath, target);
  } catch (error) {
    failure = error;
  }
  try {
    rmSync(temporary, { force: true });
  } catch {
    // The temporary is private to this attempt, nobody reads it.
  }
  if (failure) throw replacementError("BLOB_ROLLBACK_FAILED", "Blob replacement rollback failed", failure);
}

function restore(backupPath: string, target: string): void {
  renameSync(backupPath, target);
  // Renaming one link over another link of the same file leaves both names.
  rmSync(backupPath, { force: true });
}

function openReplacement(target: string, backupPath: string): BlobReplacement {
  let state: ReplacementState = "active";
  const isOpen = () => state === "active" || state === "cleanup_pending";
  const commit = (): boolean => {
    if (!isOpen()) return false;
    try {
      unlinkSync(backupPath);
      state = "committed";
    } catch {
      state = "cleanup_pending";
    }
    return state === "committed";
  };
  return Object.freeze({
    get state() {
      return state;
    },
    backupPath,
    commit,
    commitCleanup: commit,
    rollback(): boolean {
      if (!isOpen()) return false;
      restore(backupPath, target);
      state = "rollback";
      return true;
    },
  });
}
