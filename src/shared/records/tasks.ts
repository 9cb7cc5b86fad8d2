import type { LooseRecord } from "../values/index.ts";

/** The task that a turn works on, in the form in which events, snapshots and stored turns carry it. */
export type TaskRunSummary = {
  schemaVersion?: number;
  id?: string;
  agentGraphId?: string;
  sessionId?: string;
  turnId?: string;
  objective?: string;
  status?: string;
  completionStatus?: string;
  intentContractId?: string;
  intentRevision?: number;
  intentRelation?: string;
  deliverables?: unknown[];
  successCriteria?: unknown[];
  phase?: string;
  plan?: TaskPlanStep[];
  activeStep?: string;
  progress?: unknown;
  liveness?: unknown;
  evidence?: unknown[];
  risks?: TaskRisk[];
  resumeState?: LooseRecord;
  verification?: TaskVerification | null;
  startedAt?: number | null;
  updatedAt?: number | null;
  lastActivityAt?: number | null;
  endedAt?: number | null;
};

export type TaskPlanStep = { id?: string; title?: string; status?: string };
export type TaskRisk = LooseRecord & { status?: string };
export type TaskVerification = LooseRecord & {
  status?: string;
  reason?: string;
  failure?: { tests?: number | null; isOld?: boolean };
};

/** Where a task stands, as its stored life cycle tells. */
export type TaskLifecycle = {
  taskId: string;
  turnId?: string | null;
  status: string;
  version: number;
  deliveryStatus?: string | null;
  graphId?: string | null;
  attemptId?: string | null;
  checkpointId?: string | null;
  processJobId?: string | null;
  verification?: unknown;
  delivery?: unknown;
};
