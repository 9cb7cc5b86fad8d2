/*
 * Couples one task run to everything that has to follow its changes. Each method first changes the
 * run through the helpers of task-run.ts, then brings the agent graph or the turn's lifecycle
 * along, and emits an event that carries a fresh compact copy of the run. The methods share the
 * graph, which may be absent, and the record of whether the run waits for the user. The graph and
 * event steps go through `attempt`, so their failure is logged and the run goes on.
 */
import type { EngineNotice, TerminalEventType, ToolRecord } from "../../../shared/records/index.ts";
import type { RuntimeEventPayload, RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import type { FailedTests } from "../../evidence/index.ts";
import { failsOpen } from "../fail-open.ts";
import { type GraphStore, RunGraph } from "../graph/index.ts";
import type { EmitEvent, TaskLifecycles } from "../lifecycle/index.ts";
import type { TaskTurn } from "../task-turn.ts";
import { type NoticeEventType, progressValueFromNotice, signOfLife } from "./liveness.ts";
import {
  addTaskEvidence,
  addTaskRisk,
  applyTaskPlanFromTodos,
  compactTaskRun,
  completeTaskRun,
  markTaskPhase,
  mergeResumeState,
  noteTaskToolUse,
  resolveTaskRisks,
  updateTaskLiveness,
} from "./task-run.ts";
import { buildTaskToolEvidence } from "./tool-evidence.ts";
import type { ResumeState, RunRisk, RunVerification, TaskRun } from "./types.ts";
import { assessTaskVerification, type DeliveryFacts } from "./verification.ts";

export interface RunCollaborators {
  readonly lifecycles: TaskLifecycles;
  readonly graphs: GraphStore;
  readonly emitEvent: EmitEvent;
  readonly workspaceOf: (sessionId: string) => string;
}

export interface ProgressFacts {
  readonly tool?: ToolRecord;
  readonly resumeState?: Partial<ResumeState>;
}

export interface EndFacts extends DeliveryFacts {
  /** Nobody knows whether the engine got the message. */
  readonly outcomeUnknown?: boolean;
}

const REPEATED_NOTICE_MS = 750;
/**
 * Stands for every end other than turn.completed, where no assessment is made.
 */
const NOT_VERIFIED: RunVerification = { status: "not_verified", reason: "" };

/**
 * The `satisfies` clause makes a terminal type without an event here a compile error.
 */
const END_EVENTS = {
  "turn.completed": "task.completed",
  "turn.failed": "task.failed",
  "turn.interrupted": "task.interrupted",
  "turn.stalled": "task.stalled",
} as const satisfies Record<TerminalEventType, RuntimeEventType>;

export const attempt = failsOpen("task-run-runtime");

/** A task run with all that follows from its changes: the events, the graph of its agents, the turn's lifecycle. */
export class FollowedRun {
  readonly run: TaskRun;
  readonly #with: RunCollaborators;
  /**
   * Stays null when the graph is switched off or the store refuses it, hence the optional calls
   * throughout.
   */
  #graph: RunGraph | null = null;
  /**
   * Mirrors the "waiting_user" status of the lifecycle, so that progress in the meantime doesn't
   * overwrite it.
   */
  #waitsForUser = false;
  /**
   * Risk codes of the waits so far. Nothing in this class removes them, so each answer resolves
   * the risks of earlier waits as well.
   */
  readonly #waits = new Set<string>();
  #lastNotice = { signature: "", at: 0 };

  constructor(run: TaskRun, collaborators: RunCollaborators) {
    this.run = run;
    this.#with = collaborators;
  }

  announce(principalId: string): void {
    const { run } = this;
    // Any value but "0", or none at all, leaves the graph on. It is opened before the first events
    // so that the run already holds its graph id when they are built.
    if (process.env.TOVIX_AGENT_TASK_GRAPH !== "0")
      attempt("Agent task graph projection failed open: %s", () => this.#openGraph(principalId));
    this.#emit("task.created", { taskRun: compactTaskRun(run) });
    this.#emit("task.plan.updated", { taskRunId: run.id, plan: run.plan, activeStep: run.activeStep });
  }

  markProgress(phase: string, label: string, { tool, resumeState = {} }: ProgressFacts): void {
    const { run } = this;
    if (tool) {
      noteTaskToolUse(run, tool);
      this.#graph?.syncAgentTaskFromTool(tool);
    }
    markTaskPhase(run, phase, label, { resumeState });
    const { processJobId } = resumeState;
    // The job id can only be stored along with a status, so the current one is written again.
    // Writing "running" regardless would end the wait for a user who hasn't answered.
    if (processJobId)
      this.#with.lifecycles.transitionTaskLifecycle(run, this.#waitsForUser ? "waiting_user" : "running", {
        processJobId,
      });
    const { activeStep, progress } = run;
    this.#emit("task.step.progress", {
      ...this.#now(),
      phase,
      activeStep,
      progress,
      tool: compactTool(tool),
    });
  }

  markAwaitingUser(code: string, message: string): void {
    markTaskPhase(this.run, "awaiting_user", message, { status: "awaiting_user" });
    this.#waitsForUser = true;
    this.#with.lifecycles.transitionTaskLifecycle(this.run, "waiting_user");
    this.#waits.add(code);
    this.#addRisk({ code, level: "info", message });
  }

  markUserAnswered(): void {
    // Also called when the run ends, so without an open wait it must change nothing.
    if (!this.#waitsForUser) return;
    this.#waitsForUser = false;
    resolveTaskRisks(this.run, this.#waits);
    this.#with.lifecycles.transitionTaskLifecycle(this.run, "running");
  }

  addEvidence(tool: ToolRecord): void {
    const workspace = this.#with.workspaceOf(this.run.sessionId);
    // The new item is built against the evidence gathered before it, and only then added to the
    // run.
    const evidence = addTaskEvidence(this.run, buildTaskToolEvidence(tool, this.run.evidence, workspace));
    this.#graph?.syncAgentTaskFromTool(tool);
    this.#emit("task.evidence.added", { ...this.#now(), evidence, tool: compactTool(tool) });
  }

  updatePlanFromTodos(todos: readonly unknown[]): void {
    const { run } = this;
    const before = JSON.stringify(run.plan);
    applyTaskPlanFromTodos(run, todos);
    if (JSON.stringify(run.plan) === before) return;
    this.#emit("task.plan.updated", { ...this.#now(), plan: run.plan, activeStep: run.activeStep });
  }

  updateLivenessFromNotice(notice: EngineNotice, eventType: NoticeEventType): void {
    const { run } = this;
    const sign = signOfLife(notice, eventType);
    const { noticeCode: code, detail } = sign;
    // Level and progress are not part of the signature, so a notice that differs only in these
    // counts as a repeat. The NUL separator keeps neighbouring fields from running together: "a",
    // "bc" differs from "ab", "c".
    if (this.#isRepeated([sign.status, code, detail].join("\0"))) return;
    const liveness = updateTaskLiveness(run, sign);
    // A sign without phase or detail still updates the liveness, but leaves the displayed phase
    // and progress alone.
    if (sign.phase && detail) {
      run.phase = sign.phase;
      run.progress = { label: detail.slice(0, 240), value: progressValueFromNotice(notice) };
      mergeResumeState(run, { lastLivenessCode: code });
    }
    const { level, progress } = notice;
    this.#emit("task.liveness.updated", {
      ...this.#now(),
      liveness,
      notice: { code, level, detail, progress },
    });
    if (sign.risk) this.#addRisk(sign.risk);
  }

  complete(
    { taskType, tools }: TaskTurn,
    type: TerminalEventType,
    facts: EndFacts,
    failedTestsBefore?: FailedTests,
  ): void {
    const { run } = this;
    const verification =
      type === "turn.completed"
        ? assessTaskVerification({ ...run, ...facts, taskType, failedTestsBefore })
        : NOT_VERIFIED;
    // A lifecycle that waits can be neither verified nor left in doubt.
    this.markUserAnswered();
    // This comes before the graph is closed, because close takes run.completionStatus as the
    // lead's handoff.
    completeTaskRun(run, type, verification);
    this.#with.lifecycles.endTaskLifecycle(run, type, {
      outcomeUnknown: facts.outcomeUnknown === true,
      verdict: { verification, graphId: run.agentGraphId, attemptId: run.resumeState.leadAttemptId ?? "" },
    });
    // Closing also settles workers whose calls have ended and cancels the rest, so their events go
    // out before the run's own end event.
    attempt("TaskRun completion failed: %s", () =>
      this.#graph?.close(type, run.completionStatus, [...tools.values()]),
    );
    const { status, completionStatus } = run;
    const { evidenceSummary = null } = facts;
    this.#emit(END_EVENTS[type], { ...this.#now(), status, completionStatus, verification, evidenceSummary });
  }

  #openGraph(principalId: string): void {
    const { run } = this;
    const graph = new RunGraph(this.#with.graphs, { ...run, principalId }, (...event) =>
      this.#emit(...event),
    );
    // Reached only once the store has taken the graph: a throw in the constructor leaves the field
    // null and the run without a graph id.
    this.#graph = graph;
    run.agentGraphId = graph.id;
    // The lead's attempt id is kept in the resume state, where complete() finds it for the
    // lifecycle's verdict.
    mergeResumeState(run, { leadAttemptId: graph.leadAttemptId });
    this.#emit("agent.graph.created", { taskRunId: run.id, graphId: graph.id, leadTaskId: graph.leadTaskId });
  }

  #addRisk(given: Pick<RunRisk, "code" | "level" | "message">): void {
    const risk = addTaskRisk(this.run, given);
    this.#emit("task.risk.detected", { ...this.#now(), risk });
  }

  /** A notice that is left out doesn't count: one that keeps coming is applied now and then. */
  #isRepeated(signature: string): boolean {
    const at = Date.now();
    // The gap runs from the last notice that was applied: of equal notices at 0, 300 and 800 ms,
    // the second is skipped and the third applied. Only one signature is remembered, so two
    // notices that alternate both pass each time.
    if (signature === this.#lastNotice.signature && at - this.#lastNotice.at < REPEATED_NOTICE_MS)
      return true;
    this.#lastNotice = { signature, at };
    return false;
  }

  #now() {
    // Call this after the change it reports, since the compact copy shows the run as it stands at
    // that moment.
    return { taskRunId: this.run.id, taskRun: compactTaskRun(this.run) };
  }

  #emit<Type extends RuntimeEventType>(type: Type, payload: RuntimeEventPayload<Type>): void {
    const { sessionId, turnId } = this.run;
    // Each event doubles as a sign that the lead is at work; RunGraph itself limits how often that
    // reaches the store. The renewal has its own attempt, so that its failure doesn't cost the
    // event.
    attempt("Lead agent lease renewal failed open: %s", () => this.#graph?.renewLeadLease());
    attempt(`TaskRun event dropped (${type}): %s`, () =>
      this.#with.emitEvent(sessionId, { type, turnId, source: "task-run", payload }),
    );
  }
}

function compactTool(tool: ToolRecord | undefined) {
  // Progress can be reported without a tool, and the payload then carries null.
  if (!tool) return null;
  return { id: tool.id, name: tool.name || "unknown", status: tool.status ?? "", title: tool.title ?? "" };
}
