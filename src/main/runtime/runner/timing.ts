import type { LivenessConfig } from "./types.ts";

/** How long the runner waits, and for what. All in milliseconds but the last. */
export interface RunnerTiming {
  /** A turn without any progress for so long is given up. */
  readonly TURN_RESPONSE_TIMEOUT_MS: number;
  /** How long a silent tool still counts as running; 0 means for ever. */
  readonly ACTIVE_TOOL_LEASE_MS: number;
  readonly PROGRESS_NOTICE_MS: number;
  /** The longest that a turn may take in all; 0 means no limit. */
  readonly TURN_WATCHDOG_MS: number;
  readonly STALLED_HISTORY_SYNC_MS: number;
  /** Quiet time after the engine's idle report: its last text may come after it. */
  readonly IDLE_SETTLE_MS: number;
  readonly IDLE_STATUS_PROBE_MS: number;
  readonly DISPATCH_FAILURE_GRACE_MS: number;
  readonly TRANSIENT_FAILURE_RECOVERY_POLL_MS: number;
  readonly TRANSIENT_FAILURE_RECOVERY_MS: number;
  readonly HEALTH_PROBE_MS: number;
  readonly INTERRUPT_ABORT_TIMEOUT_MS: number;
  readonly HEALTH_MAX_FAILS: number;
}

type Environment = Readonly<Record<string, string | undefined>>;

const MINUTE = 60_000;
/** Node fires a timer with a longer delay at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

const bounded = (value: number) => Math.min(value, LONGEST_TIMER_MS);

export function readRunnerTiming(env: Environment): RunnerTiming {
  /** 0 and texts that are no number give the default. */
  const duration = (name: string, fallback: number) => bounded(Number(env[name]) || fallback);
  /** Once set, 0 and texts that are no number switch the limit off. */
  const limit = (name: string, fallback: number) =>
    env[name] === undefined ? fallback : bounded(Number(env[name]) || 0);
  const responseTimeout = duration("TOVIX_OPENCODE_TURN_TIMEOUT_MS", 10 * MINUTE);
  return {
    TURN_RESPONSE_TIMEOUT_MS: responseTimeout,
    ACTIVE_TOOL_LEASE_MS: limit(
      "TOVIX_OPENCODE_ACTIVE_TOOL_LEASE_MS",
      bounded(Math.max(2 * responseTimeout, 20 * MINUTE)),
    ),
    PROGRESS_NOTICE_MS: duration("TOVIX_OPENCODE_PROGRESS_NOTICE_MS", 45_000),
    TURN_WATCHDOG_MS: limit("TOVIX_OPENCODE_TURN_MAX_MS", 0),
    STALLED_HISTORY_SYNC_MS: duration("TOVIX_OPENCODE_STALLED_HISTORY_SYNC_MS", 2500),
    IDLE_SETTLE_MS: duration("TOVIX_OPENCODE_IDLE_SETTLE_MS", 750),
    IDLE_STATUS_PROBE_MS: duration("TOVIX_OPENCODE_IDLE_STATUS_PROBE_MS", 2500),
    DISPATCH_FAILURE_GRACE_MS: duration("TOVIX_OPENCODE_DISPATCH_FAILURE_GRACE_MS", 12_000),
    TRANSIENT_FAILURE_RECOVERY_POLL_MS: duration("TOVIX_OPENCODE_TRANSIENT_RECOVERY_POLL_MS", 2000),
    TRANSIENT_FAILURE_RECOVERY_MS: duration("TOVIX_OPENCODE_TRANSIENT_RECOVERY_MS", 2 * MINUTE),
    HEALTH_PROBE_MS: duration("TOVIX_OPENCODE_HEALTH_PROBE_MS", 30_000),
    INTERRUPT_ABORT_TIMEOUT_MS: 5000,
    HEALTH_MAX_FAILS: duration("TOVIX_OPENCODE_HEALTH_MAX_FAILS", 3),
  };
}

export const RUNNER_TIMING = readRunnerTiming(process.env);

export const livenessConfig = (timing: RunnerTiming): LivenessConfig => ({
  responseTimeoutMs: timing.TURN_RESPONSE_TIMEOUT_MS,
  activeToolLeaseMs: timing.ACTIVE_TOOL_LEASE_MS,
  progressNoticeMs: timing.PROGRESS_NOTICE_MS,
  turnWatchdogMs: timing.TURN_WATCHDOG_MS,
  healthProbeMs: timing.HEALTH_PROBE_MS,
  healthMaxFails: timing.HEALTH_MAX_FAILS,
});

const SHORTEST_COMPACTION_MS = 15_000;

/** Read at each use, unlike the table above. */
export function compactionTimeoutMs(env: Environment = process.env): number {
  const value = Number(env.TOVIX_COMPACTION_TIMEOUT_MS);
  return Number.isFinite(value) && value > 0 ? bounded(Math.max(value, SHORTEST_COMPACTION_MS)) : 90_000;
}
