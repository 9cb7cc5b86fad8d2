import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  lstatSync,
  openSync,
  unlinkSync,
  writeSync,
} from "node:fs";
import {
  codeOf,
  identity,
  isToken,
  newToken,
  type ObjectIdentity,
  sameFilesystemObject,
} from "../file-access/index.ts";
import { MAX_CHARACTER_SOURCE_BYTES } from "../limits/index.ts";
import { exportError, invalidReservation, isDiskFull } from "./errors.ts";
import { validFileName } from "./protocol.ts";

const MAX_RESERVATIONS = 64;
const WRITE_PIECE_BYTES = 64 * 1024;
// Windows has no flag against following links.
const CREATE_ONLY = constants.O_RDWR | constants.O_CREAT | constants.O_EXCL | (constants.O_NOFOLLOW ?? 0);

interface ReservedFile {
  readonly id: string;
  /** The request that made it, for a parent that gave up before it had the answer. */
  readonly requestId: string;
  readonly fileName: string;
  readonly identity: ObjectIdentity;
  descriptor: number | null;
  /** Null before the first write. */
  bytes: number | null;
}

/** The files that the helper process has made in its working folder and not yet committed. */
export class ReservedFiles {
  readonly #files = new Map<string, ReservedFile>();
  #closing = false;

  /** The file is made under its final name: not every drive can link or rename without replacing. */
  reserve(fileName: unknown, requestId: string) {
    if (this.#closing || this.#files.size >= MAX_RESERVATIONS) throw exportError("EXPORT_DESTINATION_BUSY");
    if (!validFileName(fileName)) throw exportError("EXPORT_DESTINATION_INVALID");
    const file = { id: newToken(), requestId, fileName, bytes: null, ...create(fileName) };
    this.#files.set(file.id, file);
    return { reservationId: file.id, fileName, identity: file.identity };
  }

  write(id: unknown, bytes: unknown) {
    const file = this.#find(id);
    if (!(bytes instanceof Uint8Array) || bytes.length > MAX_CHARACTER_SOURCE_BYTES)
      throw exportError("EXPORT_TOO_LARGE");
    if (file.descriptor === null) throw invalidReservation();
    // Until this write is whole there is nothing to commit, whatever an earlier one wrote.
    file.bytes = null;
    ftruncateSync(file.descriptor, 0);
    for (let at = 0; at < bytes.length; ) {
      const written = writeSync(
        file.descriptor,
        bytes,
        at,
        Math.min(WRITE_PIECE_BYTES, bytes.length - at),
        at,
      );
      if (written === 0) throw exportError("EXPORT_WRITE_FAILED");
      at += written;
    }
    fsyncSync(file.descriptor);
    file.bytes = bytes.length;
    return { bytes: bytes.length };
  }

  commit(id: unknown) {
    const file = this.#find(id);
    if (file.bytes === null || file.descriptor === null) throw invalidReservation();
    assertUnchanged(identityOfDescriptor(file.descriptor), file);
    assertUnchanged(identityOfName(file.fileName), file);
    fsyncSync(file.descriptor);
    assertUnchanged(identityOfName(file.fileName), file);
    closeDescriptor(file);
    assertUnchanged(identityOfName(file.fileName), file);
    this.#files.delete(file.id);
    return {
      bytes: file.bytes,
      fileName: file.fileName,
      publication: "bound_directory_direct_reservation",
      atomicVisibility: false,
      crashRecovery: "create_only_partial_file_may_remain",
      reservationReleased: true,
      maintenanceWarnings: [],
    };
  }

  /** Removes the name only while it still refers to the reserved file. */
  release(id: unknown) {
    const file = this.#find(id);
    try {
      closeDescriptor(file);
      const answer = removeIfOurs(file);
      this.#files.delete(file.id);
      return { released: true, ...answer };
    } catch {
      throw exportError("EXPORT_RELEASE_FAILED");
    }
  }

  cancelRequest(requestId: string) {
    const file = [...this.#files.values()].find((reserved) => reserved.requestId === requestId);
    if (file) this.release(file.id);
    return { cancelled: file !== undefined };
  }

  /** Takes no further reservation and releases all. False when a file had to stay. */
  close(): boolean {
    this.#closing = true;
    for (const id of [...this.#files.keys()]) {
      try {
        this.release(id);
      } catch {
        // It stays in the table, which the answer tells.
      }
    }
    return this.#files.size === 0;
  }

  #find(id: unknown): ReservedFile {
    if (!isToken(id)) throw exportError("EXPORT_BROKER_PROTOCOL", "Invalid reservation handle");
    const file = this.#files.get(id);
    if (!file) throw invalidReservation();
    return file;
  }
}

function create(fileName: string): { descriptor: number; identity: ObjectIdentity } {
  let descriptor: number | null = null;
  try {
    descriptor = openSync(fileName, CREATE_ONLY, 0o600);
    return { descriptor, identity: identityOfDescriptor(descriptor) };
  } catch (error) {
    if (descriptor !== null) closeSync(descriptor);
    if (isDiskFull(error)) throw error;
    if (codeOf(error) === "ELOOP" || isLink(fileName)) throw exportError("EXPORT_DESTINATION_SYMLINK");
    throw exportError(
      codeOf(error) === "EEXIST" ? "EXPORT_DESTINATION_EXISTS" : "EXPORT_DESTINATION_UNAUTHORIZED",
    );
  }
}

function isLink(fileName: string): boolean {
  try {
    return lstatSync(fileName).isSymbolicLink();
  } catch {
    return false;
  }
}

const identityOfDescriptor = (descriptor: number) => identity(fstatSync(descriptor, { bigint: true }));

function identityOfName(fileName: string): ObjectIdentity | null {
  const status = lstatSync(fileName, { bigint: true, throwIfNoEntry: false });
  return status ? identity(status) : null;
}

function assertUnchanged(found: ObjectIdentity | null, file: ReservedFile): void {
  if (!found || !sameFilesystemObject(found, file.identity)) throw exportError("EXPORT_RESERVATION_CHANGED");
}

function closeDescriptor(file: ReservedFile): void {
  const { descriptor } = file;
  // A close that fails has freed the number all the same.
  file.descriptor = null;
  if (descriptor !== null) closeSync(descriptor);
}

function removeIfOurs(file: ReservedFile): { replacementPreserved?: boolean } {
  const found = identityOfName(file.fileName);
  if (!found || !sameFilesystemObject(found, file.identity)) return { replacementPreserved: found !== null };
  try {
    unlinkSync(file.fileName);
    return {};
  } catch (error) {
    if (codeOf(error) !== "ENOENT") throw error;
    return { replacementPreserved: false };
  }
}
