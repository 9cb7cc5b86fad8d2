/*
 * Gives export failures a fixed set of codes and sentences. One table supplies both the
 * `ExportCode` type and the default messages; the other helpers recognise errors by code or reduce
 * foreign ones to a code that may be shown.
 */
import { codeOf } from "../file-access/index.ts";
import { codedError } from "../limits/index.ts";

/**
 * A new key here also becomes a code that `exportError` accepts.
 */
const SENTENCES = {
  EXPORT_BROKER_FAILURE: "Destination broker failed",
  EXPORT_BROKER_PROTOCOL: "Invalid broker request",
  EXPORT_BROKER_TIMEOUT: "Destination broker request timed out",
  EXPORT_CLOSE_FAILED: "Destination broker cleanup failed",
  EXPORT_CLOSE_TIMEOUT: "Destination writer close timed out",
  EXPORT_COMMIT_IN_PROGRESS: "Export commit is already in progress",
  EXPORT_COMMIT_OUTCOME_UNKNOWN: "Export commit outcome is not yet known",
  EXPORT_DESTINATION_BUSY: "Destination broker is busy",
  EXPORT_DESTINATION_CHANGED: "Export destination changed during approval",
  EXPORT_DESTINATION_CLOSED: "Destination broker is closed",
  EXPORT_DESTINATION_EXISTS: "Export destination already exists",
  EXPORT_DESTINATION_INVALID: "Export destination is invalid",
  EXPORT_DESTINATION_SYMLINK: "Symbolic-link export destinations are not allowed",
  EXPORT_DESTINATION_UNAUTHORIZED: "Export destination is not authorized",
  EXPORT_DISK_FULL: "Export destination has no space left",
  EXPORT_OVERWRITE_UNSUPPORTED: "Character export does not overwrite existing files",
  EXPORT_RELEASE_FAILED: "Export reservation could not be released",
  EXPORT_RESERVATION_CHANGED: "Export reservation identity changed",
  EXPORT_TOO_LARGE: "Character export exceeds the size limit",
  EXPORT_WRITE_CANCELLED: "Character export was cancelled",
  EXPORT_WRITE_FAILED: "Character export could not be written",
} as const;

type ExportCode = keyof typeof SENTENCES;

export function exportError(code: ExportCode, message: string = SENTENCES[code]): Error {
  return codedError(code, message);
}

/**
 * A function rather than a shared error, so that each failure gets its own stack trace.
 */
export const cancelled = () => exportError("EXPORT_WRITE_CANCELLED");
export const invalidReservation = () =>
  exportError("EXPORT_DESTINATION_INVALID", "Export reservation is invalid");
/**
 * Goes by the code and not by a class, which would not survive the way from the helper process.
 */
export const isOutcomeUnknown = (error: unknown) => codeOf(error) === "EXPORT_COMMIT_OUTCOME_UNKNOWN";

/** The system's own codes, as the helper process passes them on. */
export const isDiskFull = (error: unknown) => ["ENOSPC", "EDQUOT"].includes(codeOf(error));

/** Keeps nothing of a failure but a code of ours: the system's own errors name paths. */
export function stableError(
  error: unknown,
  fallback: ExportCode,
  message: string = SENTENCES[fallback],
): Error {
  // `ENOSPC` becomes `EXPORT_DISK_FULL`, `EACCES` becomes the fallback, and a code that starts
  // with `EXPORT_` or `IMPORT_` stays. The message does not follow a code that was kept, so
  // callers should tell cases apart by the code.
  const code = isDiskFull(error) ? "EXPORT_DISK_FULL" : codeOf(error);
  return codedError(/^(EXPORT|IMPORT)_/.test(code) ? code : fallback, message);
}

export function stableBrokerError(error: unknown, fallback: ExportCode = "EXPORT_BROKER_FAILURE"): Error {
  // One sentence serves all codes here, whatever the fallback.
  return stableError(error, fallback, "Destination broker operation failed");
}
