import type { TurnBinding } from "./binding-snapshot.ts";
import type { QueueRecoveryEnvelope } from "./queue-recovery-envelope.ts";

/** "direct" starts at once, "local" is answered without the engine, "queue" waits its place. */
export type TurnDelivery = "direct" | "local" | "queue";

/**
 * The life of a turn input. Only "admitted" can be claimed for dispatch, and nothing leads back to it, so a
 * turn reaches the engine at most once. "outcome_unknown" was being dispatched when the application died.
 */
export type TurnInputStatus =
  | "admitted"
  | "dispatching"
  | "promoted"
  | "accepted"
  | "outcome_unknown"
  | "completed"
  | "failed"
  | "interrupted"
  | "cancelled";

/** What the callers know of a turn, beside the two records that only the ledger writes. */
export type TurnMetadata = {
  readonly characterWorlds?: TurnBinding;
  readonly queueRecovery?: QueueRecoveryEnvelope;
  readonly [field: string]: unknown;
};

/** A user message that became a turn, as the ledger has it. Times are milliseconds since the epoch. */
export type TurnInput = {
  readonly sessionId: string;
  /** Rises by one for each message of the conversation. */
  readonly admittedSeq: number;
  readonly turnId: string;
  readonly delivery: TurnDelivery;
  readonly status: TurnInputStatus;
  readonly userText: string;
  readonly files: unknown[];
  readonly metadata: TurnMetadata;
  readonly createdAt: number;
  readonly dispatchAttemptId: string | null;
  readonly dispatchStartedAt: number | null;
  readonly acceptedAt: number | null;
  readonly promotedAt: number | null;
  readonly terminalAt: number | null;
  /** Tells a stalled turn from a failed one; both have the status "failed". */
  readonly terminalType: string | null;
  readonly errorCode: string | null;
  readonly ownerScope: string | null;
  readonly scheduledTaskRunId: string | null;
  readonly externalCommandId: string | null;
  readonly externalIdempotencyKey: string | null;
  readonly externalPayloadHash: string | null;
  readonly externalDesktopDeviceId: string | null;
  readonly externalMobileDeviceId: string | null;
  readonly taskCore: Readonly<Record<string, unknown>> | null;
  readonly taskCoreFingerprint: string | null;
};

/** The engine has the turn, or may have it. */
export const OUTCOME_UNKNOWN_TURN_STATUSES: readonly TurnInputStatus[] = [
  "dispatching",
  "outcome_unknown",
  "promoted",
  "accepted",
];

/** Where a turn can still be ended from. */
export const CLAIMABLE_TURN_STATUSES: readonly TurnInputStatus[] = [
  "admitted",
  ...OUTCOME_UNKNOWN_TURN_STATUSES,
];

export const TERMINAL_TURN_STATUSES: readonly TurnInputStatus[] = [
  "completed",
  "failed",
  "interrupted",
  "cancelled",
];

export const hasTurnEnded = ({ status }: Pick<TurnInput, "status">): boolean =>
  TERMINAL_TURN_STATUSES.includes(status);

/** A later turn may take over the character of a turn in one of these. */
export const INHERITABLE_TURN_STATUSES: readonly TurnInputStatus[] = [
  ...CLAIMABLE_TURN_STATUSES,
  "completed",
  "interrupted",
  "failed",
];
