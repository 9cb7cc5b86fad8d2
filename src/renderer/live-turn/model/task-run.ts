/*
 * Folds task events into the task run that the page holds. A payload with a whole run replaces the
 * current one; else its single fields are laid over the current run. Both ways pass through
 * compactTaskRunForStore, so the later steps find lists and texts filled in. After that a new
 * evidence or risk entry is added, and an ending event settles status, completion status and end
 * time.
 */
import type { TaskRunSummary } from "../../../shared/records/index.ts";
import type { RuntimeEventOf, TaskRunEventType } from "../../../shared/runtime-events/index.ts";
import { keepLast } from "../../../shared/values/index.ts";

/**
 * Applies only when an entry is added here: a whole run keeps its lists at the length they came
 * with.
 */
const LIST_LIMIT = 20;
/**
 * Typed by string so that has() takes any event type, not only these four.
 */
const ENDS: ReadonlySet<string> = new Set([
  "task.completed",
  "task.failed",
  "task.interrupted",
  "task.stalled",
]);

/** A copy with every field, which the page may go on to change. */
export function compactTaskRunForStore(
  run: TaskRunSummary | null | undefined,
): Required<TaskRunSummary> | null {
  if (!run) return null;
  return {
    schemaVersion: run.schemaVersion || 1,
    id: run.id ?? "",
    agentGraphId: run.agentGraphId ?? "",
    sessionId: run.sessionId ?? "",
    turnId: run.turnId ?? "",
    objective: run.objective ?? "",
    status: run.status ?? "",
    completionStatus: run.completionStatus || run.status || "",
    intentContractId: run.intentContractId ?? "",
    intentRevision: run.intentRevision ?? 0,
    intentRelation: run.intentRelation || "new",
    deliverables: run.deliverables ?? [],
    successCriteria: run.successCriteria ?? [],
    phase: run.phase ?? "",
    plan: run.plan ?? [],
    activeStep: run.activeStep ?? "",
    progress: run.progress ?? null,
    liveness: run.liveness ?? null,
    evidence: run.evidence ?? [],
    risks: run.risks ?? [],
    resumeState: run.resumeState ?? {},
    verification: run.verification ?? null,
    startedAt: run.startedAt ?? null,
    updatedAt: run.updatedAt ?? null,
    lastActivityAt: run.lastActivityAt ?? null,
    endedAt: run.endedAt ?? null,
  };
}

/** The task run after an event, which brings it whole or only what changed. */
export function taskRunAfter(
  current: TaskRunSummary | null,
  { type, turnId, ts, payload }: RuntimeEventOf<TaskRunEventType>,
): TaskRunSummary | null {
  // Payload values win only when truthy, so an empty status leaves the current one standing.
  // Without a current run the spread adds nothing and the defaults fill the gaps: a first event
  // with status "running" gives completionStatus "running" as well.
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
  // A whole run has the new entry already. The lists may still be those of the run before it.
  if (payload.evidence && !payload.taskRun) run.evidence = withLast(run.evidence, payload.evidence);
  if (payload.risk && !payload.taskRun) run.risks = withLast(run.risks, payload.risk);
  if (ENDS.has(type)) {
    // The event's name is the last resort: "task.failed" gives "failed" only when neither the
    // payload nor the run has a status.
    run.status = payload.status || run.status || type.replace("task.", "");
    run.completionStatus = payload.completionStatus || run.completionStatus || run.status;
    // An end time that is already there stays, so a second ending event does not move it.
    run.endedAt ??= ts;
  }
  return run;
}

function withLast<Item>(list: readonly Item[], item: Item): Item[] {
  // The list may be the very array that the current run holds, and keepLast changes what it is
  // given. Without the copy the earlier run would change too.
  const longer = [...list];
  keepLast(longer, item, LIST_LIMIT);
  return longer;
}
