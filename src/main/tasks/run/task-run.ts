/*
 * Creates the record of a task and applies what happens to it until completeTaskRun closes it. The
 * functions change the run in place, but they replace its lists and nested objects instead of
 * editing them, so copies from compactTaskRun can share those and still stay as they were.
 * Whatever counts as activity goes through touch, which moves updatedAt and lastActivityAt
 * together; a mere heartbeat moves only the former.
 */
import { randomUUID } from "node:crypto";
import type { IntentContract, TerminalEventType, ToolRecord } from "../../../shared/records/index.ts";
import { RUNTIME_CONTRACT } from "../../../shared/runtime-events/index.ts";
import { fieldsOf, firstText } from "../../../shared/values/index.ts";
import { resolveToolSemantics } from "../../tools/index.ts";
import type {
  PlanStep,
  ResumeState,
  RunEvidence,
  RunLiveness,
  RunRisk,
  RunVerification,
  TaskRun,
  ToolEvidence,
} from "./types.ts";

/**
 * Shared with the code that raises this risk, so that completion finds it again by the same code.
 */
export const NO_VISIBLE_PROGRESS = "NO_VISIBLE_PROGRESS";

/** Risks that a completed turn has disproved. */
const TRANSIENT_RISK_CODES: ReadonlySet<string> = new Set([NO_VISIBLE_PROGRESS]);
/**
 * Any other status, or none, makes a step pending.
 */
const TODO_STATUSES = ["completed", "in_progress", "cancelled"] as const;
/**
 * These limits bound the run in memory; the smaller ones below bound its copies. Evidence and
 * risks lose their oldest entries, plans their last steps.
 */
const LIVE_ENTRIES = 50;
const LIVE_PLAN_STEPS = 20;
const COMPACT_ENTRIES = 20;
const COMPACT_PLAN_STEPS = 12;

const END_STATUSES = {
  "turn.completed": "completed",
  "turn.failed": "failed",
  "turn.interrupted": "interrupted",
  "turn.stalled": "stalled",
} as const satisfies Record<TerminalEventType, TaskRun["status"]>;

/**
 * A verification status that isn't listed, such as not_required, leaves a completed run plainly
 * "completed".
 */
const COMPLETION_STATUSES: Partial<Record<RunVerification["status"], TaskRun["completionStatus"]>> = {
  verified: "verified_complete",
  unverified: "delivered_unverified",
  observed: "completed_observed",
};

/**
 * Trims before it cuts, so leading blanks don't use up the limit; missing text becomes an empty
 * string.
 */
export const safeText = (text: string | null | undefined, limit = 500): string =>
  (text ?? "").trim().slice(0, limit);

/**
 * All clocks of the new run start at the turn's startedAt, not at the moment of the call, so a run
 * made late in a turn still covers it from the start. The active step "execute" has to match an id
 * in the default plan.
 */
export function createTaskRun(input: {
  readonly sessionId: string;
  readonly turnId: string;
  readonly objective: string;
  readonly intentContract?: IntentContract | null;
  readonly startedAt: number;
}): TaskRun {
  const { sessionId, turnId, startedAt } = input;
  return {
    schemaVersion: RUNTIME_CONTRACT.taskRunSchemaVersion,
    id: `task_${randomUUID()}`,
    agentGraphId: "",
    sessionId,
    turnId,
    objective: safeText(input.objective, 1000),
    status: "running",
    completionStatus: "running",
    ...intentFields(input.intentContract),
    phase: "starting",
    plan: defaultPlan(),
    activeStep: "execute",
    progress: { label: "Starting task", value: null },
    liveness: { status: "starting", detail: "", lastNoticeCode: "", lastHeartbeatAt: startedAt },
    evidence: [],
    risks: [],
    resumeState: {
      turnId,
      lastToolId: "",
      lastToolName: "",
      hasSideEffects: false,
      nextAction: "Wait for runtime events",
    },
    verification: { status: "not_required", reason: "" },
    startedAt,
    updatedAt: startedAt,
    lastActivityAt: startedAt,
    endedAt: null,
  };
}

/** What events, snapshots and stored turns carry. Later changes of the run don't reach it. */
export function compactTaskRun(run: TaskRun): TaskRun {
  // The spread copies only the top level. That is enough because evidence entries, risks and
  // nested objects are never edited once they are in a run; a change that edited one in place
  // would also alter events already sent.
  return {
    ...run,
    plan: run.plan.slice(0, COMPACT_PLAN_STEPS).map((step) => ({ ...step, title: step.title.slice(0, 160) })),
    evidence: run.evidence.slice(-COMPACT_ENTRIES),
    risks: run.risks.slice(-COMPACT_ENTRIES),
  };
}

export function markTaskPhase(
  run: TaskRun,
  phase: string,
  label: string,
  patch: { readonly status?: TaskRun["status"]; readonly resumeState?: Partial<ResumeState> } = {},
): void {
  run.status = patch.status ?? run.status;
  run.phase = phase;
  // An empty label keeps the current one, but the value is cleared in any case, so a percentage
  // has to be set after the phase.
  run.progress = { label: safeText(label || run.progress.label, 240), value: null };
  mergeResumeState(run, patch.resumeState ?? {});
  touch(run);
}

export function mergeResumeState(run: TaskRun, patch: Partial<ResumeState>): void {
  // A new object, as earlier copies of the run may still hold the old one. A key that the patch
  // sets to undefined overwrites too.
  run.resumeState = { ...run.resumeState, ...patch };
}

export function addTaskEvidence(run: TaskRun, evidence: ToolEvidence): RunEvidence {
  // The shortened fields follow the spread so that they win over the raw ones.
  const entry = {
    id: `evidence_${randomUUID()}`,
    ...evidence,
    label: safeText(evidence.label, 240),
    status: safeText(evidence.status, 80),
    refId: safeText(evidence.refId, 160),
    ts: touch(run),
  };
  run.evidence = [...run.evidence, entry].slice(-LIVE_ENTRIES);
  return entry;
}

/**
 * Entries with the same code aren't merged: a wait reported twice gives two risks, and both are
 * resolved together.
 */
export function addTaskRisk(run: TaskRun, risk: Pick<RunRisk, "code" | "level" | "message">): RunRisk {
  const entry: RunRisk = {
    id: `risk_${randomUUID()}`,
    code: safeText(risk.code, 120),
    level: risk.level,
    message: safeText(risk.message),
    status: "active",
    ts: touch(run),
  };
  run.risks = [...run.risks, entry].slice(-LIVE_ENTRIES);
  return entry;
}

/** For waits that are over. */
export function resolveTaskRisks(run: TaskRun, codes: ReadonlySet<string>): void {
  const resolvedAt = Date.now();
  // Risks that were resolved earlier keep their first resolvedAt.
  run.risks = run.risks.map((risk) =>
    codes.has(risk.code) && risk.status === "active" ? { ...risk, status: "resolved", resolvedAt } : risk,
  );
}

/** A heartbeat alone is no activity. */
export function updateTaskLiveness(
  run: TaskRun,
  sign: { status: string; detail: string; noticeCode: string; countsAsActivity: boolean },
): RunLiveness {
  // Without activity, lastActivityAt stays where it was, so a long silence remains visible
  // although heartbeats go on arriving.
  run.updatedAt = sign.countsAsActivity ? touch(run) : Date.now();
  run.liveness = {
    status: sign.status,
    detail: safeText(sign.detail),
    lastNoticeCode: safeText(sign.noticeCode || run.liveness.lastNoticeCode, 120),
    lastHeartbeatAt: run.updatedAt,
  };
  return run.liveness;
}

/** A list without any text never clears the plan. */
export function applyTaskPlanFromTodos(run: TaskRun, todos: readonly unknown[]): void {
  const plan = todos
    .map((todo, index): PlanStep => {
      const { content, activeForm, status } = fieldsOf(todo);
      return {
        id: `todo_${index + 1}`,
        title: safeText(firstText(content, activeForm), 180),
        status: TODO_STATUSES.find((known) => known === status) ?? "pending",
      };
    })
    .filter(({ title }) => title)
    .slice(0, LIVE_PLAN_STEPS);
  const active =
    plan.find(({ status }) => status === "in_progress") ??
    plan.find(({ status }) => status === "pending") ??
    plan.at(-1);
  // Without a step there is nothing to show, so the present plan and its active step stay.
  if (!active) return;
  run.plan = plan;
  run.activeStep = active.id;
  touch(run);
}

/** What a replay of the turn would risk. The level only rises. */
export function noteTaskToolUse(run: TaskRun, tool: ToolRecord): void {
  const { readOnly, replaySafe, destructive } = resolveToolSemantics(tool);
  const earlier = run.resumeState;
  // Once set, it stays set for the turn: a write followed by reads still counts, and replaySafe,
  // its opposite, stays false. A tool that is read-only or may be replayed doesn't set it.
  const hasSideEffects = earlier.hasSideEffects || !(readOnly || replaySafe);
  mergeResumeState(run, {
    lastToolId: tool.id || earlier.lastToolId,
    lastToolName: tool.name || earlier.lastToolName,
    hasSideEffects,
    replaySafe: !hasSideEffects,
    ...replayRisk(destructive || earlier.recoveryLevel === "dangerous", hasSideEffects),
  });
  touch(run);
}

export function applyIntentContractToTaskRun(run: TaskRun, intent: IntentContract): void {
  Object.assign(run, intentFields(intent));
  // An intent without an objective keeps the one that the run began with.
  run.objective = safeText(intent.objective, 1000) || run.objective;
  touch(run);
}

export function completeTaskRun(run: TaskRun, type: TerminalEventType, verification: RunVerification): void {
  const status = END_STATUSES[type];
  const now = touch(run);
  if (status === "completed") {
    run.completionStatus = COMPLETION_STATUSES[verification.status] ?? status;
    // A completed turn closes every step that the agent didn't cancel, also those still pending.
    run.plan = run.plan.map((step) => (step.status === "cancelled" ? step : { ...step, status }));
    resolveTaskRisks(run, TRANSIENT_RISK_CODES);
  } else {
    run.completionStatus = status;
    // In a turn that ended otherwise, only the default plan's "execute" step is closed. Steps from
    // the agent's own list have other ids and keep their last status, which shows how far it got.
    run.plan = run.plan.map((step) => (step.id === "execute" ? { ...step, status: "completed" } : step));
  }
  run.status = status;
  run.phase = status;
  run.activeStep = "verify";
  run.progress = { label: status, value: 1 };
  // The last notice code survives, while the detail of a wait that is over is cleared.
  run.liveness = { ...run.liveness, status, detail: "", lastHeartbeatAt: now };
  run.verification = verification;
  run.endedAt = now;
}

function defaultPlan(): PlanStep[] {
  return [
    { id: "understand", title: "Understand request", status: "completed" },
    { id: "execute", title: "Execute with available tools", status: "in_progress" },
    { id: "verify", title: "Verify or report evidence", status: "pending" },
  ];
}

/**
 * Without a contract the fields get neutral values: an empty id, revision 0 and relation "new".
 * The lists are copied, so the run doesn't share them with the contract.
 */
function intentFields(intent: IntentContract | null | undefined) {
  return {
    intentContractId: intent?.contractId ?? "",
    intentRevision: intent?.revision ?? 0,
    intentRelation: intent?.relation ?? "new",
    deliverables: [...(intent?.deliverables ?? [])],
    successCriteria: [...(intent?.successCriteria ?? [])],
  };
}

function replayRisk(isDangerous: boolean, hasSideEffects: boolean): Partial<ResumeState> {
  // Checked first, so a destructive tool outweighs the milder level for side effects.
  if (isDangerous) return { recoveryLevel: "dangerous", recoveryReason: "write_or_destructive_tool_seen" };
  return hasSideEffects
    ? { recoveryLevel: "confirm", recoveryReason: "confirmation_required_for_tool_replay" }
    : { recoveryLevel: "safe", recoveryReason: "read_only_tools_only" };
}

/** Answers the moment. */
function touch(run: TaskRun): number {
  run.updatedAt = Date.now();
  run.lastActivityAt = run.updatedAt;
  return run.updatedAt;
}
