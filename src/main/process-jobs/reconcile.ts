import { numberOf, textOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import {
  fenceOf,
  type JobOutcome,
  type JobResult,
  type LongTaskJob,
  type LongTaskStore,
} from "../store/index.ts";
import { abandonLaunch, type JobFiles, jobFiles, readJobRecord } from "./job-files.ts";
import { latestProgressIn } from "./job-logs.ts";
import { enforceLogQuota } from "./log-policy.ts";
import { matchesProcessIdentity } from "./process-identity.ts";

/** The launcher writes one every 2 s. */
export const HEARTBEAT_VALID_MS = 10_000;
const NO_MARKER = "PROCESS_EXITED_WITHOUT_TERMINAL_MARKER";

const log = getLogger("long-task");

export interface JobWatch {
  readonly store: LongTaskStore;
  readonly jobsDir: string;
  isAlive(job: LongTaskJob): boolean;
}

/** With `mayHaveSlept` an old heartbeat proves nothing yet, as long as the launcher's id is in use. */
export function isJobAlive(
  { processIdentity: identity }: LongTaskJob,
  now: number,
  mayHaveSlept = false,
): boolean {
  if (identity.reconnectSafe !== false) return matchesProcessIdentity(identity);
  const heartbeat = readJobRecord(textOf(identity.heartbeatPath));
  const isFresh =
    heartbeat?.launchNonce === identity.launchNonce &&
    now - (numberOf(heartbeat?.observedAt) ?? 0) < HEARTBEAT_VALID_MS;
  return isFresh || (mayHaveSlept && matchesProcessIdentity(identity));
}

/** Brings the row of an active job up to date with its process and its files. The caller holds its lease. */
export function reconcileJob(watch: JobWatch, leased: LongTaskJob): JobResult {
  const { jobs } = watch.store;
  const files = jobFiles(watch.jobsDir, leased.id);
  const attached = leased.pid === null ? settleLaunch(watch.store, leased, files) : null;
  if (attached && (!attached.ok || attached.job.pid === null)) return attached;
  const job = attached?.job ?? leased;

  // Before the logs, so that a job which has ended keeps its last progress.
  const outcome = readOutcome(watch, job, files);
  followLogs(watch.store, job);
  return outcome
    ? jobs.markTerminal(job, job.id, { ...fenceOf(job), ...outcome })
    : jobs.observe(job, job.id, fenceOf(job));
}

/** Ties the row to the launcher that has written the start marker. */
export function attachLauncher(store: LongTaskStore, leased: LongTaskJob, files: JobFiles): JobResult {
  const marker = readJobRecord(files.startMarkerPath);
  return store.jobs.attachProcess(leased, leased.id, {
    ...fenceOf(leased),
    pid: numberOf(marker?.pid) ?? 0,
    processIdentity: { ...marker, observerPid: process.pid },
    stdoutPath: files.stdoutPath,
    stderrPath: files.stderrPath,
  });
}

/** For a job whose starter is gone: either its command runs and is followed from here on, or it never will run. */
function settleLaunch(store: LongTaskStore, job: LongTaskJob, files: JobFiles): JobResult {
  const isAbandoned = abandonLaunch(files);
  const attached = isAbandoned ? null : attachLauncher(store, job, files);
  if (attached && (attached.ok || attached.error !== "INVALID_PROCESS_IDENTITY")) return attached;
  const status = isAbandoned && job.status === "starting" ? "failed" : "outcome_unknown";
  return store.jobs.markTerminal(job, job.id, { ...fenceOf(job), status, error: NO_MARKER });
}

/** Null while the job runs. */
function readOutcome({ isAlive }: JobWatch, job: LongTaskJob, files: JobFiles): JobOutcome | null {
  // The launcher writes its marker before it ends, so one that is found dead first has written all that it will.
  const isRunning = isAlive(job);
  const marker = readJobRecord(files.markerPath);
  if (!marker || marker.launchNonce !== job.processIdentity.launchNonce)
    return isRunning ? null : { status: "outcome_unknown", error: NO_MARKER };
  return {
    status: marker.exitCode === 0 ? "succeeded" : "failed",
    exitCode: numberOf(marker.exitCode),
    signal: textOf(marker.signal),
    error: textOf(marker.error),
    // The application may have been closed, and the user have gone on with the result meanwhile.
    endedAt: numberOf(marker.completedAt) ?? undefined,
  };
}

function followLogs({ jobs }: LongTaskStore, job: LongTaskJob): void {
  try {
    for (const file of [job.stdoutPath, job.stderrPath]) enforceLogQuota(file);
  } catch (error) {
    log.warn("the logs of %s were not cut: %s", job.id, errorMessage(error));
  }
  const progress = latestProgressIn(job);
  if (!progress || JSON.stringify(progress) === JSON.stringify(job.progress)) return;
  jobs.recordProgress(job, job.id, { ...fenceOf(job), progressSeq: job.progressSeq + 1, progress });
}
