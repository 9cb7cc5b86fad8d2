import { errorCode, errorMessage } from "./records.ts";

/** Why something could not be stored or read back, as the page is told. */
export type StorageFailure = "DISK_FULL" | "STORAGE_UNAVAILABLE" | "STORAGE_DAMAGED";

/** The first match counts. Errors are told by their codes: their texts say "disk" for nearly everything. */
const FAILURES: readonly (readonly [RegExp, StorageFailure])[] = [
  [/^(DISK_FULL|ENOSPC|EDQUOT|EFBIG|SQLITE_FULL)$/, "DISK_FULL"],
  [/^SQLITE_(NOTADB|CORRUPT)/, "STORAGE_DAMAGED"],
  [/^(STORAGE_UNAVAILABLE$|SQLITE_(IOERR|READONLY|CANTOPEN|BUSY))/, "STORAGE_UNAVAILABLE"],
];

/** Null for an error that says nothing about the application's storage. */
export function storageFailureOf(error: unknown): StorageFailure | null {
  const code = errorCode(error);
  return FAILURES.find(([pattern]) => pattern.test(code))?.[1] ?? null;
}

/** A change of one of the application's own files that did not happen. The file is as it was. */
export class StorageError extends Error {
  readonly code: StorageFailure;

  constructor(file: string, cause: unknown) {
    super(`${file} cannot be written: ${errorMessage(cause)}`, { cause });
    this.code = storageFailureOf(cause) ?? "STORAGE_UNAVAILABLE";
  }
}
