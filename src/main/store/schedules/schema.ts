import type { Migration } from "../db/index.ts";

/** The message database reads four columns of the runs while it is brought forward, by these names. */
export const SCHEDULE_MIGRATIONS: readonly Migration[] = [
  (db) =>
    db.exec(`
      CREATE TABLE scheduled_tasks (
        id TEXT PRIMARY KEY,
        owner_principal TEXT NOT NULL,
        project_id TEXT NOT NULL,
        origin_session_id TEXT NOT NULL,
        execution_session_id TEXT,
        title TEXT NOT NULL,
        prompt TEXT NOT NULL,
        schedule_json TEXT NOT NULL,
        schedule_text TEXT NOT NULL,
        permission_mode TEXT NOT NULL,
        enabled INTEGER NOT NULL,
        status TEXT NOT NULL,
        overlap_policy TEXT NOT NULL,
        last_run_at TEXT,
        next_run_at TEXT,
        missed_run_policy TEXT NOT NULL,
        created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL
      );
      CREATE INDEX scheduled_tasks_owner_due ON scheduled_tasks (owner_principal, enabled, next_run_at);
      CREATE TABLE scheduled_task_runs (
        id TEXT PRIMARY KEY,
        task_id TEXT NOT NULL REFERENCES scheduled_tasks(id) ON DELETE CASCADE,
        owner_principal TEXT NOT NULL,
        project_id TEXT NOT NULL,
        origin_session_id TEXT NOT NULL,
        execution_session_id TEXT NOT NULL,
        scheduled_for TEXT NOT NULL,
        occurrence_key TEXT NOT NULL UNIQUE,
        status TEXT NOT NULL,
        lease_owner TEXT,
        lease_expires_at TEXT,
        queued_at TEXT,
        started_at TEXT,
        finished_at TEXT,
        turn_id TEXT,
        queue_item_id TEXT,
        error TEXT,
        manual INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX scheduled_runs_active ON scheduled_task_runs (owner_principal, status, lease_expires_at);
    `),
  (db) =>
    db.exec(`
      ALTER TABLE scheduled_task_runs ADD COLUMN dispatch_attempt_id TEXT;
      ALTER TABLE scheduled_task_runs ADD COLUMN dispatch_started_at INTEGER;
      ALTER TABLE scheduled_task_runs ADD COLUMN engine_accepted_at INTEGER;
      CREATE INDEX scheduled_runs_turn_reconcile
        ON scheduled_task_runs (owner_principal, execution_session_id, turn_id);
    `),
  // A task that runs every minute gathers half a million runs a year, and its last is found without reading them.
  (db) => db.exec("CREATE INDEX scheduled_runs_of_task ON scheduled_task_runs (task_id)"),
  (db) => db.exec("ALTER TABLE scheduled_tasks ADD COLUMN reminds INTEGER NOT NULL DEFAULT 0"),
  (db) => db.exec("ALTER TABLE scheduled_tasks ADD COLUMN time_zone TEXT NOT NULL DEFAULT ''"),
  (db) =>
    db.exec(`
      CREATE TABLE scheduled_task_changes (
        task_id TEXT NOT NULL REFERENCES scheduled_tasks(id) ON DELETE CASCADE,
        changed_at TEXT NOT NULL,
        written_in TEXT NOT NULL,
        before_json TEXT NOT NULL
      );
      CREATE INDEX scheduled_changes_of_task ON scheduled_task_changes (task_id);
    `),
  (db) => db.exec("ALTER TABLE scheduled_task_runs ADD COLUMN is_shown INTEGER NOT NULL DEFAULT 0"),
  (db) => db.exec("ALTER TABLE scheduled_tasks ADD COLUMN knows_private INTEGER NOT NULL DEFAULT 0"),
  (db) =>
    db.exec(`
      CREATE TABLE reminder_cards (
        owner_principal TEXT NOT NULL,
        session_id TEXT NOT NULL,
        due_at TEXT NOT NULL,
        PRIMARY KEY (owner_principal, due_at, session_id)
      );
    `),
  (db) => db.exec("ALTER TABLE scheduled_tasks ADD COLUMN character_id TEXT NOT NULL DEFAULT ''"),
  (db) =>
    db.exec(`
      CREATE TABLE offered_cards (
        message_id TEXT PRIMARY KEY,
        owner_principal TEXT NOT NULL,
        session_id TEXT NOT NULL
      );
    `),
];
