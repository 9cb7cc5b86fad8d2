import { createHash, type Hash } from "node:crypto";
import {
  type BigIntStats,
  closeSync,
  constants,
  existsSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { discard, sha256Hex } from "../../base/index.ts";
import { type BlobReplacement, beginAtomicReplace } from "./atomic-replace.ts";
import { isBlobHash } from "./blob-reference.ts";

const READ_CHUNK_BYTES = 64 * 1024;

/**
 * Files named by the SHA-256 of their content, so the same content is kept once, whoever stores it. Several
 * processes may work on one tree. Who still needs a file is written in the message database, not here.
 *
 * The names of temporary files are read by the maintenance that cleans up after a crash.
 */
export class BlobStore {
  readonly baseDir: string;

  constructor(baseDir: string) {
    this.baseDir = baseDir;
  }

  static hash(bytes: Uint8Array): string {
    return sha256Hex(bytes);
  }

  /** Refuses whatever is no hash: the path may be removed, and must not lead out of the tree. */
  pathFor(hash: string): string {
    if (!isBlobHash(hash)) throw new Error(`${JSON.stringify(hash)} is no blob hash`);
    return path.join(this.baseDir, hash.slice(0, 2), hash);
  }

  exists(hash: string): boolean {
    return isBlobHash(hash) && existsSync(this.pathFor(hash));
  }

  /** Stores the content unless it is there. A given hash is trusted to be the content's own. */
  write(bytes: Uint8Array, hash: string = BlobStore.hash(bytes)): { hash: string; bytes: number } {
    const target = this.pathFor(hash);
    if (!existsSync(target) || isCutShort(target, bytes, hash)) {
      mkdirSync(path.dirname(target), { recursive: true });
      const temporary = `${target}.tmp-${process.pid}-${bytes.length}`;
      try {
        writeFileSync(temporary, bytes);
        renameSync(temporary, target);
      } catch (error) {
        discard(temporary);
        throw error;
      }
    }
    return { hash, bytes: bytes.length };
  }

  read(hash: string): Buffer | null {
    try {
      return readFileSync(this.pathFor(hash));
    } catch {
      return null;
    }
  }

  remove(hash: string): void {
    if (isBlobHash(hash)) discard(this.pathFor(hash));
  }

  /** Whether the file is a regular one, of the expected size, with exactly the content that its name says. */
  verify(hash: string, expectedBytes?: number | null): boolean {
    try {
      const target = this.pathFor(hash);
      const found = lstatSync(target, { bigint: true });
      if (!found.isFile()) return false;
      if (Number.isSafeInteger(expectedBytes) && found.size !== BigInt(Number(expectedBytes))) return false;
      return hashUnchangedFile(target, found) === hash;
    } catch {
      return false;
    }
  }

  /** Rewrites an existing, damaged file; the answer takes the old one back or lets it go. */
  beginAtomicReplace(bytes: Uint8Array, hash: string = BlobStore.hash(bytes)): BlobReplacement {
    return beginAtomicReplace(this, bytes, hash);
  }
}

/** A power cut may leave a renamed file without its content; storing that content again is the cure. */
function isCutShort(target: string, bytes: Uint8Array, hash: string): boolean {
  const found = lstatSync(target);
  return found.isFile() && found.size !== bytes.length && BlobStore.hash(bytes) === hash;
}

/** The digest of a file that is still the one that `expected` describes, or null. */
function hashUnchangedFile(target: string, expected: BigIntStats): string | null {
  // Windows has no flag against following links.
  const file = openSync(target, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const opened = fstatSync(file, { bigint: true });
    const same = opened.dev === expected.dev && opened.ino === expected.ino && opened.size === expected.size;
    if (!opened.isFile() || !same) return null;
    const digest = createHash("sha256");
    return readInto(digest, file) === Number(expected.size) ? digest.digest("hex") : null;
  } finally {
    closeSync(file);
  }
}

function readInto(digest: Hash, file: number): number {
  const chunk = Buffer.allocUnsafe(READ_CHUNK_BYTES);
  let total = 0;
  for (;;) {
    const length = readSync(file, chunk, 0, chunk.length, null);
    if (length === 0) return total;
    digest.update(chunk.subarray(0, length));
    total += length;
  }
}
