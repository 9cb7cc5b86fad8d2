/*
 * Reads a card file into memory together with a fingerprint of the file it came from. A path is
 * first matched to a pinned root and its status taken, then the file is opened, compared with that
 * status, read in chunks and compared again. The order matters: checks made by path say nothing of
 * the opened file until the two identities agree. `read` owns the handle and closes it after
 * success and failure alike, so the inner steps just throw.
 */
import { createHash } from "node:crypto";
import { type BigIntStats, constants } from "node:fs";
import { type FileHandle, lstat, open, realpath } from "node:fs/promises";
import path from "node:path";
import {
  assertNotAborted,
  codeOf,
  type FileIdentity,
  identity,
  sameIdentity,
  settingWithin,
} from "../file-access/index.ts";
import { type CodedError, isCodedError, MAX_CHARACTER_SOURCE_BYTES } from "../limits/index.ts";
import { cancelled, importError } from "./errors.ts";
import { canonicalRoots, type LinkStatus, type PinnedRoot } from "./pinned-root.ts";
import { type CardMime, mimeOf } from "./prepared-card.ts";

/**
 * An abort is heard between chunks. If each read fills its chunk, a file of 150,000 bytes takes
 * three: 65,536, 65,536 and 18,928.
 */
const CHUNK_BYTES = 64 * 1024;
/**
 * Counts the first attempt too.
 */
const CLOSE_ATTEMPTS = 3;
/**
 * The default is also the top of the range, so the option serves to set a lower limit.
 */
const MAX_BYTES = { usual: MAX_CHARACTER_SOURCE_BYTES, least: 0, most: MAX_CHARACTER_SOURCE_BYTES };
// Without the last flag, a pipe that was swapped in would hold the open for good. Windows has neither.
const READ_ONLY = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/** Which file one read met, and what it held. */
export interface SourceFingerprint {
  readonly authorizedRoot: string;
  readonly canonicalPath: string;
  readonly identity: FileIdentity;
  readonly sha256: string;
}

export interface SourceSnapshot {
  readonly bytes: Buffer;
  readonly mime: CardMime;
  readonly fingerprint: SourceFingerprint;
}

export interface SourceAuthorityOptions {
  readonly roots: readonly string[];
  readonly maxBytes?: number;
  readonly fileSystem?: { readonly lstat: typeof lstat; readonly open: typeof open };
}

/**
 * What was learned by path, before the open; `before` is what the opened file must still match.
 */
interface AdmittedFile {
  readonly root: PinnedRoot;
  readonly canonicalPath: string;
  readonly before: BigIntStats;
}

/**
 * Equal bytes are not enough: the same content under another path or root does not match.
 */
export function fingerprintMatches(left: SourceFingerprint, right: SourceFingerprint): boolean {
  return (
    left.authorizedRoot === right.authorizedRoot &&
    left.canonicalPath === right.canonicalPath &&
    left.sha256 === right.sha256 &&
    sameIdentity(left.identity, right.identity)
  );
}

/**
 * Reads a card file whole, and only one under the folders that it was built with. There is no lock: each point
 * at which another process could swap the root or the file has its own test.
 */
export class CharacterSourceAuthority {
  readonly #roots: readonly PinnedRoot[];
  readonly #rootAliases: ReadonlySet<string>;
  readonly #maxBytes: number;
  readonly #open: typeof open;
  readonly #statusOf: LinkStatus;

  constructor({ roots, maxBytes, fileSystem = { lstat, open } }: SourceAuthorityOptions) {
    // Bigints keep device and inode numbers exact beyond 2^53. A failure becomes null, and each
    // caller decides which code that means.
    this.#statusOf = (target) => fileSystem.lstat(target, { bigint: true }).catch(() => null);
    this.#open = fileSystem.open;
    this.#roots = canonicalRoots(roots, this.#statusOf);
    // A root that was given as a link has two spellings, and a request for either must be known as
    // the root itself.
    this.#rootAliases = new Set([
      ...roots.map((root) => path.resolve(root)),
      ...this.#roots.map((root) => root.canonicalPath),
    ]);
    this.#maxBytes = settingWithin(maxBytes, MAX_BYTES);
  }

  /** `sourcePath` is absolute, or relative to a root. */
  async read(sourcePath: string, { signal }: { signal?: AbortSignal } = {}): Promise<SourceSnapshot> {
    assertNotAborted(signal, cancelled);
    const file = await this.#admit(sourcePath);
    // With `O_NOFOLLOW`, a link put in the file's place after admission fails to open with
    // `ELOOP`.
    const handle = await this.#open(file.canonicalPath, READ_ONLY).catch((error) => {
      throw importError(codeOf(error) === "ELOOP" ? "IMPORT_SOURCE_SYMLINK" : "IMPORT_SOURCE_UNAVAILABLE");
    });
    const snapshot = await this.#readOpened(handle, file, signal).catch(async (error) => {
      throw readFailure(error, await closeFailureOf(handle));
    });
    // A snapshot is handed out only after its handle has closed; otherwise the caller gets the
    // close failure instead.
    const closeFailure = await closeFailureOf(handle);
    if (closeFailure) throw closeFailure;
    return snapshot;
  }

  async #admit(sourcePath: string): Promise<AdmittedFile> {
    const { root, candidate } = await this.#resolve(sourcePath);
    const before = await this.#statusOf(candidate);
    if (!before) throw importError("IMPORT_SOURCE_UNAVAILABLE");
    if (before.isSymbolicLink()) throw importError("IMPORT_SOURCE_SYMLINK");
    if (!before.isFile()) throw importError("IMPORT_SOURCE_NOT_FILE");
    if (before.size > this.#maxBytes) throw importError("IMPORT_SOURCE_TOO_LARGE");
    // The folder was resolved once already. Resolving again and testing the result against the
    // root catches a folder that was replaced by a link in the meantime.
    const canonicalPath = await realpath(candidate).catch(() => null);
    if (!canonicalPath) throw importError("IMPORT_SOURCE_UNAVAILABLE");
    if (!(await root.contains(path.dirname(canonicalPath)))) throw importError("IMPORT_SOURCE_UNAUTHORIZED");
    await root.assertUnchanged();
    return { root, canonicalPath, before };
  }

  /** The last name stays unresolved, so that a link there is seen. */
  async #resolve(sourcePath: string): Promise<{ root: PinnedRoot; candidate: string }> {
    if (!sourcePath) throw importError("IMPORT_SOURCE_UNAUTHORIZED");
    // Without this test a root would be looked up by its parent folder, which is normally outside,
    // and be reported as unauthorized instead of not a file.
    if (this.#rootAliases.has(path.resolve(sourcePath))) throw importError("IMPORT_SOURCE_NOT_FILE");
    // The first root that contains the path's folder is taken, whether or not the file exists
    // there.
    for (const root of this.#roots) {
      await root.assertUnchanged();
      // An absolute path replaces the root here, and `..` may climb out of it; the containment
      // test below decides on both.
      const requested = path.resolve(root.canonicalPath, sourcePath);
      const folder = await realpath(path.dirname(requested)).catch(() => null);
      await root.assertUnchanged();
      if (folder && (await root.contains(folder)))
        return { root, candidate: path.join(folder, path.basename(requested)) };
    }
    throw importError("IMPORT_SOURCE_UNAUTHORIZED");
  }

  async #readOpened(
    handle: FileHandle,
    { root, canonicalPath, before }: AdmittedFile,
    signal: AbortSignal | undefined,
  ): Promise<SourceSnapshot> {
    assertNotAborted(signal, cancelled);
    await root.assertUnchanged();
    // Type and size are part of the identity, so what was admitted holds for the opened file.
    const opened = identity(await handle.stat({ bigint: true }));
    if (!sameIdentity(identity(before), opened))
      throw importError("IMPORT_SOURCE_CHANGED", "Import source changed during admission");
    // An empty file gives an empty buffer, skips the loop and gets the hash of no input.
    const bytes = Buffer.alloc(opened.size);
    const digest = createHash("sha256");
    for (let at = 0; at < bytes.length; ) {
      assertNotAborted(signal, cancelled);
      // A read may return less than it was asked for, so the position moves by `bytesRead`, not by
      // the chunk size.
      const { bytesRead } = await handle.read(bytes, at, Math.min(CHUNK_BYTES, bytes.length - at), at);
      // The file ended before the size it had when opened, so it was cut short.
      if (bytesRead === 0) throw importError("IMPORT_SOURCE_CHANGED");
      digest.update(bytes.subarray(at, at + bytesRead));
      at += bytesRead;
    }
    assertNotAborted(signal, cancelled);
    // A file that grew gives no short read, since no more than the first size was asked for; this
    // second status is what shows it.
    if (!sameIdentity(opened, identity(await handle.stat({ bigint: true }))))
      throw importError("IMPORT_SOURCE_CHANGED");
    await root.assertUnchanged();
    const sha256 = digest.digest("hex");
    return {
      bytes,
      mime: mimeOf(bytes),
      fingerprint: Object.freeze({
        authorizedRoot: root.canonicalPath,
        canonicalPath,
        identity: opened,
        sha256,
      }),
    };
  }
}

async function closeFailureOf(handle: FileHandle): Promise<CodedError | null> {
  // Ends only by a return. The failure is returned, not thrown, so that `read` can attach it to an
  // earlier error.
  for (let attempt = 1; ; attempt++) {
    try {
      await handle.close();
      return null;
    } catch (cause) {
      if (attempt === CLOSE_ATTEMPTS || !["EAGAIN", "EBUSY", "EINTR"].includes(codeOf(cause)))
        return Object.assign(importError("IMPORT_SOURCE_CLOSE_FAILED"), { cause });
    }
  }
}

/** A failure of the system itself, as of a drive that was pulled out, gets a code of ours. */
function readFailure(cause: unknown, closeFailure: CodedError | null): Error {
  // Errors of Node's file calls have a string `code` as well; their `syscall` field tells them
  // apart from ours.
  const isOurs = isCodedError(cause) && !("syscall" in cause);
  const error = isOurs ? cause : Object.assign(importError("IMPORT_SOURCE_UNAVAILABLE"), { cause });
  if (!closeFailure) return error;
  const cleanupError = { code: closeFailure.code, message: closeFailure.message };
  // The read failure keeps the lead with its code and message, and the close failure goes along as
  // `cleanupError`.
  return Object.assign(new Error(error.message, { cause }), { code: error.code, cleanupError });
}
