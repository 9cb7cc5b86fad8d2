import type { LooseRecord, RuntimeEventOf, TaskRunEventType } from "../../../shared/runtime-events/index.ts";
import { keepLast, listOf, recordOf, textOf } from "./values.ts";

/** The task that a turn works on, as far as the page keeps it. */
export interface CompactTaskRun {
  schemaVersion: number;
  id: string;
  agentGraphId: string;
  sessionId: string;
  turnId: string;
  objective: string;
  status: string;
  completionStatus: string;
  intentContractId: string;
  intentRevision: number;
  intentRelation: string;
  deliverables: unknown[];
  successCriteria: unknown[];
  phase: string;
  plan: unknown[];
  activeStep: unknown;
  progress: unknown;
  liveness: unknown;
  evidence: unknown[];
  risks: unknown[];
  resumeState: LooseRecord;
  verification: unknown;
  startedAt: unknown;
  updatedAt: unknown;
  lastActivityAt: unknown;
  endedAt: unknown;
}

const LIST_LIMIT = 20;
const ENDS: ReadonlySet<string> = new Set([
  "task.completed",
  "task.failed",
  "task.interrupted",
  "task.stalled",
]);

export function compactTaskRunForStore(value: unknown): CompactTaskRun | null {
  const run = recordOf(value);
  if (!run) return null;
  return {
    schemaVersion: Number(run.schemaVersion) || 1,
    id: textOf(run.id),
    agentGraphId: textOf(run.agentGraphId),
    sessionId: textOf(run.sessionId),
    turnId: textOf(run.turnId),
    objective: textOf(run.objective),
    status: textOf(run.status),
    completionStatus: textOf(run.completionStatus) || textOf(run.status),
    intentContractId: textOf(run.intentContractId),
    intentRevision: Number(run.intentRevision) || 0,
    intentRelation: textOf(run.intentRelation) || "new",
    deliverables: listOf(run.deliverables),
    successCriteria: listOf(run.successCriteria),
    phase: textOf(run.phase),
    plan: listOf(run.plan),
    activeStep: run.activeStep || "",
    progress: run.progress ?? null,
    liveness: run.liveness ?? null,
    evidence: listOf(run.evidence),
    risks: listOf(run.risks),
    resumeState: recordOf(run.resumeState) ?? {},
    verification: run.verification ?? null,
    startedAt: run.startedAt ?? null,
    updatedAt: run.updatedAt ?? null,
    lastActivityAt: run.lastActivityAt ?? null,
    endedAt: run.endedAt ?? null,
  };
}

/** The task run after an event, which brings it whole or only what changed. */
export function taskRunAfter(
  current: CompactTaskRun | null,
  { type, turnId, ts, payload }: RuntimeEventOf<TaskRunEventType>,
): CompactTaskRun | null {
  const run =
    compactTaskRunForStore(payload.taskRun) ??
    compactTaskRunForStore({
      ...current,
      id: payload.taskRunId || current?.id,
      turnId: turnId || current?.turnId,
      status: payload.status || current?.status,
      completionStatus: payload.completionStatus || current?.completionStatus,
      phase: payload.phase || current?.phase,
      activeStep: payload.activeStep || current?.activeStep,
      progress: payload.progress || current?.progress,
      liveness: payload.liveness || current?.liveness,
      plan: payload.plan || current?.plan,
      verification: payload.verification || current?.verification,
      updatedAt: ts,
    });
  if (!run) return null;
  // The lists may still be those of the event or of the run before it.
  if (payload.evidence) run.evidence = withLast(run.evidence, payload.evidence);
  if (payload.risk) run.risks = withLast(run.risks, payload.risk);
  if (ENDS.has(type)) {
    run.status = payload.status || run.status || type.replace("task.", "");
    run.completionStatus = payload.completionStatus || run.completionStatus || run.status;
    run.endedAt ??= ts;
  }
  return run;
}

function withLast(list: readonly unknown[], item: unknown): unknown[] {
  const longer = [...list];
  keepLast(longer, item, LIST_LIMIT);
  return longer;
}
