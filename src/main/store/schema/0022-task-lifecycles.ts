/*
 * Creates the table of task lifecycles, at most one row per turn of a session, then compares the
 * columns really present with two that may be lacking and adds those.
 */
import type { Db } from "../db/index.ts";

/** Files of an earlier build may hold this table without its delivery status and process job: they gain both. */
export function migrateTaskLifecycleSchema(db: Db): void {
  // An existing table is skipped without a look at its columns, hence the check further down. The
  // indexes use neither of the two columns added there, so they can be built first.
  db.exec(`
    CREATE TABLE IF NOT EXISTS task_lifecycles (
      session_id TEXT NOT NULL,
      owner_scope TEXT NOT NULL,
      task_id TEXT NOT NULL,
      turn_id TEXT NOT NULL,
      status TEXT NOT NULL,
      delivery_status TEXT NOT NULL DEFAULT 'pending',
      version INTEGER NOT NULL,
      graph_id TEXT NOT NULL DEFAULT '',
      attempt_id TEXT NOT NULL DEFAULT '',
      checkpoint_id TEXT NOT NULL DEFAULT '',
      process_job_id TEXT NOT NULL DEFAULT '',
      task_core_fingerprint TEXT NOT NULL DEFAULT '',
      verification_json TEXT NOT NULL DEFAULT '{}',
      delivery_json TEXT NOT NULL DEFAULT '{}',
      metadata_json TEXT NOT NULL DEFAULT '{}',
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (session_id, turn_id),
      UNIQUE (owner_scope, task_id, turn_id)
    );
    CREATE INDEX IF NOT EXISTS idx_task_lifecycles_owner_status
      ON task_lifecycles (owner_scope, status, updated_at);
    CREATE INDEX IF NOT EXISTS idx_task_lifecycles_graph ON task_lifecycles (owner_scope, graph_id, updated_at);
  `);
  // Read after the CREATE, so a table made just now already shows both names and neither ALTER
  // runs.
  const present = new Set(
    db
      .all<{ name: string }>("SELECT name FROM pragma_table_info('task_lifecycles')")
      .map((column) => column.name),
  );
  // A repeated ADD COLUMN would fail. The default is required, because rows already stored need a
  // value for a NOT NULL column.
  if (!present.has("delivery_status")) {
    db.exec("ALTER TABLE task_lifecycles ADD COLUMN delivery_status TEXT NOT NULL DEFAULT 'pending';");
  }
  if (!present.has("process_job_id")) {
    db.exec("ALTER TABLE task_lifecycles ADD COLUMN process_job_id TEXT NOT NULL DEFAULT '';");
  }
}
