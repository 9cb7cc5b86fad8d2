/** Finished jobs that are to wake their conversation. A query must repeat these words to be served by the index. */
export const WANTS_WAKE = `status IN ('succeeded', 'failed', 'outcome_unknown')
  AND replay_policy IN ('idempotent', 'inspect') AND owner_scope <> 'legacy-local'`;

/** Has no version: whichever process opens the file makes what is missing. */
export const LONG_TASK_SCHEMA = `
  CREATE TABLE IF NOT EXISTS long_task_jobs (
    id TEXT PRIMARY KEY,
    owner_scope TEXT NOT NULL,
    session_id TEXT NOT NULL,
    project_id TEXT NOT NULL,
    turn_id TEXT NOT NULL,
    command TEXT NOT NULL,
    args_json TEXT NOT NULL DEFAULT '[]',
    cwd TEXT NOT NULL,
    replay_policy TEXT NOT NULL DEFAULT 'never',
    idempotency_key TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'starting',
    version INTEGER NOT NULL DEFAULT 1,
    fencing_epoch INTEGER NOT NULL DEFAULT 0,
    lease_holder TEXT,
    lease_expires_at INTEGER,
    progress_seq INTEGER NOT NULL DEFAULT 0,
    progress_json TEXT NOT NULL DEFAULT '{}',
    last_progress_at INTEGER,
    last_observed_at INTEGER,
    pid INTEGER,
    process_identity_json TEXT NOT NULL DEFAULT '{}',
    stdout_path TEXT,
    stderr_path TEXT,
    output_files_json TEXT NOT NULL DEFAULT '[]',
    exit_code INTEGER,
    signal TEXT,
    error TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    terminal_at INTEGER
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_long_task_idempotency
    ON long_task_jobs (owner_scope, session_id, project_id, idempotency_key);
  CREATE INDEX IF NOT EXISTS idx_long_task_scope_status
    ON long_task_jobs (owner_scope, session_id, project_id, status, created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_long_task_status ON long_task_jobs (status, created_at);
  CREATE INDEX IF NOT EXISTS idx_long_task_wants_wake ON long_task_jobs (id) WHERE ${WANTS_WAKE};

  CREATE TABLE IF NOT EXISTS long_task_wakes (
    id TEXT PRIMARY KEY,
    job_id TEXT NOT NULL UNIQUE REFERENCES long_task_jobs (id),
    owner_scope TEXT NOT NULL,
    session_id TEXT NOT NULL,
    project_id TEXT NOT NULL,
    turn_id TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    version INTEGER NOT NULL DEFAULT 1,
    fencing_epoch INTEGER NOT NULL DEFAULT 0,
    lease_holder TEXT,
    lease_expires_at INTEGER,
    attempt_count INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    delivered_at INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_long_task_wakes_pending
    ON long_task_wakes (status, lease_expires_at, created_at);
`;
