import { fieldsOf, listOf, numberOf, parseJson, textOf } from "../../../shared/values/index.ts";
import type { Db, SqlRow, SqlValue } from "../db/index.ts";
import { clampLimit } from "../events/json.ts";
import {
  type Fence,
  type LeasedRecord,
  type LongTaskJob,
  type LongTaskStatus,
  type LongTaskWake,
  REPLAY_POLICIES,
} from "./records.ts";

export type Columns = Readonly<Record<string, SqlValue>>;

const DEFAULT_LEASE_MS = 30_000;
const MIN_LEASE_MS = 1000;

const count = (value: unknown) => numberOf(value) ?? 0;
const texts = (json: unknown) => listOf(parseJson(json)).map(String);

function leasedRecordOf(row: SqlRow): LeasedRecord {
  return {
    id: textOf(row.id),
    ownerScope: textOf(row.owner_scope),
    sessionId: textOf(row.session_id),
    projectId: textOf(row.project_id),
    turnId: textOf(row.turn_id),
    version: count(row.version),
    fencingEpoch: count(row.fencing_epoch),
    leaseHolder: textOf(row.lease_holder),
    leaseExpiresAt: count(row.lease_expires_at),
    createdAt: count(row.created_at),
    updatedAt: count(row.updated_at),
  };
}

/** A column that cannot be read gives its empty value, so that a damaged row can still be ended and pruned. */
export function jobOf(row: SqlRow): LongTaskJob {
  return {
    ...leasedRecordOf(row),
    command: textOf(row.command),
    args: texts(row.args_json),
    cwd: textOf(row.cwd),
    replayPolicy: REPLAY_POLICIES.find((policy) => policy === row.replay_policy) ?? "never",
    idempotencyKey: textOf(row.idempotency_key),
    status: textOf(row.status) as LongTaskStatus,
    progressSeq: count(row.progress_seq),
    progress: fieldsOf(parseJson(row.progress_json)),
    lastProgressAt: count(row.last_progress_at),
    lastObservedAt: count(row.last_observed_at),
    pid: numberOf(row.pid),
    processIdentity: fieldsOf(parseJson(row.process_identity_json)),
    stdoutPath: textOf(row.stdout_path),
    stderrPath: textOf(row.stderr_path),
    outputFiles: texts(row.output_files_json),
    exitCode: numberOf(row.exit_code),
    signal: textOf(row.signal) || null,
    error: textOf(row.error) || null,
    terminalAt: numberOf(row.terminal_at),
  };
}

export function wakeOf(row: SqlRow): LongTaskWake {
  return {
    ...leasedRecordOf(row),
    jobId: textOf(row.job_id),
    status: textOf(row.status) as LongTaskWake["status"],
    attemptCount: count(row.attempt_count),
    lastError: textOf(row.last_error) || null,
    deliveredAt: numberOf(row.delivered_at),
  };
}

/**
 * The one way to change a row. Every change raises the version, so a row that still has the version of `read` also
 * has its holder, epoch and status. Undefined when somebody else wrote first.
 */
export function compareAndSet(
  db: Db,
  table: "long_task_jobs" | "long_task_wakes",
  read: LeasedRecord,
  columns: Columns,
): SqlRow | undefined {
  const assignments = Object.keys(columns).map((column) => `${column} = ?`);
  // In a transaction, since a plain `get` would not report a commit that fails.
  return db.transaction(() =>
    db.get(
      `UPDATE ${table} SET ${assignments.join(", ")}, version = version + 1
       WHERE id = ? AND version = ? RETURNING *`,
      ...Object.values(columns),
      read.id,
      read.version,
    ),
  )();
}

/** The columns of a lease for `holder`. Only the renewal of one's own live lease keeps the epoch. */
export function leaseColumns(
  read: LeasedRecord,
  claim: { holder: string; now: number; ttlMs: number | undefined; forceTakeover?: boolean },
): Columns {
  const { holder, now, ttlMs = DEFAULT_LEASE_MS } = claim;
  const isRenewal = !claim.forceTakeover && read.leaseHolder === holder && read.leaseExpiresAt > now;
  return {
    lease_holder: holder,
    lease_expires_at: now + Math.max(MIN_LEASE_MS, ttlMs || 0),
    fencing_epoch: read.fencingEpoch + (isRenewal ? 0 : 1),
    updated_at: now,
  };
}

/** Expiry plays no part: a lease admits its holder's writes until somebody else claims the row. */
export const isFencedBy = (read: LeasedRecord, { holder, fencingEpoch }: Fence): boolean =>
  holder !== "" && read.leaseHolder === holder && read.fencingEpoch === fencingEpoch;

export const limitAcrossScopes = (limit: number | undefined): number => clampLimit(limit, 500, 5000);
