import { mkdirSync } from "node:fs";
import path from "node:path";
import { MORE_REACH } from "../../../../shared/engine-plugins/index.ts";
import { fieldsOf, textOf } from "../../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../../base/index.ts";
import {
  ensureLaunchDiskSpace,
  isJobAlive,
  type JobWatch,
  jobFiles,
  jobsDirBeside,
  logTails,
  type ProcessJobOperation,
  readJobRecord,
  reconcileJob,
  sanitizeJobId,
  verifyProcessJobScope,
} from "../../../process-jobs/index.ts";
import {
  fenceOf,
  hasEnded,
  type LongTaskJob,
  LongTaskStore,
  type NewJob,
  type ProcessJobScope,
} from "../../../store/index.ts";
import { isAnswered, parseHealthCheck, waitForHealth } from "../health.ts";
import type {
  Answer,
  ListInput,
  LogsInput,
  ProcessJobs,
  StartInput,
  StatusInput,
  StopInput,
} from "../inputs.ts";
import { logReads, logSizes } from "../log-answers.ts";
import { findOtherDevices } from "../other-devices.ts";
import { readJobCommand, stopPidTree } from "../processes.ts";
import { type LaunchOptions, launchJob } from "./launch.ts";
import { brokenLimit } from "./limits.ts";
import { processJobSummary } from "./summary.ts";

export interface DurableSettings extends LaunchOptions {
  readonly secret: string;
  readonly dbPath: string;
}

const LEASE_MS = 3000;
const RENEWAL_MS = 1000;
const MAX_KEY_LENGTH = 240;
/** Mostly enough for why a job has failed at once. */
const SHOWN_LOG_BYTES = 2000;
const LEASE = { holder: `process-jobs:${process.pid}`, ttlMs: LEASE_MS };
const NOT_TOLD =
  "You are not told when this job ends. When the user waits for its result, stop it and start it again with replayPolicy inspect.";
const ADDRESS_TAKEN =
  "Another program answered at this address before the job started. Whoever opens it reaches that program, which may run older code, and not this job. Stop this job; then stop the other program, if it is a job of yours, and start again, or take another port.";

const log = getLogger("process-jobs");

/**
 * Jobs as rows of the long-task store, each call on behalf of the conversation that its token names. The store is open
 * for one call only. Wakes are the supervisor's business, also for the jobs that end here.
 */
export class DurableProcessJobRuntime implements ProcessJobs {
  readonly #settings: DurableSettings;
  /** The jobs that a start or a stop is waiting for. All calls share one lease holder, so no lease keeps them apart. */
  readonly #inHand = new Map<string, Promise<unknown>>();

  constructor(settings: DurableSettings) {
    this.#settings = settings;
  }

  start(input: StartInput): Promise<Answer> {
    return this.#authorized("start", input, async (watch, scope) => {
      const reading = readJobCommand(input);
      if (!reading.ok) return reading;
      const { id, run } = reading;
      mkdirSync(watch.jobsDir, { recursive: true });
      const space = ensureLaunchDiskSpace(watch.jobsDir);
      if (!space.ok) return space;
      const outputFiles = (input.outputFiles ?? []).map((file) => path.resolve(run.cwd, file));
      const error = brokenLimit(run, outputFiles);
      if (error) return { ok: false, error };

      const check = parseHealthCheck(input.healthcheck);
      // What passes before the start is another program's work, and tells nothing about the job.
      const isTaken = check !== null && (await isAnswered(check));
      const idempotencyKey = (input.idempotencyKey || `${scope.turnId}:${id}`).slice(0, MAX_KEY_LENGTH);
      // Somebody waits for the files.
      const replayPolicy = input.replayPolicy ?? (outputFiles.length > 0 ? "inspect" : "never");
      const wanted = { ...run, id, scope, idempotencyKey, outputFiles, replayPolicy };
      const { job, isNew } = admit(watch.store, wanted);
      if (!isNew) return { ok: true, duplicate: true, ...processJobSummary(this.#reconciled(watch, job)) };
      const launched = await this.#keepingLease(watch, job, () => launchJob(watch, job, run, this.#settings));
      if (!launched.ok) return { ok: false, error: launched.error };
      return await this.#answerWithHealth(watch, launched.job, { ...input, isTaken });
    });
  }

  status(input: StatusInput): Promise<Answer> {
    return this.#withJob("status", input, (watch, job) => ({
      ok: true,
      ...processJobSummary(job),
      alive: !hasEnded(job) && watch.isAlive(job),
      ...logSizes(job),
    }));
  }

  logs(input: LogsInput): Promise<Answer> {
    return this.#withJob("logs", input, (_watch, job) => ({
      ok: true,
      ...processJobSummary(job),
      ...logReads(job, input),
    }));
  }

  stop(input: StopInput): Promise<Answer> {
    return this.#withJob("stop", input, async (watch, found) => {
      while (this.#inHand.has(found.id)) await Promise.allSettled([this.#inHand.get(found.id)]);
      const taken = watch.store.jobs.claimLease(found, found.id, { ...LEASE, forceTakeover: true });
      // A signal goes only to a process that is known to be the job's, not to one that may have got its id.
      const strict = { ...watch, isAlive: (job: LongTaskJob) => isJobAlive(job, Date.now()) };
      const seen = taken.ok ? reconcileJob(strict, taken.job) : taken;
      if (seen.job && hasEnded(seen.job))
        return { ok: true, stopped: true, alreadyExited: true, ...processJobSummary(seen.job) };
      if (!seen.ok) return { ok: false, error: seen.error };
      return await this.#keepingLease(watch, seen.job, () => cancel(watch.store, seen.job, input));
    });
  }

  list(input: ListInput): Promise<Answer> {
    return this.#authorized("list", input, (watch, scope) => ({
      ok: true,
      jobs: watch.store.jobs.listJobs(scope, { limit: input.limit }).map(processJobSummary),
      ...runningBeside(watch, scope),
    }));
  }

  async #answerWithHealth(
    watch: JobWatch,
    job: LongTaskJob,
    input: StartInput & { readonly isTaken: boolean },
  ): Promise<Answer> {
    const current = () => this.#reconciled(watch, watch.store.jobs.getJob(job, job.id) ?? job);
    const isAlive = () => watch.isAlive(job);
    const hasFailed = () => {
      if (isAlive()) return false;
      const latest = current();
      // A command that ended well may have left a server running.
      return hasEnded(latest) && latest.status !== "succeeded";
    };
    const check = parseHealthCheck(input.healthcheck);
    const health = input.isTaken
      ? { ok: false, type: textOf(check?.type), detail: "another_program_answers" }
      : await waitForHealth({ ...job, isAlive, hasFailed }, check, input.waitForHealthMs);
    const otherDevices = await findOtherDevices(check, { isHeld: isHeld(watch, job), isHealthy: health.ok });
    // A server has a health check, and nobody waits for its end. For files somebody may, though the agent has chosen "never".
    const isChosen = input.replayPolicy && job.outputFiles.length === 0;
    const mayBeWaitedFor = !isChosen && !input.healthcheck && job.replayPolicy === "never";
    const latest = current();
    const lastOutput = latest.status === "failed" ? logTails(latest, SHOWN_LOG_BYTES).join("\n").trim() : "";
    return {
      ok: true,
      ...processJobSummary(latest),
      health,
      ...(lastOutput && { lastOutput }),
      ...(otherDevices && { otherDevices }),
      ...(mayBeWaitedFor && { note: NOT_TOLD }),
      ...(input.isTaken && { note: ADDRESS_TAKEN }),
      ...runningBeside(watch, job),
    };
  }

  async #authorized(
    operation: ProcessJobOperation,
    input: ListInput,
    serve: (watch: JobWatch, scope: ProcessJobScope) => Answer | Promise<Answer>,
  ): Promise<Answer> {
    const { secret, dbPath } = this.#settings;
    const verdict = verifyProcessJobScope(input, { secret, operation });
    if (!verdict.ok) return verdict;
    const store = new LongTaskStore({ filePath: dbPath });
    // Nothing here tells whether the machine has just slept; the supervisor knows.
    const isAlive = (job: LongTaskJob) => isJobAlive(job, Date.now(), true);
    try {
      return await serve({ store, jobsDir: jobsDirBeside(dbPath), isAlive }, verdict.scope);
    } finally {
      store.close();
    }
  }

  #withJob(
    operation: ProcessJobOperation,
    input: StatusInput,
    serve: (watch: JobWatch, job: LongTaskJob) => Answer | Promise<Answer>,
  ): Promise<Answer> {
    return this.#authorized(operation, input, (watch, scope) => {
      const job = watch.store.jobs.getJob(scope, sanitizeJobId(input.jobId));
      return job ? serve(watch, this.#reconciled(watch, job)) : { ok: false, error: "JOB_NOT_FOUND" };
    });
  }

  /** A job that somebody else holds, mostly the supervisor, is answered as they last wrote it. */
  #reconciled(watch: JobWatch, job: LongTaskJob): LongTaskJob {
    if (hasEnded(job) || this.#inHand.has(job.id)) return job;
    const leased = watch.store.jobs.claimLease(job, job.id, LEASE);
    return (leased.ok ? reconcileJob(watch, leased.job) : leased).job ?? job;
  }

  /** Without the lease, another holder would take a job that is being started or stopped for one that has died. */
  async #keepingLease<Result>(
    { store }: JobWatch,
    job: LongTaskJob,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const renewal = setInterval(() => {
      try {
        store.jobs.renewLease(job, job.id, { ...fenceOf(job), ttlMs: LEASE_MS });
      } catch (error) {
        log.warn("the lease of %s was not renewed: %s", job.id, errorMessage(error));
      }
    }, RENEWAL_MS);
    const working = work().finally(() => {
      clearInterval(renewal);
      this.#inHand.delete(job.id);
    });
    this.#inHand.set(job.id, working);
    return await working;
  }
}

/** Whether the host has started it without a network, where this computer alone can reach it. */
const isHeld = ({ jobsDir }: JobWatch, { id }: LongTaskJob): boolean =>
  fieldsOf(readJobRecord(jobFiles(jobsDir, id).specPath)?.launch).isOffline === true;

/** What may hold a port or a file that a job of this conversation wants. */
function runningBeside(watch: JobWatch, scope: ProcessJobScope) {
  const jobs = watch.store.jobs.listActiveJobsBeside(scope).filter(watch.isAlive);
  if (jobs.length === 0) return {};
  return {
    otherConversations: {
      note:
        "These jobs run in the same workspace for other conversations. Use such a server instead of starting it again, unless it " +
        "runs code that has changed since. Where the user wants one stopped or restarted, end it with " +
        `\`${MORE_REACH} kill -- -PID\`, and start it anew as a job of yours. They are asked about that command, so say in its ` +
        "description what it stops. The tools for jobs reach only your own.",
      jobs: jobs.map((job) => {
        const { command, args, cwd, pid, startedAt } = processJobSummary(job);
        const reachedFrom = isHeld(watch, job) && { reachedFrom: "this computer only" };
        return { command, args, cwd, pid, startedAt, ...reachedFrom };
      }),
    },
  };
}

/** A new job comes with its lease: the supervisor would fail one that it found without lease and process. */
function admit(store: LongTaskStore, wanted: NewJob): { job: LongTaskJob; isNew: boolean } {
  return store.atomically(() => {
    const job = store.jobs.createJob(wanted);
    if (job.id !== wanted.id || job.pid !== null || job.leaseHolder) return { job, isNew: false };
    const leased = store.jobs.claimLease(job, job.id, LEASE);
    return { job: leased.job ?? job, isNew: leased.ok };
  });
}

async function cancel({ jobs }: LongTaskStore, job: LongTaskJob, input: StopInput): Promise<Answer> {
  const stopped = await stopPidTree(job.pid ?? 0, input);
  if (!stopped.ok) return { ...processJobSummary(job), ...stopped };
  const ended = jobs.markTerminal(job, job.id, {
    ...fenceOf(job),
    status: "cancelled",
    signal: stopped.signal,
  });
  return { ok: ended.ok, stopped: ended.ok, ...processJobSummary(ended.job ?? job) };
}
