/*
 * Joins the in-memory graph operations to the database, so that callers name a graph by its id and
 * session. Task methods hand a callback to `#change`, which runs it on a freshly read graph and
 * compares revisions to decide whether to save. `restoreSnapshot` takes its own path, because it
 * replaces the stored graph instead of altering it. The mailbox methods work on message rows
 * directly with SQL, after a look at the graph's row, and leave the graph's revision alone.
 */
import { randomUUID } from "node:crypto";
import type { Db } from "../db/index.ts";
import type { AgentTask, AgentTaskClaim, AgentTaskGraph, AgentTaskLease } from "./agent-task-graph.ts";
import {
  type AgentGraphScope,
  insertGraph,
  readGraph,
  readGraphRow,
  saveGraph,
  saveLease,
} from "./agent-task-graph-rows.ts";
import {
  type AgentTaskClaimInput,
  type AgentTaskWorker,
  addAgentTask,
  cancelAgentTask,
  claimAgentTask,
  claimReadyTask,
  completeAgentTask,
  expireAgentTaskLeases,
  failAgentTask,
  type NewAgentTask,
  renewAgentTaskLease,
} from "./agent-task-operations.ts";
import { CodedError } from "./coded-error.ts";

export interface AgentTaskScope extends AgentGraphScope {
  taskId: string;
}

export interface AgentMailboxMessage {
  readonly id: string;
  readonly graphId: string;
  readonly sessionId: string;
  readonly fromAgentId: string;
  readonly toAgentId: string;
  readonly body: string;
  readonly createdAt: number;
  readonly acknowledgedAt: number | null;
}

export interface NewAgentMailboxMessage extends AgentGraphScope {
  id?: string;
  fromAgentId: string;
  toAgentId: string;
  body: string;
  now?: number;
}

/**
 * Compared with `length` after trimming, so it counts UTF-16 units: most emoji take two.
 */
const MAX_BODY_CHARS = 16_000;

/**
 * The agents at work on task runs, and their mailbox, kept across restarts. Each change loads the whole graph,
 * applies one operation to it and saves it, all in one transaction; a refusal is thrown with its code and
 * leaves the graph as it was.
 */
export class AgentTaskGraphStore {
  readonly #db: Db;
  readonly #now: () => number;

  constructor(db: Db, { now = Date.now }: { now?: () => number } = {}) {
    if (!db) throw new CodedError("AGENT_GRAPH_DB_REQUIRED");
    this.#db = db;
    // Serves restoring, lease expiry and the mailbox when a call brings no `now` of its own.
    this.#now = now;
  }

  create(graph: AgentTaskGraph): AgentTaskGraph {
    this.#db.transaction(insertGraph)(this.#db, graph);
    return graph;
  }

  get(graphId: string, sessionId: string): AgentTaskGraph {
    return readGraph(this.#db, { graphId, sessionId });
  }

  /**
   * The task's fields may stand beside the scope or under `task`. In the nested form `id` and
   * `now` are read from `task` alone.
   */
  addTask(input: AgentGraphScope & (NewAgentTask | { task: NewAgentTask })): AgentTask {
    return this.#change(input, (graph) => addAgentTask(graph, "task" in input ? input.task : input));
  }

  /**
   * Null when the task is unknown or not ready, or the graph has no free place; the revision then
   * stands still and nothing is saved.
   */
  claimTask(input: AgentTaskScope & AgentTaskClaimInput): AgentTaskClaim | null {
    return this.#change(input, (graph) => claimAgentTask(graph, input.taskId, input));
  }

  claimReady(input: AgentGraphScope & AgentTaskClaimInput): AgentTaskClaim | null {
    return this.#change(input, (graph) => claimReadyTask(graph, input));
  }

  /**
   * A renewal touches one task's lease and the graph's revision and time, so `saveLease` stands in
   * for `saveGraph` and gets the new lease as its `answer`.
   */
  renew(input: AgentTaskScope & AgentTaskWorker & { leaseMs?: number }): AgentTaskLease {
    return this.#change(input, (graph) => renewAgentTaskLease(graph, input.taskId, input), saveLease);
  }

  complete(input: AgentTaskScope & AgentTaskWorker & { handoff?: string }): AgentTask {
    return this.#change(input, (graph) => completeAgentTask(graph, input.taskId, input));
  }

  /**
   * The task that comes back may be "ready" instead of "failed", when it is replay-safe and has
   * attempts left.
   */
  fail(input: AgentTaskScope & AgentTaskWorker & { error?: string }): AgentTask {
    return this.#change(input, (graph) => failAgentTask(graph, input.taskId, input));
  }

  cancel(input: AgentTaskScope & { reason?: string; now?: number }): boolean {
    return this.#change(input, (graph) => cancelAgentTask(graph, input.taskId, input));
  }

  /** Puts an earlier state back. What ran then is cancelled: its lease is never revived. */
  restoreSnapshot(
    graphId: string,
    sessionId: string,
    snapshot: AgentTaskGraph,
    { now = this.#now() }: { now?: number } = {},
  ): AgentTaskGraph {
    return this.#db.transaction(() => {
      // Read before anything is replaced, because the restored graph must continue the stored
      // count and not the snapshot's older one.
      const { revision } = this.get(graphId, sessionId);
      if (snapshot?.id !== graphId || snapshot.sessionId !== sessionId)
        throw new CodedError("AGENT_GRAPH_SCOPE_MISMATCH", graphId);
      // The cancellations below write into the graph, so they work on a copy and the caller's
      // snapshot stays as it was.
      const graph = structuredClone(snapshot);
      graph.updatedAt = now;
      for (const { id, status } of Object.values(graph.tasks)) {
        if (status === "running")
          cancelAgentTask(graph, id, { reason: "checkpoint_restore_cancelled_lease", now });
      }
      // Overrides both the snapshot's count and what the cancellations added. With 9 stored and a
      // snapshot at 4 holding one running task, cancelling gives 5, and this line makes it 10.
      graph.revision = revision + 1;
      saveGraph(this.#db, graph, revision);
      return this.get(graphId, sessionId);
    })();
  }

  /** Takes away the leases that have run out, in all graphs; gives the number of tasks that lost theirs. */
  expireLeases({ now = this.#now() }: { now?: number } = {}): number {
    // DISTINCT gives a graph once even if several of its leases have run out. The test `<= now`
    // agrees with the one in `expireAgentTaskLeases`, so a lease that ends exactly now is found by
    // both.
    const scopes = this.#db.all<AgentGraphScope>(
      `SELECT DISTINCT g.id AS graphId, g.session_id AS sessionId
       FROM agent_task_graphs g JOIN agent_tasks t ON t.graph_id = g.id
       WHERE t.status = 'running' AND t.lease_expires_at <= ?`,
      now,
    );
    let expired = 0;
    // Each graph gets its own transaction and is judged again on what is read there, so the count
    // comes from the operation and not from the query.
    for (const scope of scopes)
      expired += this.#change(scope, (graph) => expireAgentTaskLeases(graph, { now })).length;
    return expired;
  }

  sendMessage({
    graphId,
    sessionId,
    now = this.#now(),
    ...input
  }: NewAgentMailboxMessage): AgentMailboxMessage {
    // The row is not used; the call is here for its check of the scope, before a message is built.
    readGraphRow(this.#db, { graphId, sessionId });
    const message: AgentMailboxMessage = {
      id: input.id || `mail_${randomUUID()}`,
      graphId,
      sessionId,
      fromAgentId: String(input.fromAgentId ?? "").trim(),
      toAgentId: String(input.toAgentId ?? "").trim(),
      body: String(input.body ?? "").trim(),
      createdAt: now,
      acknowledgedAt: null,
    };
    // Runs on the trimmed text, so a body of blanks alone is refused as empty. When body and
    // agents are both unusable, the body's code is the one thrown.
    if (!message.body || message.body.length > MAX_BODY_CHARS)
      throw new CodedError("AGENT_MAILBOX_BODY_INVALID");
    if (!message.fromAgentId || !message.toAgentId) throw new CodedError("AGENT_MAILBOX_AGENT_INVALID");
    this.#db.run(
      `INSERT INTO agent_mailbox_messages (id, graph_id, session_id, from_agent_id, to_agent_id, body, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
      message.id,
      graphId,
      sessionId,
      message.fromAgentId,
      message.toAgentId,
      message.body,
      now,
    );
    return message;
  }

  /** The oldest first, acknowledged ones too; only those to one agent when it is named. */
  listMessages({ agentId, ...scope }: AgentGraphScope & { agentId?: string }): AgentMailboxMessage[] {
    readGraphRow(this.#db, scope);
    // Without an agent (an empty name counts as none) COALESCE compares the column with itself,
    // which lets each recipient through. Messages of the same time are ordered by id, so the list
    // keeps a stable order.
    return this.#db.all<AgentMailboxMessage>(
      `SELECT id, graph_id AS graphId, session_id AS sessionId, from_agent_id AS fromAgentId,
         to_agent_id AS toAgentId, body, created_at AS createdAt, acknowledged_at AS acknowledgedAt
       FROM agent_mailbox_messages WHERE graph_id = ? AND session_id = ? AND to_agent_id = COALESCE(?, to_agent_id)
       ORDER BY created_at, id`,
      scope.graphId,
      scope.sessionId,
      agentId || null,
    );
  }

  /** True for the one call that acknowledged it. */
  acknowledgeMessage({
    messageId,
    agentId,
    now = this.#now(),
    ...scope
  }: AgentGraphScope & { messageId: string; agentId: string; now?: number }): boolean {
    readGraphRow(this.#db, scope);
    // The test for NULL sits in the update itself, so a second call matches no row and keeps the
    // first time. A wrong recipient, graph or session also matches none and gives false.
    const { changes } = this.#db.run(
      `UPDATE agent_mailbox_messages SET acknowledged_at = ?
       WHERE id = ? AND graph_id = ? AND session_id = ? AND to_agent_id = ? AND acknowledged_at IS NULL`,
      now,
      messageId,
      scope.graphId,
      scope.sessionId,
      agentId,
    );
    return changes === 1;
  }

  /** An operation that changed nothing left the revision alone, and then nothing is written. */
  #change<Answer>(
    scope: AgentGraphScope,
    operation: (graph: AgentTaskGraph) => Answer,
    save: (db: Db, graph: AgentTaskGraph, revision: number, answer: Answer) => void = saveGraph,
  ): Answer {
    return this.#db.transaction(() => {
      const graph = readGraph(this.#db, scope);
      // Copied out first, because the operation changes `graph` in place. A claim on revision 7
      // leaves 8 in the graph, and `save` receives both.
      const { revision } = graph;
      const answer = operation(graph);
      if (graph.revision !== revision) save(this.#db, graph, revision, answer);
      return answer;
    })();
  }
}
