/*
 * Gives the import code one fixed sentence for each failure code and builds coded errors from that
 * table, so callers can branch on the code and leave the wording alone.
 */
import { type CodedError, codedError } from "../limits/index.ts";

/**
 * The keys are also the type that `importError` accepts, so a new failure needs its row here
 * before a caller of it compiles.
 */
const SENTENCES = {
  IMPORT_OWNER_MISMATCH: "Owner scope changed",
  IMPORT_OWNER_UNAVAILABLE: "Current owner scope is unavailable",
  IMPORT_PARSE_BUSY: "Character import worker is busy",
  IMPORT_PARSE_CANCELLED: "Character import was cancelled",
  IMPORT_PARSE_TIMEOUT: "Character import parsing timed out",
  IMPORT_PREVIEW_BUSY: "Import preview cache is busy",
  IMPORT_PREVIEW_EXPIRED: "Import preview expired",
  IMPORT_PREVIEW_IN_USE: "Import preview is already being committed",
  IMPORT_SERVICE_CLOSED: "Character import service is closed",
  IMPORT_SOURCE_CHANGED: "Import source changed during read",
  IMPORT_SOURCE_CLOSE_FAILED: "Import source could not be closed",
  IMPORT_SOURCE_NOT_FILE: "Import source must be a regular file",
  IMPORT_SOURCE_ROOT_CHANGED: "Import source authorization root changed",
  IMPORT_SOURCE_SYMLINK: "Symbolic-link import sources are not allowed",
  IMPORT_SOURCE_TOO_LARGE: "Import source exceeds the size limit",
  IMPORT_SOURCE_UNAUTHORIZED: "Import source is not authorized",
  IMPORT_SOURCE_UNAVAILABLE: "Import source is unavailable",
  IMPORT_WORKER_CLOSED: "Import worker is closed",
  IMPORT_WORKER_CRASH: "Character import worker failed",
  IMPORT_WORKER_PROTOCOL: "Character import worker returned an invalid message",
  IMPORT_WORKER_TERMINATION_FAILED: "Import worker termination was not confirmed",
} as const;

/**
 * A caller passes its own message only to be more exact, as the pool does for a worker that exited
 * early; the code stays the same.
 */
export function importError(code: keyof typeof SENTENCES, message: string = SENTENCES[code]): CodedError {
  return codedError(code, message);
}

/**
 * Passed around uncalled, so an error is built only when a cancellation happens.
 */
export const cancelled = () => importError("IMPORT_PARSE_CANCELLED");
