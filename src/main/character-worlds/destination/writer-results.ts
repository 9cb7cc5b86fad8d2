/*
 * Shapes what the destination writer hands back: the result of a finished write, the recovery hint
 * for a commit in doubt, and the errors of a close. Data from the broker is narrowed here to plain
 * checked values before a caller sees it. `recoveryOf` gives the hint in one form, which
 * `commitError` attaches to an error and `ReconcileOutcome` reuses as a type.
 */
import { listOf } from "../../../shared/values/index.ts";
import { codeOf } from "../file-access/index.ts";
import { exportError, stableError } from "./errors.ts";
import { type CommitResult, type DestinationReservation, isBareName } from "./protocol.ts";

/** Stands for one approved destination, for one write. */
export type DestinationCapability = string;

export interface ExportWriteResult {
  readonly bytes: number;
  readonly fileName: string;
  readonly publication: string;
  readonly atomicVisibility: boolean;
  readonly crashRecovery: string;
  readonly maintenanceWarnings: readonly string[];
}

export type ReconcileOutcome =
  | { status: "committed"; result: ExportWriteResult }
  | { status: "retryable_safe"; errorCode: string | null }
  | ({ status: "outcome_unknown" | "in_progress" } & ReturnType<typeof recoveryOf>);

/**
 * Checks the commit's fields at run time. A `commit.fileName` of "/home/x/a.json" is no bare name,
 * so the reservation's "a.json" is taken instead. Warnings that are not strings or exceed 128
 * characters are dropped, not shortened.
 */
export function writeResultOf(
  bytes: number,
  reservation: DestinationReservation,
  commit: CommitResult,
): ExportWriteResult {
  const { publication, crashRecovery } = commit;
  return Object.freeze({
    bytes,
    fileName: [commit.fileName, reservation.fileName].find(isBareName) ?? "character-card.json",
    publication: typeof publication === "string" ? publication : "trusted_broker_transaction",
    atomicVisibility: commit.atomicVisibility === true,
    crashRecovery: typeof crashRecovery === "string" ? crashRecovery : "broker_defined",
    maintenanceWarnings: listOf(commit.maintenanceWarnings).filter(
      (warning): warning is string => typeof warning === "string" && warning.length <= 128,
    ),
  });
}

export function recoveryOf(capability: DestinationCapability) {
  // `as const` keeps "reconcile" a literal type, on which `ReconcileOutcome` relies.
  return { capability, recovery: { action: "reconcile", capability } } as const;
}

export function commitError(
  code: "EXPORT_COMMIT_IN_PROGRESS" | "EXPORT_COMMIT_OUTCOME_UNKNOWN",
  capability: DestinationCapability,
): Error {
  return Object.assign(exportError(code), recoveryOf(capability));
}

export function closeOutcomeUnknown(unknown: readonly DestinationCapability[]): Error {
  // Sorts a copy, since the input is readonly. The nested errors, `failures` and
  // `unknownCapabilities` therefore share one order.
  const capabilities = [...unknown].sort();
  const errors = capabilities.map((capability) => commitError("EXPORT_COMMIT_OUTCOME_UNKNOWN", capability));
  return Object.assign(new AggregateError(errors, "Export commit outcome is not yet known"), {
    code: "EXPORT_CLOSE_OUTCOME_UNKNOWN",
    failures: errors.map(codeOf),
    unknownCapabilities: capabilities,
    recovery: { action: "reconcile", capabilities },
  });
}

export function closeFailed(failures: readonly unknown[]): Error {
  const message = "Destination writer cleanup failed";
  const errors = failures.map((failure) => stableError(failure, "EXPORT_CLOSE_FAILED", message));
  return Object.assign(new AggregateError(errors, message), {
    code: "EXPORT_CLOSE_FAILED",
    failures: errors.map(codeOf),
  });
}
