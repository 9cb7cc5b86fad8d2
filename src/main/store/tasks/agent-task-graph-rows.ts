/*
 * Reads and writes agent task graphs as rows of four tables: the graph, its tasks, the edges
 * between them and their attempts. Reading checks the conversation first and then joins the rows
 * into one object. Changing a stored graph starts with its own row, whose revision must still be
 * the one the caller read. None of these functions opens a transaction, so a caller who needs the
 * statements to succeed or fail together has to provide one.
 */
import type { Db } from "../db/index.ts";
import type { AgentTask, AgentTaskAttempt, AgentTaskGraph, AgentTaskLease } from "./agent-task-graph.ts";
import { CodedError } from "./coded-error.ts";

/** Every access names its conversation: nobody learns of a graph outside their own. */
export interface AgentGraphScope {
  graphId: string;
  sessionId: string;
}

/**
 * The two omitted fields are not columns of the graph's row; `readGraph` adds them.
 */
type GraphRow = Omit<AgentTaskGraph, "schemaVersion" | "tasks">;
/**
 * SQLite has no boolean type, so `replaySafe` arrives as a number. Dependencies and attempts come
 * from tables of their own.
 */
type TaskRow = Omit<AgentTask, "dependsOn" | "attempts" | "replaySafe"> & { replaySafe: number };
type AttemptRow = AgentTaskAttempt & { taskId: string };

/**
 * The row is looked up by its id alone and the session compared afterwards, which is why an
 * unknown graph and one of another conversation end in different codes.
 */
export function readGraphRow(db: Db, { graphId, sessionId }: AgentGraphScope): GraphRow {
  const row = db.get<GraphRow>(
    `SELECT id, task_run_id AS taskRunId, session_id AS sessionId, principal_id AS principalId, status, revision,
       max_concurrency AS maxConcurrency, created_at AS createdAt, updated_at AS updatedAt
     FROM agent_task_graphs WHERE id = ?`,
    graphId,
  );
  if (!row) throw new CodedError("AGENT_GRAPH_NOT_FOUND", graphId);
  if (row.sessionId !== sessionId) throw new CodedError("AGENT_GRAPH_SCOPE_MISMATCH", graphId);
  return row;
}

export function readGraph(db: Db, scope: AgentGraphScope): AgentTaskGraph {
  const row = readGraphRow(db, scope);
  // A map takes any id as a key, even `__proto__`, and `Object.fromEntries` later makes each an
  // own property. Assigning to a plain object would set its prototype instead and lose the task.
  const tasks = new Map(
    db
      .all<TaskRow>(
        `SELECT id, objective, agent_id AS agentId, depth, status, replay_safe AS replaySafe,
           max_attempts AS maxAttempts, attempt_count AS attemptCount, active_attempt_id AS activeAttemptId,
           worker_id AS workerId, lease_expires_at AS leaseExpiresAt, handoff, error, created_at AS createdAt,
           updated_at AS updatedAt
         FROM agent_tasks WHERE graph_id = ? ORDER BY created_at, id`,
        row.id,
      )
      .map((task): [string, AgentTask] => [
        task.id,
        { ...task, replaySafe: task.replaySafe === 1, dependsOn: [], attempts: [] },
      ]),
  );
  const edges = db.all<{ taskId: string; dependsOn: string }>(
    "SELECT task_id AS taskId, depends_on_task_id AS dependsOn FROM agent_task_edges WHERE graph_id = ?",
    row.id,
  );
  // Fills the empty arrays made above. An edge whose task is not among those read is passed over.
  for (const { taskId, dependsOn } of edges) tasks.get(taskId)?.dependsOn.push(dependsOn);
  const attempts = db.all<AttemptRow>(
    `SELECT id, task_id AS taskId, worker_id AS workerId, status, started_at AS startedAt, ended_at AS endedAt, error
     FROM agent_task_attempts WHERE graph_id = ? ORDER BY started_at, id`,
    row.id,
  );
  // `taskId` serves only to find the task and is taken off, since an `AgentTaskAttempt` does not
  // carry it.
  for (const { taskId, ...attempt } of attempts) tasks.get(taskId)?.attempts.push(attempt);
  return { schemaVersion: 1, ...row, tasks: Object.fromEntries(tasks) };
}

export function insertGraph(db: Db, graph: AgentTaskGraph): void {
  db.run(
    `INSERT INTO agent_task_graphs (id, task_run_id, session_id, principal_id, status, revision, max_concurrency,
       created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    graph.id,
    graph.taskRunId,
    graph.sessionId,
    graph.principalId,
    graph.status,
    graph.revision,
    graph.maxConcurrency,
    graph.createdAt,
    graph.updatedAt,
  );
  insertTasks(db, graph);
}

/** Replaces the stored graph, unless it changed since the expected revision was read. */
export function saveGraph(db: Db, graph: AgentTaskGraph, expectedRevision: number): void {
  // This must come first: on a conflict it throws before any row of the stored graph is deleted.
  saveGraphRow(db, graph, expectedRevision);
  // Attempts and edges name tasks, so they are removed before the tasks themselves.
  db.run("DELETE FROM agent_task_attempts WHERE graph_id = ?", graph.id);
  db.run("DELETE FROM agent_task_edges WHERE graph_id = ?", graph.id);
  db.run("DELETE FROM agent_tasks WHERE graph_id = ?", graph.id);
  insertTasks(db, graph);
}

/** In place of `saveGraph`, where nothing but one lease has changed. */
export function saveLease(
  db: Db,
  graph: AgentTaskGraph,
  expectedRevision: number,
  lease: AgentTaskLease,
): void {
  // A lease is guarded by the revision too, so it cannot be written over a graph that has changed
  // in the meantime.
  saveGraphRow(db, graph, expectedRevision);
  // Only these two columns of the one task are written, and its `updated_at` is the graph's. Any
  // other difference in `graph.tasks` is not stored.
  db.run(
    "UPDATE agent_tasks SET lease_expires_at = ?, updated_at = ? WHERE graph_id = ? AND id = ?",
    lease.leaseExpiresAt,
    graph.updatedAt,
    graph.id,
    lease.taskId,
  );
}

/**
 * The comparison and the write are one statement, so no other change can slip in between. The
 * caller sets the new number: with `expectedRevision` 4 and `graph.revision` 5, the first writer
 * moves the row to 5, and a second one that also expects 4 matches nothing.
 */
function saveGraphRow(db: Db, graph: AgentTaskGraph, expectedRevision: number): void {
  const { changes } = db.run(
    `UPDATE agent_task_graphs SET status = ?, revision = ?, max_concurrency = ?, updated_at = ?
     WHERE id = ? AND session_id = ? AND revision = ?`,
    graph.status,
    graph.revision,
    graph.maxConcurrency,
    graph.updatedAt,
    graph.id,
    graph.sessionId,
    expectedRevision,
  );
  // No row matches either if the id or the session is wrong; that is reported as a conflict as
  // well.
  if (changes !== 1) throw new CodedError("AGENT_GRAPH_REVISION_CONFLICT", graph.id);
}

/** All tasks come first, since an edge may name any of them. */
function insertTasks(db: Db, graph: AgentTaskGraph): void {
  const tasks = Object.values(graph.tasks);
  // Inserted in the order of the object's keys, without sorting by dependency.
  for (const task of tasks) insertTask(db, graph.id, task);
  for (const task of tasks) {
    for (const dependsOn of task.dependsOn)
      db.run(
        "INSERT INTO agent_task_edges (graph_id, task_id, depends_on_task_id) VALUES (?, ?, ?)",
        graph.id,
        task.id,
        dependsOn,
      );
    for (const attempt of task.attempts) insertAttempt(db, graph.id, task.id, attempt);
  }
}

/**
 * Values are bound by position, so a new column needs its place in the list, the placeholders and
 * the arguments alike. `replaySafe` is written as 1 or 0, which `readGraph` turns back by
 * comparing with 1.
 */
function insertTask(db: Db, graphId: string, task: AgentTask): void {
  db.run(
    `INSERT INTO agent_tasks (graph_id, id, objective, agent_id, depth, status, replay_safe, max_attempts,
       attempt_count, active_attempt_id, worker_id, lease_expires_at, handoff, error, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    graphId,
    task.id,
    task.objective,
    task.agentId,
    task.depth,
    task.status,
    task.replaySafe ? 1 : 0,
    task.maxAttempts,
    task.attemptCount,
    task.activeAttemptId,
    task.workerId,
    task.leaseExpiresAt,
    task.handoff,
    task.error,
    task.createdAt,
    task.updatedAt,
  );
}

/**
 * The task's id is passed separately because the attempt lacks it; `readGraph` needs the column to
 * return the attempt to its task.
 */
function insertAttempt(db: Db, graphId: string, taskId: string, attempt: AgentTaskAttempt): void {
  db.run(
    `INSERT INTO agent_task_attempts (id, graph_id, task_id, worker_id, status, started_at, ended_at, error)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    attempt.id,
    graphId,
    taskId,
    attempt.workerId,
    attempt.status,
    attempt.startedAt,
    attempt.endedAt,
    attempt.error,
  );
}
