/*
 * Carries a failure of the versions as an error with one of a fixed set of codes, so callers can
 * tell cases apart without parsing text.
 */
import type { MessageParams } from "../../../shared/values/index.ts";

type VersionFailureCode =
  | "WORKSPACE_VERSION_BUSY"
  | "UNSAFE_VERSION_PATH"
  | "VERSION_PATH_OCCUPIED"
  | "FILE_IN_USE"
  | "FILE_CHANGED_SINCE"
  | "NOT_IN_VERSION"
  | "VERSION_SNAPSHOT_LIMIT_REACHED"
  | "VERSION_SNAPSHOT_CORRUPT"
  | "VERSION_RESTORE_ROLLBACK_FAILED"
  | "VERSION_HISTORY_DAMAGED"
  | "DISK_FULL"
  | "GIT_OPERATION_FAILED";

/** The page tells it by `code` and `params`; the message is for logs. */
export class VersionFailure extends Error {
  readonly code: VersionFailureCode;
  readonly params: MessageParams;

  constructor(code: VersionFailureCode, params: MessageParams = {}, cause?: unknown) {
    // Only the values of `params` go in, in their order: `FILE_IN_USE` with `{ file: "a.txt" }`
    // reads "FILE_IN_USE: a.txt", and without params the code stands alone.
    super([code, ...Object.values(params)].join(": "), { cause });
    this.name = "VersionFailure";
    this.code = code;
    this.params = params;
  }
}
