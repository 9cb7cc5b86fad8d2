import type { FailedTests } from "../../evidence/index.ts";

type EndStatus = "completed" | "failed" | "interrupted" | "stalled";

export type PlanStep = {
  readonly id: string;
  readonly title: string;
  readonly status: "pending" | "in_progress" | "completed" | "cancelled";
};

/** What a finished tool call shows of the work. */
export type ToolEvidence = {
  readonly kind: "tool_result";
  readonly label: string;
  readonly status: string;
  readonly refId: string;
  /** What a command was called with, without code. */
  readonly commandWords?: string;
  /** Those of the programs that the turn had written by then which ran with this call. */
  readonly ran?: readonly string[];
  /** What the browser shows after it. */
  readonly page?: string;
  /** The call only read, searched or wrote text, so a word such as "test" in its label proves no check. */
  readonly ranNoProgram?: true;
  /** It says itself how many tests have passed, whatever the command is called. */
  readonly ranTests?: true;
  /** The words of its last step, where that alone has failed. */
  readonly failedEnd?: string;
  /** By what a failed run of tests says. */
  readonly failedTests?: FailedTests;
  /** Checks that ran before this call prove nothing of what it wrote. */
  readonly changedCode?: true;
  /** The files with program code that the call changed. */
  readonly programs?: readonly string[];
  /** What the call was to get done, beyond looking: kinds of check, programs or the tool itself. */
  readonly attempted?: readonly string[];
  /** The user did not let it run. */
  readonly isRefused?: true;
};

export type RunEvidence = ToolEvidence & { readonly id: string; readonly ts: number };

export type RunRisk = {
  readonly id: string;
  readonly code: string;
  readonly level: "info" | "warning";
  readonly message: string;
  readonly status: "active" | "resolved";
  readonly ts: number;
  readonly resolvedAt?: number;
};

export type RunLiveness = {
  readonly status: string;
  readonly detail: string;
  readonly lastNoticeCode: string;
  readonly lastHeartbeatAt: number;
};

/** What a resume or replay of the turn must respect. */
export type ResumeState = {
  readonly turnId: string;
  readonly lastToolId: string;
  readonly lastToolName: string;
  readonly hasSideEffects: boolean;
  readonly nextAction: string;
  readonly replaySafe?: boolean;
  readonly recoveryLevel?: "safe" | "confirm" | "dangerous";
  readonly recoveryReason?: string;
  readonly scheduledTaskId?: string;
  readonly scheduledTaskRunId?: string;
  readonly leadAttemptId?: string;
  /** What made a run that the turn did not start with. */
  readonly createdBy?: "tool_or_progress" | "awaiting_user" | "tool_evidence" | "todo_updated";
  readonly processJobId?: string;
  readonly lastLivenessCode?: string;
};

export type CheckFailure = {
  /** How many tests failed. Null where something else did, or nothing says how many. */
  readonly tests: number | null;
  /** All of them failed before the turn changed anything. */
  readonly isOld: boolean;
};

export type RunVerification = {
  /** "not_verified" for a turn that did not complete. */
  readonly status: "verified" | "observed" | "unverified" | "not_required" | "not_verified";
  readonly reason: string;
  /** Of the last checks. */
  readonly failure?: CheckFailure;
};

/**
 * The work that one turn does as a task. Its lists and records are replaced, never changed, so a shallow copy of the
 * run stays as it was taken.
 */
export type TaskRun = {
  readonly schemaVersion: number;
  readonly id: string;
  /** "" without a graph. */
  agentGraphId: string;
  readonly sessionId: string;
  readonly turnId: string;
  objective: string;
  status: "running" | "awaiting_user" | EndStatus;
  completionStatus:
    | "running"
    | "verified_complete"
    | "delivered_unverified"
    | "completed_observed"
    | EndStatus;
  intentContractId: string;
  intentRevision: number;
  intentRelation: string;
  deliverables: string[];
  successCriteria: string[];
  phase: string;
  plan: PlanStep[];
  activeStep: string;
  progress: { readonly label: string; readonly value: number | null };
  liveness: RunLiveness;
  evidence: RunEvidence[];
  risks: RunRisk[];
  resumeState: ResumeState;
  verification: RunVerification;
  readonly startedAt: number;
  updatedAt: number;
  lastActivityAt: number;
  endedAt: number | null;
};
