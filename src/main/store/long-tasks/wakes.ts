/*
 * Keeps the messages that tell a conversation of its job's end, from their making to their
 * delivery. A wake is enqueued for a finished job, claimed under a lease, and then completed,
 * released for another attempt or abandoned with the fence which that claim granted. Several
 * processes may do this on the same rows, so each change to an existing wake is a compare-and-set
 * on the version that was read, and whoever loses the race writes nothing.
 */
import type { Db, SqlValue } from "../db/index.ts";
import { clampLimit } from "../events/json.ts";
import { type Fence, LEGACY_OWNER_SCOPE, type LongTaskWake, type WakeResult } from "./records.ts";
import {
  type Columns,
  compareAndSet,
  isFencedBy,
  jobOf,
  leaseColumns,
  limitAcrossScopes,
  wakeOf,
} from "./rows.ts";
import { WANTS_WAKE } from "./schema.ts";
import { checkedText, MAX_ID_BYTES } from "./scope.ts";

type FailedDelivery = Fence & { readonly error?: string | undefined };

/**
 * Must match the statuses in `WANTS_WAKE`. One that is only listed there would have its jobs found
 * again and again, yet refused here.
 */
const WAKEABLE_STATUSES = ["succeeded", "failed", "outcome_unknown"];
const MAX_ERROR_LENGTH = 2000;

/** 2 s after the first attempt, doubling up to five minutes. */
function isDue({ attemptCount, updatedAt }: LongTaskWake, now: number): boolean {
  // `updatedAt` is the time of the last claim or release, so a release starts the wait anew. After
  // the third attempt it is 2000 * 2 ** 2 = 8000 ms.
  return attemptCount === 0 || updatedAt + Math.min(300_000, 2000 * 2 ** (attemptCount - 1)) <= now;
}

/** The table of wakes: at most one for each job, pending until it is delivered or abandoned. */
export class WakeRows {
  readonly #db: Db;
  readonly #now: () => number;

  constructor(db: Db, now: () => number) {
    this.#db = db;
    this.#now = now;
  }

  getWake(id: string): LongTaskWake | null {
    return this.#select("id = ?", id)[0] ?? null;
  }

  /** Oldest first. */
  listPendingWakes(limit?: number): LongTaskWake[] {
    // Takes in wakes that are leased or still backing off, so a listed wake is not necessarily
    // free to claim.
    return this.#select("status = 'pending' ORDER BY created_at LIMIT ?", limitAcrossScopes(limit));
  }

  /** The finished jobs whose policy asks for a wake, and which have none yet. */
  listJobIdsWithoutWake(): string[] {
    // `INDEXED BY` makes SQLite fail rather than scan the table if the index cannot serve the
    // query. Delivered and abandoned wakes also keep their jobs out of the result.
    return this.#db
      .all<{ id: string }>(
        `SELECT id FROM long_task_jobs INDEXED BY idx_long_task_wants_wake
         WHERE ${WANTS_WAKE} AND id NOT IN (SELECT job_id FROM long_task_wakes)`,
      )
      .map(({ id }) => id);
  }

  /** The job's wake, new or as it stands. Does not look at the job's replay policy. */
  enqueueWakeForJob(jobId: string): WakeResult {
    const row = this.#db.get("SELECT * FROM long_task_jobs WHERE id = ?", jobId);
    if (!row) return { ok: false, error: "JOB_NOT_FOUND" };
    const { status, ownerScope, sessionId, projectId, turnId } = jobOf(row);
    if (!WAKEABLE_STATUSES.includes(status)) return { ok: false, error: "JOB_NOT_WAKEABLE" };
    if (ownerScope === LEGACY_OWNER_SCOPE) return { ok: false, error: "LEGACY_JOB_UNSCOPED" };
    const id = `wake:${jobId}`;
    const now = this.#now();
    // The id follows from the job's, so a second call, even from another process, meets the
    // existing row and leaves it untouched, whatever its status. A new row is pending with no
    // attempts, hence due at once.
    this.#db.run(
      `INSERT OR IGNORE INTO long_task_wakes
         (id, job_id, owner_scope, session_id, project_id, turn_id, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      ...[id, jobId, ownerScope, sessionId, projectId, turnId, now, now],
    );
    const wake = this.getWake(id);
    return wake ? { ok: true, wake } : { ok: false, error: "WAKE_NOT_FOUND" };
  }

  /** Leases those of the `limit` oldest free wakes that are due. Each claim counts as an attempt. */
  claimPendingWakes(claim: { holder: string; ttlMs?: number; limit?: number }): LongTaskWake[] {
    const holder = checkedText(claim.holder, MAX_ID_BYTES, "wake lease holder is invalid");
    const now = this.#now();
    // A holder also gets back its own live lease once the back-off is over. That renewal keeps the
    // epoch but still counts as an attempt.
    const free = this.#select(
      `status = 'pending' AND (lease_holder IS NULL OR lease_expires_at <= ? OR lease_holder = ?)
       ORDER BY created_at LIMIT ?`,
      now,
      holder,
      clampLimit(claim.limit, 20, 100),
    );
    return free
      .filter((wake) => isDue(wake, now))
      .flatMap((wake) => {
        const lease = leaseColumns(wake, { holder, now, ttlMs: claim.ttlMs });
        const columns = { ...lease, attempt_count: wake.attemptCount + 1 };
        // No row means that another process changed the wake after the select, so it is left out
        // and not retried here.
        const row = compareAndSet(this.#db, "long_task_wakes", wake, columns);
        return row ? [wakeOf(row)] : [];
      });
  }

  completeWake(id: string, fence: Fence): WakeResult {
    const result = this.#endLease(id, fence, {
      status: "delivered",
      delivered_at: this.#now(),
      last_error: null,
    });
    // Only the refusal of an ended wake carries the record. A repeated completion thus succeeds
    // whatever its fence, while an abandoned wake stays refused.
    if (result.ok || result.wake?.status !== "delivered") return result;
    return { ok: true, duplicate: true, wake: result.wake };
  }

  /** For a later attempt, after the back-off. */
  releaseWake(id: string, failure: FailedDelivery): WakeResult {
    const error = failure.error || "WAKE_DELIVERY_FAILED";
    // Sets no status, so the wake stays pending, and its attempt count stands for the next
    // back-off.
    return this.#endLease(id, failure, { last_error: error.slice(0, MAX_ERROR_LENGTH) });
  }

  abandonWake(id: string, failure: FailedDelivery): WakeResult {
    return this.#endLease(id, failure, {
      status: "abandoned",
      delivered_at: this.#now(),
      last_error: (failure.error || "WAKE_ABANDONED").slice(0, MAX_ERROR_LENGTH),
    });
  }

  #endLease(id: string, fence: Fence, columns: Columns): WakeResult {
    const wake = this.getWake(id);
    if (!wake) return { ok: false, error: "WAKE_NOT_FOUND" };
    // Comes before the fence check, because an ended wake has no holder and would otherwise be
    // refused as fenced, hiding that it was already delivered.
    if (wake.status !== "pending") return { ok: false, error: "TERMINAL_IMMUTABLE", wake };
    if (!isFencedBy(wake, fence)) return { ok: false, error: "FENCE_REJECTED" };
    // Clearing the holder makes the fence useless for a second call. The epoch stays, so the next
    // claim gets a higher one.
    const unleased = { lease_holder: null, lease_expires_at: null, updated_at: this.#now() };
    const row = compareAndSet(this.#db, "long_task_wakes", wake, { ...columns, ...unleased });
    return row ? { ok: true, wake: wakeOf(row) } : { ok: false, error: "CAS_RETRY" };
  }

  /**
   * `condition` becomes part of the SQL, so it must be fixed text, with values passed as `params`.
   */
  #select(condition: string, ...params: SqlValue[]): LongTaskWake[] {
    return this.#db.all(`SELECT * FROM long_task_wakes WHERE ${condition}`, ...params).map(wakeOf);
  }
}
