/*
 * Holds the rules by which tasks in a graph are added, claimed, renewed, ended and retried, all by
 * changing the given graph object in memory. A claim opens an attempt with a lease; the worker
 * then proves itself with the attempt's id to renew, complete or fail it. An ending passes through
 * `leave`, which clears the lease, then reaches the dependents, and `settle` decides whether the
 * whole graph has ended. Input is checked before the first change, so a refusal leaves the graph
 * untouched. Each successful change raises the revision once, through `touch`.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import type {
  AgentTask,
  AgentTaskAttempt,
  AgentTaskClaim,
  AgentTaskGraph,
  AgentTaskLease,
  AgentTaskStatus,
} from "./agent-task-graph.ts";
import { checked, textLine, wholeNumber } from "./checked-fields.ts";
import { CodedError } from "./coded-error.ts";

export interface NewAgentTaskGraph {
  id?: string;
  taskRunId: string;
  sessionId: string;
  principalId: string;
  maxConcurrency?: number;
  now?: number;
}

export interface NewAgentTask {
  id?: string;
  objective: string;
  agentId?: string;
  depth?: number;
  dependsOn?: readonly string[];
  replaySafe?: boolean;
  maxAttempts?: number;
  now?: number;
}

export interface AgentTaskClaimInput {
  workerId: string;
  leaseMs?: number;
  now?: number;
}

/** Proof that the caller is the worker whose attempt is under way. */
export interface AgentTaskWorker {
  workerId: string;
  /**
   * New for each claim, so a late report from an earlier attempt is refused even if the same
   * worker holds the task again.
   */
  attemptId: string;
  now?: number;
}

/**
 * The compiler holds only `refusal` to this list. Codes given to the schemas below are plain
 * strings, so a new one there must be added here by hand.
 */
export type AgentTaskErrorCode =
  | "AGENT_GRAPH_CONCURRENCY_INVALID"
  | "AGENT_GRAPH_NOT_RUNNING"
  | "AGENT_GRAPH_TASK_LIMIT"
  | "AGENT_TASK_ATTEMPT_LIMIT_INVALID"
  | "AGENT_TASK_ATTEMPT_MISMATCH"
  | "AGENT_TASK_DEPENDENCY_NOT_FOUND"
  | "AGENT_TASK_DEPTH_EXCEEDED"
  | "AGENT_TASK_DUPLICATE"
  | "AGENT_TASK_FIELD_INVALID"
  | "AGENT_TASK_HANDOFF_TOO_LARGE"
  | "AGENT_TASK_LEASE_EXPIRED"
  | "AGENT_TASK_LEASE_INVALID"
  | "AGENT_TASK_NOT_FOUND"
  | "AGENT_TASK_NOT_RUNNING"
  | "AGENT_TASK_SELF_DEPENDENCY"
  | "AGENT_TASK_TIME_INVALID";

/**
 * Ended tasks count too, since they stay in the graph.
 */
const MAX_TASKS = 256;
const MAX_OBJECTIVE_CHARS = 2000;
const MAX_HANDOFF_CHARS = 16_000;
/**
 * Longer error texts are cut to this length, whereas a handoff over its limit is refused.
 */
const MAX_ERROR_CHARS = 2000;
const DEFAULT_LEASE_MS = 60_000;
const MAX_LEASE_MS = 24 * 60 * 60 * 1000;

const CONCURRENCY_INVALID = "AGENT_GRAPH_CONCURRENCY_INVALID";
/**
 * Not rounded, unlike the `wholeNumber` fields: 2.5 is refused here, while an attempt limit of 2.5
 * becomes 2.
 */
const CONCURRENCY = z.int(CONCURRENCY_INVALID).min(1, CONCURRENCY_INVALID).max(32, CONCURRENCY_INVALID);
const NAME = textLine("AGENT_TASK_FIELD_INVALID");
const OBJECTIVE = textLine("AGENT_TASK_FIELD_INVALID", { max: MAX_OBJECTIVE_CHARS });
const TIME = wholeNumber("AGENT_TASK_TIME_INVALID", 0);
/**
 * Rounded down before the range is tested: 1.9 passes as 1, and 2 is refused.
 */
const DEPTH = wholeNumber("AGENT_TASK_DEPTH_EXCEEDED", 0, 1);
const ATTEMPT_LIMIT = wholeNumber("AGENT_TASK_ATTEMPT_LIMIT_INVALID", 1, 10);
const LEASE = wholeNumber("AGENT_TASK_LEASE_INVALID", 1, MAX_LEASE_MS);
const HANDOFF = z.coerce.string().trim().max(MAX_HANDOFF_CHARS, "AGENT_TASK_HANDOFF_TOO_LARGE");

export function createAgentTaskGraph(input: NewAgentTaskGraph): AgentTaskGraph {
  const now = timeOf(input.now);
  const maxConcurrency = checked(CONCURRENCY, input.maxConcurrency ?? 4);
  return {
    schemaVersion: 1,
    id: checked(NAME, input.id || `graph_${randomUUID()}`, "id"),
    taskRunId: checked(NAME, input.taskRunId, "taskRunId"),
    sessionId: checked(NAME, input.sessionId, "sessionId"),
    principalId: checked(NAME, input.principalId, "principalId"),
    status: "running",
    revision: 0,
    maxConcurrency,
    tasks: {},
    createdAt: now,
    updatedAt: now,
  };
}

/** A task can only wait for tasks that are already there, so no circle can arise. */
export function addAgentTask(graph: AgentTaskGraph, input: NewAgentTask): AgentTask {
  // Without a time of its own, an added task leaves the graph's `updatedAt` where it stands.
  const now = input.now === undefined ? graph.updatedAt : timeOf(input.now);
  if (graph.status !== "running") throw refusal("AGENT_GRAPH_NOT_RUNNING");
  if (Object.keys(graph.tasks).length >= MAX_TASKS) throw refusal("AGENT_GRAPH_TASK_LIMIT");
  const id = checked(NAME, input.id || `agent_task_${randomUUID()}`, "task.id");
  if (findTask(graph, id)) throw refusal("AGENT_TASK_DUPLICATE", id);
  const depth = checked(DEPTH, input.depth ?? 1) === 0 ? 0 : 1;
  const dependsOn = dependenciesOf(graph, id, input.dependsOn ?? []);
  const maxAttempts = checked(ATTEMPT_LIMIT, input.maxAttempts ?? 1);
  // The remaining fields are checked while this object is built, before it enters the graph, so a
  // bad objective leaves no half-added task.
  const task: AgentTask = {
    id,
    objective: checked(OBJECTIVE, input.objective, "objective"),
    agentId: checked(NAME, input.agentId || id, "agentId"),
    depth,
    dependsOn,
    ...startOf(graph, dependsOn),
    replaySafe: input.replaySafe === true,
    maxAttempts,
    attemptCount: 0,
    activeAttemptId: "",
    workerId: "",
    leaseExpiresAt: null,
    handoff: "",
    createdAt: graph.updatedAt,
    updatedAt: graph.updatedAt,
    attempts: [],
  };
  // Defined, not assigned: a task may be called "__proto__".
  Object.defineProperty(graph.tasks, id, {
    value: task,
    enumerable: true,
    writable: true,
    configurable: true,
  });
  // No `settle` is needed, even for a task that starts out cancelled: a running graph that already
  // has tasks still holds one that has not ended.
  touch(graph, now);
  return task;
}

/** Gives nothing, and changes nothing, when the task is not to be had. */
export function claimAgentTask(
  graph: AgentTaskGraph,
  taskId: string,
  input: AgentTaskClaimInput,
): AgentTaskClaim | null {
  const now = timeOf(input.now);
  if (!hasFreePlace(graph)) return null;
  const task = findTask(graph, checked(NAME, taskId, "taskId"));
  return task?.status === "ready" ? startAttempt(graph, task, input, now) : null;
}

/** Claims the ready task that has waited longest. */
export function claimReadyTask(graph: AgentTaskGraph, input: AgentTaskClaimInput): AgentTaskClaim | null {
  const now = timeOf(input.now);
  if (!hasFreePlace(graph)) return null;
  // Order follows `createdAt`, not the moment of becoming ready: a task created at 100 and
  // released at 900 goes before one created at 200. Equal times are decided by id, which keeps the
  // choice repeatable.
  const [task] = tasksOf(graph)
    .filter(({ status }) => status === "ready")
    .sort((left, right) => left.createdAt - right.createdAt || (left.id < right.id ? -1 : 1));
  return task ? startAttempt(graph, task, input, now) : null;
}

/** Never shortens a lease. */
export function renewAgentTaskLease(
  graph: AgentTaskGraph,
  taskId: string,
  input: AgentTaskWorker & { leaseMs?: number },
): AgentTaskLease {
  const now = timeOf(input.now);
  const { task } = provenAttempt(graph, taskId, input);
  const leaseMs = leaseOf(input.leaseMs);
  // A lease ending exactly at `now` has already run out. The worker cannot extend it any more,
  // though it may still complete or fail the attempt.
  if (task.leaseExpiresAt === null || task.leaseExpiresAt <= now) throw refusal("AGENT_TASK_LEASE_EXPIRED");
  // With a lease until 100000 and `now` 50000, asking for 10000 gives 60000 and the old end stays;
  // asking for 60000 moves it to 110000.
  const leaseExpiresAt = Math.max(task.leaseExpiresAt, now + leaseMs);
  task.leaseExpiresAt = leaseExpiresAt;
  task.updatedAt = now;
  touch(graph, now);
  return { taskId: task.id, attemptId: task.activeAttemptId, workerId: task.workerId, leaseExpiresAt };
}

/** Accepted also after the lease has run out, as long as nobody has taken it away. */
export function completeAgentTask(
  graph: AgentTaskGraph,
  taskId: string,
  input: AgentTaskWorker & { handoff?: string },
): AgentTask {
  const now = timeOf(input.now);
  const { task, attempt } = provenAttempt(graph, taskId, input);
  // Must come before the attempt is marked, or a handoff that is too long would leave the attempt
  // completed and the task running.
  const handoff = checked(HANDOFF, input.handoff ?? "");
  Object.assign(attempt, { status: "completed", endedAt: now });
  leave(task, "completed", now);
  task.handoff = handoff;
  // Works only after `leave` has set "completed", since the waiting tasks look at that status.
  releaseWaitingTasks(graph, now);
  settle(graph, now);
  return task;
}

export function failAgentTask(
  graph: AgentTaskGraph,
  taskId: string,
  input: AgentTaskWorker & { error?: string },
): AgentTask {
  const now = timeOf(input.now);
  const { task, attempt } = provenAttempt(graph, taskId, input);
  const error = shortError(input.error, "worker failed");
  Object.assign(attempt, { status: "failed", endedAt: now, error });
  retryOrFail(graph, task, error, now);
  settle(graph, now);
  return task;
}

/** False, without a change, when the task has already ended. */
export function cancelAgentTask(
  graph: AgentTaskGraph,
  taskId: string,
  input: { reason?: string; now?: number } = {},
): boolean {
  const now = timeOf(input.now);
  const task = findTask(graph, taskId);
  if (!task) throw refusal("AGENT_TASK_NOT_FOUND", taskId);
  if (hasEnded(task)) return false;
  // Blocked and ready tasks have no attempt under way, so there may be none to close.
  const attempt = activeAttempt(task);
  if (attempt) Object.assign(attempt, { status: "cancelled", endedAt: now });
  leave(task, "cancelled", now, shortError(input.reason, "cancelled"));
  cancelDependents(graph, task.id, "dependency_cancelled", now);
  settle(graph, now);
  return true;
}

/** Takes away every lease that has run out, and names the tasks that lost theirs. */
export function expireAgentTaskLeases(graph: AgentTaskGraph, input: { now?: number } = {}): string[] {
  const now = timeOf(input.now);
  // A running task without an end time reads as 0 and so counts as run out.
  const expired = tasksOf(graph).filter(
    ({ status, leaseExpiresAt }) => status === "running" && (leaseExpiresAt ?? 0) <= now,
  );
  for (const task of expired) {
    const attempt = activeAttempt(task);
    if (attempt) Object.assign(attempt, { status: "orphaned", endedAt: now, error: "lease_expired" });
    retryOrFail(graph, task, "lease_expired", now);
  }
  // Once for the whole batch: three lost leases raise the revision by one, and none leaves it
  // alone.
  if (expired.length > 0) settle(graph, now);
  return expired.map(({ id }) => id);
}

function refusal(code: AgentTaskErrorCode, detail?: string): CodedError<AgentTaskErrorCode> {
  return new CodedError(code, detail);
}

function timeOf(now: number | undefined): number {
  return checked(TIME, now ?? Date.now());
}

function shortError(given: string | undefined, usual: string): string {
  return String(given || usual).slice(0, MAX_ERROR_CHARS);
}

function leaseOf(given: number | undefined): number {
  return checked(LEASE, given ?? DEFAULT_LEASE_MS);
}

function tasksOf(graph: AgentTaskGraph): AgentTask[] {
  return Object.values(graph.tasks);
}

function findTask(graph: AgentTaskGraph, taskId: string): AgentTask | undefined {
  // Own keys only, so an id such as "constructor" does not find what the object inherits.
  return Object.hasOwn(graph.tasks, taskId) ? graph.tasks[taskId] : undefined;
}

function hasEnded({ status }: AgentTask): boolean {
  return status === "completed" || status === "failed" || status === "cancelled";
}

function dependenciesOf(graph: AgentTaskGraph, taskId: string, given: readonly string[]): string[] {
  // Names are trimmed before the Set drops repeats: "a", " a " and "b" give "a" and "b".
  const ids = [...new Set(given.map((id) => checked(NAME, id, "dependsOn")))];
  // Tested before the search for missing tasks: the new task is not in the graph yet and would
  // otherwise be reported as not found.
  if (ids.includes(taskId)) throw refusal("AGENT_TASK_SELF_DEPENDENCY");
  const missing = ids.find((id) => !findTask(graph, id));
  if (missing !== undefined) throw refusal("AGENT_TASK_DEPENDENCY_NOT_FOUND", missing);
  return ids;
}

/** A task that is added late finds what became of its dependencies. */
function startOf(graph: AgentTaskGraph, dependsOn: readonly string[]): Pick<AgentTask, "status" | "error"> {
  // A failed dependency outweighs a cancelled one. With no dependencies `every` is true, and the
  // task starts ready.
  const statuses = dependsOn.map((id) => findTask(graph, id)?.status);
  if (statuses.includes("failed")) return { status: "cancelled", error: "dependency_failed" };
  if (statuses.includes("cancelled")) return { status: "cancelled", error: "dependency_cancelled" };
  return { status: statuses.every((status) => status === "completed") ? "ready" : "blocked", error: "" };
}

function hasFreePlace(graph: AgentTaskGraph): boolean {
  const running = tasksOf(graph).filter(({ status }) => status === "running").length;
  return graph.status === "running" && running < graph.maxConcurrency;
}

function startAttempt(
  graph: AgentTaskGraph,
  task: AgentTask,
  input: AgentTaskClaimInput,
  now: number,
): AgentTaskClaim {
  const workerId = checked(NAME, input.workerId, "workerId");
  const leaseExpiresAt = now + leaseOf(input.leaseMs);
  const attemptId = `attempt_${randomUUID()}`;
  task.attempts.push({
    id: attemptId,
    workerId,
    status: "running",
    startedAt: now,
    endedAt: null,
    error: "",
  });
  Object.assign(task, {
    status: "running",
    activeAttemptId: attemptId,
    workerId,
    leaseExpiresAt,
    updatedAt: now,
  });
  // Counted at the claim, so an attempt that is lost with its lease uses up the limit like a
  // failed one.
  task.attemptCount += 1;
  touch(graph, now);
  return {
    graphId: graph.id,
    sessionId: graph.sessionId,
    taskId: task.id,
    attemptId,
    workerId,
    leaseExpiresAt,
  };
}

function activeAttempt(task: AgentTask): AgentTaskAttempt | undefined {
  return task.attempts.find(({ id, status }) => id === task.activeAttemptId && status === "running");
}

function provenAttempt(
  graph: AgentTaskGraph,
  taskId: string,
  { attemptId, workerId }: AgentTaskWorker,
): { task: AgentTask; attempt: AgentTaskAttempt } {
  const task = findTask(graph, taskId);
  if (task?.status !== "running") throw refusal("AGENT_TASK_NOT_RUNNING", taskId);
  const attempt = activeAttempt(task);
  if (!attempt || task.activeAttemptId !== attemptId || task.workerId !== workerId)
    throw refusal("AGENT_TASK_ATTEMPT_MISMATCH", taskId);
  return { task, attempt };
}

/**
 * Without an `error` argument the task keeps the text it had. Callers raise the revision
 * themselves.
 */
function leave(task: AgentTask, status: AgentTaskStatus, now: number, error = task.error): void {
  Object.assign(task, {
    status,
    activeAttemptId: "",
    workerId: "",
    leaseExpiresAt: null,
    updatedAt: now,
    error,
  });
}

function retryOrFail(graph: AgentTaskGraph, task: AgentTask, error: string, now: number): void {
  // With a limit of 3, the third failure finds 3 < 3 false and is final. A task that is not
  // replay-safe fails at its first failure, whatever its limit.
  const again = task.replaySafe && task.attemptCount < task.maxAttempts;
  leave(task, again ? "ready" : "failed", now, error);
  if (!again) cancelDependents(graph, task.id, "dependency_failed", now);
}

function cancelDependents(graph: AgentTaskGraph, endedId: string, reason: string, now: number): void {
  for (const task of tasksOf(graph)) {
    if (hasEnded(task) || !task.dependsOn.includes(endedId)) continue;
    // Marked before going deeper, so a task reached along two paths is cancelled once. The same
    // reason is passed down the whole chain.
    leave(task, "cancelled", now, reason);
    cancelDependents(graph, task.id, reason, now);
  }
}

function releaseWaitingTasks(graph: AgentTaskGraph, now: number): void {
  for (const task of tasksOf(graph)) {
    const free = task.dependsOn.every((id) => findTask(graph, id)?.status === "completed");
    // `free` is also true for tasks that depend on nothing or have ended, so only blocked ones may
    // move.
    if (task.status === "blocked" && free) leave(task, "ready", now);
  }
}

/** The graph has ended when all its tasks have. */
function settle(graph: AgentTaskGraph, now: number): void {
  const tasks = tasksOf(graph);
  // An empty graph keeps running, or it would end before its first task. One failed or cancelled
  // task among completed ones makes the graph "failed".
  if (tasks.length > 0 && tasks.every(hasEnded))
    graph.status = tasks.every(({ status }) => status === "completed") ? "completed" : "failed";
  touch(graph, now);
}

function touch(graph: AgentTaskGraph, now: number): void {
  // The store saves only when this number has moved, so an operation that edits the graph without
  // coming through here would lose its change.
  graph.revision += 1;
  graph.updatedAt = now;
}
