/*
 * Builds the records of runs and their ends as new objects, and stores nothing itself. A run
 * begins as queued, takes over the ids and times of its turn, and is closed with a `RunEnd`. That
 * end comes from a reported event or from the turn in the ledger, and has the same shape either
 * way.
 */
import { randomUUID } from "node:crypto";
import type {
  FinishedRunStatus,
  ScheduledTask,
  ScheduledTaskRun,
  TerminalEventType,
} from "../../../shared/records/index.ts";
import type { TurnInput } from "../../store/index.ts";
import { isoOf } from "../texts.ts";

export const OUTCOME_UNKNOWN = "Scheduler stopped after dispatch; the durable turn outcome is unknown.";

export interface RunEnd {
  readonly status: FinishedRunStatus;
  readonly error: string | null;
  /** Now, unless the ledger knows better. */
  readonly at?: number | null;
}

const STATUS_OF_END: Record<TerminalEventType, FinishedRunStatus> = {
  "turn.completed": "succeeded",
  "turn.failed": "failed",
  "turn.interrupted": "interrupted",
  "turn.stalled": "stalled",
};

/**
 * Empty codes and messages are passed over, so a stall without facts still gets "turn.stalled" as
 * its error.
 */
export function endOfEvent(type: TerminalEventType, facts: { error?: string; errorCode?: string }): RunEnd {
  const status = STATUS_OF_END[type];
  // The code first: the page has a sentence for it in each language.
  return { status, error: status === "succeeded" ? null : facts.errorCode || facts.error || type };
}

/** Null while the ledger has no end for the turn. */
export function endOfTurn({ status, terminalType, terminalAt: at, errorCode }: TurnInput): RunEnd | null {
  if (status === "completed") return { status: "succeeded", error: null, at };
  const error = errorCode ?? terminalType;
  // The ledger keeps a stall as a failed turn, and only the terminal type tells the two apart.
  if (status === "failed")
    return { status: terminalType === "turn.stalled" ? "stalled" : "failed", error, at };
  return status === "interrupted" || status === "cancelled" ? { status: "interrupted", error, at } : null;
}

export const newRunId = (): string => `run_${randomUUID()}`;

/** Without an occurrence it is a run by hand, which has one of its own. */
export function newRun(task: ScheduledTask, occurrence: string | null, now: number): ScheduledTaskRun {
  const { id: taskId, ownerPrincipal, projectId, sessionId } = task;
  // The random part keeps two runs by hand apart within one millisecond. Their `scheduledFor` is
  // no date, so their time must be read from `queuedAt`.
  return {
    ...{ id: newRunId(), taskId, ownerPrincipal, projectId, sessionId },
    scheduledFor: occurrence ?? `manual:${isoOf(now)}:${randomUUID()}`,
    manual: occurrence === null,
    status: "queued",
    ...{ queuedAt: isoOf(now), startedAt: null, finishedAt: null, error: null },
    ...{ leaseOwner: null, leaseExpiresAt: null, turnId: null, queueItemId: null },
    ...{ dispatchAttemptId: null, dispatchStartedAt: null, engineAcceptedAt: null },
  };
}

/**
 * The status stays as it was. `engineAcceptedAt` later decides whether a run in doubt counts as
 * promoted or as dispatch_unknown.
 */
export function withTurn(run: ScheduledTaskRun, turn: TurnInput): ScheduledTaskRun {
  const { turnId, dispatchAttemptId, dispatchStartedAt } = turn;
  return {
    ...run,
    turnId,
    dispatchAttemptId,
    dispatchStartedAt,
    engineAcceptedAt: turn.acceptedAt ?? turn.promotedAt,
  };
}

/**
 * Replaces an earlier error, also with null. The lease's owner stays, and only its expiry is
 * cleared.
 */
export function ended(run: ScheduledTaskRun, { status, error, at }: RunEnd, now: number): ScheduledTaskRun {
  return { ...run, status, error, finishedAt: isoOf(at ?? now), leaseExpiresAt: null };
}
