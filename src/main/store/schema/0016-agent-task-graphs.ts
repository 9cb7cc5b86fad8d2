/*
 * Creates the tables for graphs of agent tasks: the graph, its tasks, the edges that say which
 * task depends on which, the attempts at each task, and the messages between agents. A task row
 * carries its present worker, lease and attempt count, while the attempts table keeps a row for
 * each try. Everything hangs on the graph row, directly or through a task.
 */
import type { Db } from "../db/index.ts";

export function migrateAgentTaskGraphSchema(db: Db): void {
  // Task ids are unique only within a graph, so edges and attempts refer to a task by both
  // columns. With foreign keys enforced, deleting a graph removes its tasks and messages, and the
  // tasks take their edges and attempts along. The edge (g, b, a) means that b depends on a; the
  // keys demand that both exist in g but don't detect a cycle. The lease index leaves out the
  // graph, so expired leases can be sought across all graphs; a null lease never matches a time
  // comparison.
  db.exec(`
    CREATE TABLE IF NOT EXISTS agent_task_graphs (
      id TEXT PRIMARY KEY,
      task_run_id TEXT NOT NULL,
      session_id TEXT NOT NULL,
      principal_id TEXT NOT NULL,
      status TEXT NOT NULL,
      revision INTEGER NOT NULL,
      max_concurrency INTEGER NOT NULL,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_agent_graph_session ON agent_task_graphs (session_id, status, updated_at);

    CREATE TABLE IF NOT EXISTS agent_tasks (
      graph_id TEXT NOT NULL REFERENCES agent_task_graphs (id) ON DELETE CASCADE,
      id TEXT NOT NULL,
      objective TEXT NOT NULL,
      agent_id TEXT NOT NULL,
      depth INTEGER NOT NULL,
      status TEXT NOT NULL,
      replay_safe INTEGER NOT NULL,
      max_attempts INTEGER NOT NULL,
      attempt_count INTEGER NOT NULL,
      active_attempt_id TEXT NOT NULL DEFAULT '',
      worker_id TEXT NOT NULL DEFAULT '',
      lease_expires_at INTEGER,
      handoff TEXT NOT NULL DEFAULT '',
      error TEXT NOT NULL DEFAULT '',
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (graph_id, id)
    );
    CREATE INDEX IF NOT EXISTS idx_agent_tasks_ready ON agent_tasks (graph_id, status, created_at);
    CREATE INDEX IF NOT EXISTS idx_agent_tasks_lease ON agent_tasks (status, lease_expires_at);

    CREATE TABLE IF NOT EXISTS agent_task_edges (
      graph_id TEXT NOT NULL,
      task_id TEXT NOT NULL,
      depends_on_task_id TEXT NOT NULL,
      PRIMARY KEY (graph_id, task_id, depends_on_task_id),
      FOREIGN KEY (graph_id, task_id) REFERENCES agent_tasks (graph_id, id) ON DELETE CASCADE,
      FOREIGN KEY (graph_id, depends_on_task_id) REFERENCES agent_tasks (graph_id, id) ON DELETE CASCADE
    );

    CREATE TABLE IF NOT EXISTS agent_task_attempts (
      id TEXT PRIMARY KEY,
      graph_id TEXT NOT NULL,
      task_id TEXT NOT NULL,
      worker_id TEXT NOT NULL,
      status TEXT NOT NULL,
      started_at INTEGER NOT NULL,
      ended_at INTEGER,
      error TEXT NOT NULL DEFAULT '',
      FOREIGN KEY (graph_id, task_id) REFERENCES agent_tasks (graph_id, id) ON DELETE CASCADE
    );
    CREATE INDEX IF NOT EXISTS idx_agent_attempt_task ON agent_task_attempts (graph_id, task_id, started_at);

    CREATE TABLE IF NOT EXISTS agent_mailbox_messages (
      id TEXT PRIMARY KEY,
      graph_id TEXT NOT NULL REFERENCES agent_task_graphs (id) ON DELETE CASCADE,
      session_id TEXT NOT NULL,
      from_agent_id TEXT NOT NULL,
      to_agent_id TEXT NOT NULL,
      body TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      acknowledged_at INTEGER
    );
    CREATE INDEX IF NOT EXISTS idx_agent_mailbox_recipient
      ON agent_mailbox_messages (graph_id, session_id, to_agent_id, acknowledged_at, created_at);
  `);
}
