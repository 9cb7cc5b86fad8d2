/*
 * Keeps the table of long-running jobs, from creation through leases and progress to the end and
 * later pruning. Creation is idempotent by key within a conversation. Every later change to a job
 * takes one path: it is read, refused if missing or ended, handed to a decision that returns
 * either columns or a refusal, and written by compare-and-set. Writers other than a claim must
 * also show the fence of the lease they hold, so callers claim first and then pass that fence
 * along. Refusals come back as results, while invalid text arguments throw.
 */
import path from "node:path";
import type { LooseRecord } from "../../../shared/values/index.ts";
import type { Db, SqlValue } from "../db/index.ts";
import { clampLimit } from "../events/json.ts";
import {
  ACTIVE_LONG_TASK_STATUSES,
  type Fence,
  hasEnded,
  type JobOutcome,
  type JobRefusal,
  type JobResult,
  type LongTaskJob,
  type LongTaskStatus,
  MAX_OUTPUT_FILES,
  type NewJob,
  TERMINAL_LONG_TASK_STATUSES,
} from "./records.ts";
import { type Columns, compareAndSet, isFencedBy, jobOf, leaseColumns, limitAcrossScopes } from "./rows.ts";
import { checkedText, MAX_ID_BYTES, normalizeScope, type ProcessJobScope } from "./scope.ts";

export interface LeaseClaim {
  readonly holder: string;
  readonly ttlMs?: number;
  /**
   * When false, even the present holder is refused until its lease runs out.
   */
  readonly allowRenew?: boolean;
  readonly forceTakeover?: boolean;
}

interface AttachedProcess {
  readonly pid: number;
  readonly processIdentity: object;
  readonly stdoutPath: string;
  readonly stderrPath: string;
}

const MAX_KEY_BYTES = 240;
const MAX_TEXT_BYTES = 4096;
const MAX_BESIDE = 20;
const THIRTY_DAYS_MS = 30 * 24 * 3_600_000;
const IN_CONVERSATION = "owner_scope = ? AND session_id = ? AND project_id = ?";
/**
 * The statuses are bound as one JSON array, so the SQL text is the same for any number of them.
 */
const HAS_STATUS = "status IN (SELECT value FROM json_each(?))";
const ALL_STATUSES = [...ACTIVE_LONG_TASK_STATUSES, ...TERMINAL_LONG_TASK_STATUSES];

/**
 * The turn is left out on purpose of the lookup: a job started in one turn must be found from
 * later turns of the same conversation.
 */
function conversationOf(scope: ProcessJobScope): string[] {
  const { ownerScope, sessionId, projectId } = normalizeScope(scope);
  return [ownerScope, sessionId, projectId];
}

/**
 * Files beyond the maximum are dropped without an error.
 */
const outputFilesJson = (files: readonly string[]) => JSON.stringify(files.slice(0, MAX_OUTPUT_FILES));

/** The table of jobs. A job ends exactly once, and only whoever holds its latest lease writes to it. */
export class JobRows {
  readonly #db: Db;
  readonly #now: () => number;

  constructor(db: Db, now: () => number) {
    this.#db = db;
    this.#now = now;
  }

  getJob(scope: ProcessJobScope, id: string): LongTaskJob | null {
    return this.#select(`${IN_CONVERSATION} AND id = ?`, ...conversationOf(scope), id)[0] ?? null;
  }

  /** In any scope: for callers that have the id from the store itself. */
  getJobTrusted(id: string): LongTaskJob | null {
    return this.#select("id = ?", id)[0] ?? null;
  }

  /** Newest first. */
  listJobs(
    scope: ProcessJobScope,
    { limit, statuses = [] }: { limit?: number | undefined; statuses?: readonly LongTaskStatus[] } = {},
  ): LongTaskJob[] {
    // An empty list of statuses means all of them, not none.
    return this.#select(
      `${IN_CONVERSATION} AND ${HAS_STATUS} ORDER BY created_at DESC, rowid DESC LIMIT ?`,
      ...conversationOf(scope),
      JSON.stringify(statuses.length > 0 ? statuses : ALL_STATUSES),
      clampLimit(limit, 50, 200),
    );
  }

  /** What runs in the same workspace for the owner's other conversations, oldest first. */
  listActiveJobsBeside(scope: ProcessJobScope): LongTaskJob[] {
    // The empty defaults only satisfy the type checker, since conversationOf returns exactly three
    // values.
    const [ownerScope = "", sessionId = "", projectId = ""] = conversationOf(scope);
    return this.#select(
      `owner_scope = ? AND project_id = ? AND session_id <> ? AND ${HAS_STATUS} ORDER BY created_at LIMIT ?`,
      ownerScope,
      projectId,
      sessionId,
      JSON.stringify([...ACTIVE_LONG_TASK_STATUSES]),
      MAX_BESIDE,
    );
  }

  /** Of every scope, whether they still run or not. */
  listAllJobs(): LongTaskJob[] {
    return this.#select("TRUE");
  }

  /** Of every scope, oldest first. */
  listActiveJobs(limit?: number): LongTaskJob[] {
    const statuses = JSON.stringify([...ACTIVE_LONG_TASK_STATUSES]);
    return this.#select(`${HAS_STATUS} ORDER BY created_at LIMIT ?`, statuses, limitAcrossScopes(limit));
  }

  /** The conversation's job with this key, whatever else it was given; else a new one in "starting". */
  createJob(job: NewJob): LongTaskJob {
    const scope = normalizeScope(job.scope);
    const id = checkedText(job.id, MAX_ID_BYTES, "job id is invalid");
    const key = checkedText(job.idempotencyKey, MAX_KEY_BYTES, "idempotency key is invalid");
    // The lookups and the insert share one transaction, so no other writer can add the same key or
    // id between them. The call at the end runs the function that transaction returns.
    return this.#db.transaction((): LongTaskJob => {
      const [known] = this.#select(
        `${IN_CONVERSATION} AND idempotency_key = ?`,
        ...conversationOf(scope),
        key,
      );
      // The key is checked before the id, so repeating a whole call gives the existing job rather
      // than an id conflict. The id, in contrast, must be unique across all scopes.
      if (known) return known;
      if (this.getJobTrusted(id)) throw new Error("JOB_ID_CONFLICT");
      const now = this.#now();
      // The status is not in the column list, so it comes from the table's default. RETURNING
      // hands back the row with such defaults filled in.
      const row = this.#db.get(
        `INSERT INTO long_task_jobs (id, owner_scope, session_id, project_id, turn_id, command, args_json, cwd,
           replay_policy, idempotency_key, output_files_json, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING *`,
        id,
        ...conversationOf(scope),
        scope.turnId,
        checkedText(job.command, MAX_TEXT_BYTES, "command is invalid"),
        JSON.stringify(job.args ?? []),
        path.resolve(checkedText(job.cwd, MAX_TEXT_BYTES, "cwd is invalid")),
        job.replayPolicy ?? "never",
        key,
        outputFilesJson(job.outputFiles ?? []),
        now,
        now,
      );
      return jobOf(row ?? {});
    })();
  }

  claimLease(scope: ProcessJobScope, id: string, claim: LeaseClaim): JobResult {
    const { ttlMs, allowRenew = true, forceTakeover = false } = claim;
    return this.#change(scope, id, (job, now) => {
      const holder = checkedText(claim.holder, MAX_ID_BYTES, "lease holder is invalid");
      // With a lease of "a" that expires at 1500, at time 1000 "b" is refused while "a" may claim
      // again if renewal is allowed. At exactly 1500 the lease no longer counts as held. A forced
      // takeover skips the refusal.
      const isHeld = job.leaseExpiresAt > now && (job.leaseHolder !== holder || !allowRenew);
      return isHeld && !forceTakeover
        ? "LEASE_HELD"
        : leaseColumns(job, { holder, now, ttlMs, forceTakeover });
    });
  }

  /** Unlike a new claim, this keeps the epoch also when the lease has run out meanwhile. */
  renewLease(scope: ProcessJobScope, id: string, write: Fence & { ttlMs: number }): JobResult {
    // The new expiry counts from now and is not added to the time left: at 1000 with a ttl of 300
    // it becomes 1300, even if it was 1500 before.
    return this.#changeFenced(scope, id, write, (_job, now) => ({ lease_expires_at: now + write.ttlMs }));
  }

  recordProgress(
    scope: ProcessJobScope,
    id: string,
    write: Fence & { progressSeq: number; progress: Readonly<LooseRecord> },
  ): JobResult {
    return this.#changeFenced(scope, id, write, (job, now) => {
      // Numbers must rise but may skip. After 4, a write with 6 is taken, while a repeated 4 or a
      // late 3 is refused, so delayed reports cannot overwrite newer progress.
      if (!Number.isInteger(write.progressSeq) || write.progressSeq <= job.progressSeq)
        return "STALE_PROGRESS";
      return {
        status: "running",
        progress_seq: write.progressSeq,
        progress_json: JSON.stringify(write.progress),
        last_progress_at: now,
        last_observed_at: now,
      };
    });
  }

  attachProcess(scope: ProcessJobScope, id: string, write: Fence & AttachedProcess): JobResult {
    return this.#changeFenced(scope, id, write, (_job, now) => {
      // Zero and negative numbers do not name a single process; POSIX uses them for process groups
      // in calls such as kill.
      if (!Number.isInteger(write.pid) || write.pid <= 0) return "INVALID_PROCESS_IDENTITY";
      return {
        status: "running",
        pid: write.pid,
        process_identity_json: JSON.stringify(write.processIdentity),
        stdout_path: write.stdoutPath,
        stderr_path: write.stderrPath,
        last_observed_at: now,
      };
    });
  }

  /** Notes that the process was seen alive. Does nothing to a job that has ended. */
  observe(scope: ProcessJobScope, id: string, fence: Fence): JobResult {
    const result = this.#changeFenced(scope, id, fence, (_job, now) => ({ last_observed_at: now }));
    // An ended job comes back as a refusal that carries the job, and this turns it into success.
    // The end is checked before the fence, so even an outdated fence succeeds here. For a job
    // still active, a rejected fence stays an error.
    return result.job && hasEnded(result.job) ? { ok: true, job: result.job } : result;
  }

  markTerminal(scope: ProcessJobScope, id: string, write: Fence & JobOutcome): JobResult {
    return this.#changeFenced(scope, id, write, (job, now) => {
      if (!TERMINAL_LONG_TASK_STATUSES.has(write.status)) return "INVALID_TERMINAL_STATUS";
      // An exit code of 0 is kept, while an empty signal or error becomes null. Without files in
      // the outcome, those already on the job remain. The end time is never later than now: with
      // now at 1000, an endedAt of 900 is kept and one of 1200 becomes 1000.
      return {
        status: write.status,
        exit_code: write.exitCode ?? null,
        signal: write.signal || null,
        error: write.error || null,
        output_files_json: outputFilesJson(write.outputFiles ?? job.outputFiles),
        terminal_at: Math.min(now, write.endedAt ?? now),
        lease_expires_at: null,
      };
    });
  }

  /** Deletes finished jobs that are old or beyond the kept count, but none whose wake is pending. Files stay. */
  pruneTerminal({ olderThanMs = THIRTY_DAYS_MS, maxTerminal = 5000 } = {}): { prunedJobs: LongTaskJob[] } {
    return this.#db.transaction(() => {
      // Either test is enough: too old, or beyond the newest finished jobs. With the default count
      // and 5003 finished jobs, the oldest three qualify by number. Counts below 100 act as 100,
      // but age can still remove jobs within that number. Active jobs have no terminal_at and so
      // match neither test. SQLite accepts OFFSET only after LIMIT, and -1 means no limit.
      const prunedJobs = this.#select(
        `(terminal_at < ? OR rowid IN (
           SELECT rowid FROM long_task_jobs WHERE terminal_at IS NOT NULL
           ORDER BY terminal_at DESC LIMIT -1 OFFSET ?))
         AND id NOT IN (SELECT job_id FROM long_task_wakes WHERE status = 'pending')`,
        this.#now() - Math.max(0, olderThanMs),
        Math.max(100, maxTerminal),
      );
      // Wakes refer to their job by id, so they go first; the transaction removes both or neither.
      for (const { id } of prunedJobs) {
        this.#db.run("DELETE FROM long_task_wakes WHERE job_id = ?", id);
        this.#db.run("DELETE FROM long_task_jobs WHERE id = ?", id);
      }
      return { prunedJobs };
    })();
  }

  #select(condition: string, ...params: SqlValue[]): LongTaskJob[] {
    return this.#db.all(`SELECT * FROM long_task_jobs WHERE ${condition}`, ...params).map(jobOf);
  }

  /**
   * The fence is tested before the decision runs, so a caller with an outdated lease gets
   * FENCE_REJECTED even if its values are invalid too.
   */
  #changeFenced(scope: ProcessJobScope, id: string, fence: Fence, decide: Decision): JobResult {
    return this.#change(scope, id, (job, now) =>
      isFencedBy(job, fence) ? decide(job, now) : "FENCE_REJECTED",
    );
  }

  #change(scope: ProcessJobScope, id: string, decide: Decision): JobResult {
    const job = this.getJob(scope, id);
    if (!job) return { ok: false, error: "JOB_NOT_FOUND" };
    if (hasEnded(job)) return { ok: false, error: "TERMINAL_IMMUTABLE", job };
    const now = this.#now();
    const decision = decide(job, now);
    if (typeof decision === "string") return { ok: false, error: decision, job };
    // The write depends on the job as it was read above. If no row comes back, that copy can no
    // longer be relied on, so CAS_RETRY is returned without a job and the caller has to start
    // again from a fresh read.
    const row = compareAndSet(this.#db, "long_task_jobs", job, { ...decision, updated_at: now });
    return row ? { ok: true, job: jobOf(row) } : { ok: false, error: "CAS_RETRY" };
  }
}

/** The columns to write to a job that is still active, or why not. */
type Decision = (job: LongTaskJob, now: number) => Columns | JobRefusal;
