/*
 * Runs the five job operations on a registry of records, without a database. Every read or write
 * of a record goes through the registry's change call, and the slow work, such as probing and
 * stopping, happens between such calls. Since a record may have changed meanwhile, results are
 * merged into the stored one, not written over it. A started child also reports its own end into
 * the registry through listeners.
 */
import type { ChildProcess } from "node:child_process";
import path from "node:path";
import { compareCodeUnits } from "../../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../../base/index.ts";
import { captureProcessIdentity, jobFiles, sanitizeJobId, startOf } from "../../../process-jobs/index.ts";
import { evaluateHealth, type ProbedJob, parseHealthCheck, waitForHealth } from "../health.ts";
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
import { type JobCommand, readJobCommand, spawnDetached, stopPidTree } from "../processes.ts";
import {
  compactJob,
  isoNow,
  isRunning,
  type LegacyJobRecord,
  legacyRecordOf,
  observed,
  withProgressObservability,
} from "./record.ts";
import { LegacyRegistry } from "./registry.ts";

const log = getLogger("process-jobs");

/**
 * The fields are a copy, but isAlive asks anew on each call, so a repeated probe notices when the
 * process ends.
 */
const probed = (record: LegacyJobRecord): ProbedJob => ({ ...record, isAlive: () => isRunning(record) });

/**
 * Jobs as earlier versions kept them: children of the tool server, listed in one file. There are no scopes and no
 * wakes, and an exit code is known only while the tool server that started the job lives.
 */
export class LegacyProcessJobs implements ProcessJobs {
  readonly #jobsDir: string;
  readonly #registry: LegacyRegistry;

  constructor(jobsDir: string) {
    this.#jobsDir = jobsDir;
    this.#registry = new LegacyRegistry(jobsDir);
  }

  async start(input: StartInput): Promise<Answer> {
    const reading = readJobCommand(input);
    if (!reading.ok) return reading;
    // The id check, the spawn and the new entry belong to one change: a taken id throws before any
    // process exists.
    const started = await this.#registry.change((jobs) => {
      if (jobs.has(reading.id)) throw new Error("JOB_ID_CONFLICT");
      const spawned = this.#spawn(reading.id, reading.run, input);
      if (spawned.ok) jobs.set(reading.id, spawned.record);
      return spawned;
    });
    if (!started.ok) return started;
    const { record } = started;
    // Any end stops the waiting, also one with exit code 0, since an ended process won't become
    // healthy.
    const job = { ...probed(record), hasFailed: () => !isRunning(record) };
    const health = await waitForHealth(job, record.healthcheck, input.waitForHealthMs);
    // Only the health is patched, so an exit recorded during the wait is kept.
    return { ok: true, ...withProgressObservability(await this.#update(record, { health })) };
  }

  status(input: StatusInput): Promise<Answer> {
    return this.#withJob(input, async (found) => {
      // A check in the call serves this call only. One that can't be parsed gives null, and the
      // recorded one is used.
      const health = await evaluateHealth(
        probed(found),
        parseHealthCheck(input.healthcheck) ?? found.healthcheck,
      );
      const record = await this.#update(found, { health });
      return {
        ok: true,
        ...withProgressObservability(record),
        alive: isRunning(record),
        ...logSizes(record),
      };
    });
  }

  logs(input: LogsInput): Promise<Answer> {
    return this.#withJob(input, (record) => ({
      ok: true,
      ...withProgressObservability(record),
      ...logReads(record, input),
    }));
  }

  stop(input: StopInput): Promise<Answer> {
    return this.#withJob(input, async (record) => {
      // The record was observed just before, so a process that is gone no longer counts as running
      // and no signal is sent.
      if (record.status !== "running")
        return { ok: true, stopped: true, alreadyExited: true, ...compactJob(record) };
      const stopped = await stopPidTree(record.pid ?? 0, input);
      // The order matters: the refusal's own fields, such as `ok`, replace those of the job.
      if (!stopped.ok) return { ...compactJob(record), ...stopped, stopped: false };
      // The exit listener may write "failed" before or after this. Before, this patch replaces it;
      // after, #update keeps "stopped".
      const ended = await this.#update(record, { status: "stopped", signal: stopped.signal });
      return { ok: true, stopped: true, ...compactJob(ended) };
    });
  }

  list({ limit = 50 }: ListInput): Promise<Answer> {
    return this.#registry.change((jobs) => {
      // The arguments are swapped so that the greatest start time comes first.
      const newestFirst = [...jobs.values()].sort((one, other) =>
        compareCodeUnits(other.startedAt, one.startedAt),
      );
      // Only the listed records are observed and stored again: with limit 1 and two jobs, the
      // older one keeps its stored status.
      const listed = newestFirst.slice(0, limit).map(observed);
      for (const record of listed) jobs.set(record.jobId, record);
      return { ok: true, jobs: listed.map(compactJob) };
    });
  }

  #spawn(jobId: string, run: JobCommand, input: StartInput) {
    const { command, args, cwd } = run;
    const usual = jobFiles(this.#jobsDir, jobId);
    // An empty path counts as none. A relative one is resolved against the tool server's working
    // directory, so the record holds absolute paths.
    const logs = {
      stdoutPath: path.resolve(input.stdoutPath || usual.stdoutPath),
      stderrPath: path.resolve(input.stderrPath || usual.stderrPath),
    };
    let child: ChildProcess;
    try {
      // The names differ on purpose: the record keeps the command and args as asked, while program
      // and words are what gets launched.
      const { command: program, args: words, ...start } = startOf(run);
      child = spawnDetached(program, words, logs, { ...start, cwd });
    } catch (error) {
      // Returned, not thrown: the change ends normally, and the caller sees `ok` false and enters
      // no job.
      return { ok: false, error: "SPAWN_FAILED", message: errorMessage(error) } as const;
    }
    // Node leaves the pid undefined when the program couldn't be started and tells why in a later
    // error event. The record then begins as "failed", without an identity.
    const { pid } = child;
    const record = legacyRecordOf(jobId, {
      ...{ pid, command, args, cwd, ...logs },
      status: pid ? "running" : "failed",
      outputFiles: input.outputFiles,
      startedAt: isoNow(),
      updatedAt: isoNow(),
      healthcheck: parseHealthCheck(input.healthcheck) ?? { type: "process" },
      processIdentity: pid && captureProcessIdentity(pid, { command, launchNonce: "", byStartOnly: true }),
    });
    // Attached before control returns to the event loop, so neither an early exit nor the error
    // event is missed.
    this.#recordEnd(child, record);
    return { ok: true, record } as const;
  }

  /**
   * The failure is caught here since no caller awaits these writes: it would otherwise be an
   * unhandled rejection.
   */
  #recordEnd(child: ChildProcess, record: LegacyJobRecord): void {
    const store = (end: Partial<LegacyJobRecord>) =>
      this.#update(record, end).catch((error) =>
        log.warn("end of %s: %s", record.jobId, errorMessage(error)),
      );
    child.once("error", (error) => store({ status: "failed", error: errorMessage(error) }));
    // Code 0 gives "exited" and 3 gives "failed". A process ended by a signal has the code null,
    // so it counts as "failed" too, with the signal beside it.
    child.once("exit", (exitCode, signal) =>
      store({ status: exitCode === 0 ? "exited" : "failed", exitCode, signal }),
    );
  }

  /** Changes the record as it is stored now. A job that was stopped stays so, whatever its exit says. */
  #update(known: LegacyJobRecord, patch: Partial<LegacyJobRecord>): Promise<LegacyJobRecord> {
    return this.#registry.change((jobs) => {
      // If the entry has gone, the caller's copy stands in and is entered again.
      const stored = jobs.get(known.jobId) ?? known;
      // False spreads to nothing. Placed after the patch, it wins: stored "stopped" with a patch
      // of "failed" and code 143 gives "stopped" with code 143.
      const kept = stored.status === "stopped" && { status: stored.status };
      const record = { ...stored, ...patch, ...kept, updatedAt: isoNow() };
      jobs.set(record.jobId, record);
      return record;
    });
  }

  /**
   * Looks the job up, refreshes its stored state and only then calls serve. That runs after the
   * change has ended, because serve may take long and may change the registry itself.
   */
  async #withJob(
    input: StatusInput,
    serve: (record: LegacyJobRecord) => Answer | Promise<Answer>,
  ): Promise<Answer> {
    const jobId = sanitizeJobId(input.jobId);
    const record = await this.#registry.change((jobs) => {
      const stored = jobs.get(jobId);
      // An unknown id gives undefined and adds nothing; otherwise set returns the map, so get
      // yields the refreshed record.
      return stored && jobs.set(jobId, observed(stored)).get(jobId);
    });
    return record ? await serve(record) : { ok: false, error: "JOB_NOT_FOUND", jobId };
  }
}
