import type { LooseRecord } from "../../../shared/values/index.ts";
import type { ProcessJobScope } from "./scope.ts";

export type ActiveLongTaskStatus = "starting" | "running" | "stopping";
export type TerminalLongTaskStatus = "succeeded" | "failed" | "cancelled" | "outcome_unknown";
export type LongTaskStatus = ActiveLongTaskStatus | TerminalLongTaskStatus;

export const ACTIVE_LONG_TASK_STATUSES: ReadonlySet<string> = new Set<ActiveLongTaskStatus>([
  "starting",
  "running",
  "stopping",
]);
export const TERMINAL_LONG_TASK_STATUSES: ReadonlySet<string> = new Set<TerminalLongTaskStatus>([
  "succeeded",
  "failed",
  "cancelled",
  "outcome_unknown",
]);

/** Nothing is ever run again by itself: any policy but "never" asks for a wake, and the agent decides. */
export const REPLAY_POLICIES = ["never", "idempotent", "inspect"] as const;
export type ReplayPolicy = (typeof REPLAY_POLICIES)[number];

/** The owner of jobs that were imported from the earlier registry. No conversation has it. */
export const LEGACY_OWNER_SCOPE = "legacy-local";
export const MAX_OUTPUT_FILES = 50;

/** What a claim granted. A write that names an older one is refused. */
export interface Fence {
  readonly holder: string;
  readonly fencingEpoch: number;
}

export interface LeasedRecord extends ProcessJobScope {
  readonly id: string;
  readonly version: number;
  readonly fencingEpoch: number;
  /** Empty when there is none. */
  readonly leaseHolder: string;
  readonly leaseExpiresAt: number;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export const fenceOf = ({ leaseHolder, fencingEpoch }: LeasedRecord): Fence => ({
  holder: leaseHolder,
  fencingEpoch,
});

export interface LongTaskJob extends LeasedRecord {
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly replayPolicy: ReplayPolicy;
  readonly idempotencyKey: string;
  readonly status: LongTaskStatus;
  readonly progressSeq: number;
  readonly progress: Readonly<LooseRecord>;
  readonly lastProgressAt: number;
  readonly lastObservedAt: number;
  /** The launcher's, which leads the process group of the command. */
  readonly pid: number | null;
  /** Empty until a process is attached. */
  readonly processIdentity: Readonly<LooseRecord>;
  readonly stdoutPath: string;
  readonly stderrPath: string;
  readonly outputFiles: readonly string[];
  readonly exitCode: number | null;
  readonly signal: string | null;
  readonly error: string | null;
  readonly terminalAt: number | null;
}

export const hasEnded = (job: LongTaskJob): boolean => TERMINAL_LONG_TASK_STATUSES.has(job.status);

/** The one message that tells a conversation of its job's end. */
export interface LongTaskWake extends LeasedRecord {
  readonly jobId: string;
  readonly status: "pending" | "delivered" | "abandoned";
  readonly attemptCount: number;
  readonly lastError: string | null;
  /** When it left "pending", either way. */
  readonly deliveredAt: number | null;
}

export interface NewJob {
  readonly scope: ProcessJobScope;
  readonly id: string;
  readonly idempotencyKey: string;
  readonly command: string;
  readonly args?: readonly string[];
  readonly cwd: string;
  readonly replayPolicy?: ReplayPolicy | undefined;
  readonly outputFiles?: readonly string[];
}

export interface JobOutcome {
  readonly status: TerminalLongTaskStatus;
  readonly exitCode?: number | null;
  readonly signal?: string | null;
  readonly error?: string | null;
  readonly outputFiles?: readonly string[];
  /** Without one, it is taken to have ended just now. */
  readonly endedAt?: number | undefined;
}

type SharedRefusal = "JOB_NOT_FOUND" | "TERMINAL_IMMUTABLE" | "FENCE_REJECTED" | "CAS_RETRY";

export type JobRefusal =
  SharedRefusal | "LEASE_HELD" | "STALE_PROGRESS" | "INVALID_PROCESS_IDENTITY" | "INVALID_TERMINAL_STATUS";

export type JobResult =
  | { readonly ok: true; readonly job: LongTaskJob }
  | { readonly ok: false; readonly error: JobRefusal; readonly job?: LongTaskJob };

export type WakeResult =
  | { readonly ok: true; readonly wake: LongTaskWake; readonly duplicate?: true }
  | {
      readonly ok: false;
      readonly error: SharedRefusal | "JOB_NOT_WAKEABLE" | "LEGACY_JOB_UNSCOPED" | "WAKE_NOT_FOUND";
      readonly wake?: LongTaskWake;
    };
