import { statSync } from "node:fs";
import { setImmediate as nextRound } from "node:timers/promises";
import { errorMessage, getLogger, isPidInUse, killProcessTree } from "../base/index.ts";
import {
  enforceGlobalLogQuota,
  HEARTBEAT_VALID_MS,
  isJobAlive,
  jobFiles,
  jobsDirBeside,
  reconcileJob,
  removeJobFiles,
} from "../process-jobs/index.ts";
import { fenceOf, hasEnded, type LongTaskJob, type LongTaskStatus, LongTaskStore } from "../store/index.ts";
import { deliverWakes, type WakeCounts, type WakeHandler } from "./wake-delivery.ts";

export interface SupervisorOptions {
  readonly dbPath: string;
  readonly onWake: WakeHandler;
  /** Whether the user has deleted the conversation. One that is merely unknown may come back. */
  readonly isDeleted: (sessionId: string) => boolean;
  /** Called when a job began, ended or got further. */
  readonly onActiveJobs?: (jobs: readonly LongTaskJob[]) => void;
  /** Called when one has failed that wakes nobody. */
  readonly onBrokenJob?: (job: LongTaskJob) => void;
  /** Called when the user has stopped one, so that no turn tells of its end. */
  readonly onStoppedJob?: (job: LongTaskJob) => void;
  readonly now?: () => number;
}

export type ReconcileCounts = Record<
  "observed" | "succeeded" | "failed" | "outcomeUnknown" | "cancelled" | "skipped",
  number
>;

export interface Maintenance {
  readonly prunedJobs: readonly LongTaskJob[];
  readonly logs: { readonly byteSize: number; readonly trimmedFiles: number };
}

export interface SupervisorRun {
  readonly reconciliation: ReconcileCounts;
  readonly wakes: WakeCounts;
  /** Null when it was not due. */
  readonly maintenance: Maintenance | null;
}

const INTERVAL_MS = 2000;
const MAINTENANCE_MS = 60_000;
const HOLDER_PREFIX = "long-task-supervisor:";
const LEASE = { holder: HOLDER_PREFIX + process.pid, ttlMs: 30_000 };

const COUNTED_AS: Partial<Record<LongTaskStatus, keyof ReconcileCounts>> = {
  running: "observed",
  succeeded: "succeeded",
  failed: "failed",
  outcome_unknown: "outcomeUnknown",
  cancelled: "cancelled",
};

const log = getLogger("long-task");

/**
 * Ends the jobs whose process has ended or whose conversation was deleted, wakes the conversations of the others, and
 * keeps the jobs folder in bounds, whether or not the agent asks about them. Each step can be repeated, so the
 * application may die between any two.
 */
export class LongTaskSupervisor {
  readonly #options: Required<SupervisorOptions>;
  readonly #jobsDir: string;
  /** What fails once mostly fails at every run. */
  readonly #toldFailures = new Set<string>();
  /** The jobs that the user has stopped, until they have ended. */
  readonly #unwanted = new Set<string>();
  #active: readonly LongTaskJob[] = [];
  /** Kept between runs: closing it waits for the disk. */
  #store: LongTaskStore | null = null;
  #timer: NodeJS.Timeout | undefined;
  #running: Promise<SupervisorRun> | null = null;
  #measured: { changedAt: number | undefined; logs: Maintenance["logs"] } | null = null;
  #reconciledAt: number | null = null;
  #resumedAt = Number.NEGATIVE_INFINITY;
  #maintainedAt = Number.NEGATIVE_INFINITY;

  constructor(options: SupervisorOptions) {
    this.#options = {
      now: Date.now,
      onActiveJobs: () => undefined,
      onBrokenJob: () => undefined,
      onStoppedJob: () => undefined,
      ...options,
    };
    this.#jobsDir = jobsDirBeside(options.dbPath);
  }

  start(): void {
    if (this.#timer) return;
    this.#timer = setInterval(() => this.#tick(), INTERVAL_MS).unref();
    void this.#tick();
  }

  /** Jobs run on. A run in flight ends on its own. */
  close(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
    if (!this.#running) this.#closeStore();
  }

  /** As the last run found them, those of every conversation. */
  get activeJobs(): readonly LongTaskJob[] {
    return this.#active;
  }

  /** For the user, so it wakes nobody. False when the job still runs; each later run then tries again. */
  async stopJob(jobId: string): Promise<boolean> {
    this.#unwanted.add(jobId);
    // A run in flight may have passed the job already.
    await this.#running?.catch(() => undefined);
    await this.#tick();
    return !this.#unwanted.has(jobId);
  }

  /** After the machine has slept. Never rejects. */
  handleResume(): Promise<void> {
    this.#resumedAt = this.#options.now();
    return this.#tick();
  }

  /** Runs never overlap: while one is in flight, this answers that one. */
  runOnce({ withMaintenance = true } = {}): Promise<SupervisorRun> {
    this.#running ??= this.#run(withMaintenance).finally(() => {
      this.#running = null;
      if (!this.#timer) this.#closeStore();
    });
    return this.#running;
  }

  async #tick(): Promise<void> {
    const withMaintenance = Math.abs(this.#options.now() - this.#maintainedAt) >= MAINTENANCE_MS;
    await this.runOnce({ withMaintenance }).catch((error) => this.#tell("run", error));
  }

  async #run(withMaintenance: boolean): Promise<SupervisorRun> {
    const { dbPath, now, onWake } = this.#options;
    this.#store ??= new LongTaskStore({ filePath: dbPath, now, repairsDamage: true });
    const reconciliation = await this.#reconcile(this.#store);
    this.#noteActive(this.#store.jobs.listActiveJobs());
    const wakes = await deliverWakes(this.#store, LEASE, onWake);
    return { reconciliation, wakes, maintenance: withMaintenance ? await this.#maintain(this.#store) : null };
  }

  async #reconcile(store: LongTaskStore): Promise<ReconcileCounts> {
    const counts = { observed: 0, succeeded: 0, failed: 0, outcomeUnknown: 0, cancelled: 0, skipped: 0 };
    this.#noteTime();
    for (const job of store.jobs.listActiveJobs()) {
      const status = await this.#follow(store, job);
      counts[(status && COUNTED_AS[status]) || "skipped"] += 1;
      await nextRound();
    }
    // Also those that a tool server ended, or an application that died right afterwards.
    for (const jobId of store.wakes.listJobIdsWithoutWake()) store.wakes.enqueueWakeForJob(jobId);
    return counts;
  }

  #noteActive(jobs: readonly LongTaskJob[]): void {
    for (const id of this.#unwanted) if (jobs.every((job) => job.id !== id)) this.#unwanted.delete(id);
    const looks = (all: readonly LongTaskJob[]) =>
      JSON.stringify(all.map(({ id, progress }) => [id, progress]));
    const hasChanged = looks(jobs) !== looks(this.#active);
    this.#active = jobs;
    if (hasChanged) this.#options.onActiveJobs(jobs);
  }

  /** Null when the job is somebody else's for now, or damaged: that holds up no other. */
  async #follow(store: LongTaskStore, job: LongTaskJob): Promise<LongTaskStatus | null> {
    try {
      const leased = store.jobs.claimLease(job, job.id, { ...LEASE, forceTakeover: isHeldByEndedRun(job) });
      if (!leased.ok) return null;
      const isAlive = (current: LongTaskJob) => {
        const now = this.#noteTime();
        return isJobAlive(current, now, now - this.#resumedAt < HEARTBEAT_VALID_MS);
      };
      const { job: seen } = reconcileJob({ store, jobsDir: this.#jobsDir, isAlive }, leased.job);
      const hasBroken = seen?.status === "failed" || seen?.status === "outcome_unknown";
      if (seen && hasBroken && seen.replayPolicy === "never" && !this.#options.isDeleted(seen.sessionId))
        this.#options.onBrokenJob(seen);
      const isUnwanted = this.#unwanted.has(job.id) || this.#options.isDeleted(job.sessionId);
      if (!seen || hasEnded(seen) || !isUnwanted) return seen?.status ?? null;
      return await this.#cancel(store, seen);
    } catch (error) {
      this.#tell(job.id, error);
      return null;
    }
  }

  /** The user has stopped it, or nobody is left who could. One that cannot be ended now is tried again at the next run. */
  async #cancel({ jobs }: LongTaskStore, job: LongTaskJob): Promise<LongTaskStatus> {
    // After sleep its id may be another process's until the next heartbeat.
    if (!isJobAlive(job, this.#options.now()) || !(await killProcessTree(job.pid ?? 0))) return job.status;
    const ended = jobs.markTerminal(job, job.id, { ...fenceOf(job), status: "cancelled" });
    if (ended.job && this.#unwanted.has(job.id)) this.#options.onStoppedJob(ended.job);
    return ended.job?.status ?? job.status;
  }

  /** A long gap is sleep that was not reported yet, and the launchers have slept too. */
  #noteTime(): number {
    const now = this.#options.now();
    if (now - (this.#reconciledAt ?? now) > HEARTBEAT_VALID_MS) this.#resumedAt = now;
    this.#reconciledAt = now;
    return now;
  }

  async #maintain(store: LongTaskStore): Promise<Maintenance> {
    this.#maintainedAt = this.#options.now();
    const { prunedJobs } = store.jobs.pruneTerminal();
    for (const { id } of prunedJobs) removeJobFiles(jobFiles(this.#jobsDir, id));
    // Every heartbeat replaces a file, so no job has run in a folder that has not changed.
    const changedAt = statSync(this.#jobsDir, { throwIfNoEntry: false })?.mtimeMs;
    if (!this.#measured || this.#measured.changedAt !== changedAt)
      this.#measured = { changedAt, logs: await enforceGlobalLogQuota(this.#jobsDir) };
    return { prunedJobs, logs: this.#measured.logs };
  }

  #tell(subject: string, error: unknown): void {
    const failure = `${subject}: ${errorMessage(error)}`;
    if (!this.#toldFailures.has(failure)) log.warn(failure);
    this.#toldFailures.add(failure);
  }

  #closeStore(): void {
    this.#store?.close();
    this.#store = null;
  }
}

/** The lease of the application's last run need not be waited out. */
function isHeldByEndedRun({ leaseHolder }: LongTaskJob): boolean {
  return (
    leaseHolder.startsWith(HOLDER_PREFIX) && !isPidInUse(Number(leaseHolder.slice(HOLDER_PREFIX.length)))
  );
}
