/**
 * Defines the statuses of a task and the moves between them. A task that gets as far as
 * verification leaves it with one of the verification results, which can then only become
 * delivered; the table of moves also serves as the list of known statuses.
 */
export type TaskVerificationStatus = "verified" | "observed" | "unverified" | "blocked" | "not_required";

export type TaskLifecycleStatus =
  | "admitted"
  | "running"
  | "waiting_user"
  | "outcome_unknown"
  | "verifying"
  | TaskVerificationStatus
  | "delivered"
  | "failed"
  | "cancelled";

/** Where a task may go from each status. Staying in the same status is always allowed. */
export const TRANSITIONS: Readonly<Record<TaskLifecycleStatus, readonly TaskLifecycleStatus[]>> = {
  admitted: ["running", "waiting_user", "failed", "cancelled", "outcome_unknown"],
  running: ["waiting_user", "verifying", "failed", "cancelled", "outcome_unknown"],
  waiting_user: ["running", "failed", "cancelled"],
  outcome_unknown: ["running", "failed", "cancelled"],
  verifying: ["verified", "observed", "unverified", "blocked", "not_required", "failed", "outcome_unknown"],
  verified: ["delivered"],
  observed: ["delivered"],
  unverified: ["delivered"],
  blocked: ["delivered"],
  not_required: ["delivered"],
  delivered: [],
  failed: [],
  cancelled: [],
};

/**
 * These are the statuses with no way onward in TRANSITIONS; the two must be changed together.
 */
export const TERMINAL_STATUSES: readonly TaskLifecycleStatus[] = ["delivered", "failed", "cancelled"];

export const VERIFICATION_STATUSES: readonly TaskLifecycleStatus[] = [
  "verified",
  "observed",
  "unverified",
  "blocked",
  "not_required",
];

/**
 * Looks at own keys only, so an inherited name such as "toString" is not taken for a status.
 */
export function isTaskLifecycleStatus(status: string): status is TaskLifecycleStatus {
  return Object.hasOwn(TRANSITIONS, status);
}
