import { existsSync } from "node:fs";
import type { ProcessJob, ToolRecord } from "../../shared/records/index.ts";
import { firstText, numberOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { type LongTaskJob, LongTaskStore } from "../store/index.ts";
import { jobFiles, jobsDirBeside } from "./job-files.ts";
import { bytesWrittenBelow } from "./job-writes.ts";
import { isJobAlive } from "./reconcile.ts";

interface EndingTurn {
  readonly sessionId: string;
  readonly turnId: string | null;
  readonly tools: ReadonlyMap<string, ToolRecord>;
}

/**
 * The jobs that a turn started and that nobody would hear of again: they still work on files that were promised, and
 * were told not to report their end. Any other job tells its conversation by itself, or has no end to tell of. What a watch
 * writes may be promised too, but it never says how much there is left to do.
 */
export function findUnreportedWork(dbPath: string, { sessionId, turnId, tools }: EndingTurn): ProcessJob[] {
  const hasStartedJob = [...tools.values()].some(({ name }) => name?.endsWith("job_start"));
  if (!turnId || !hasStartedJob) return [];
  return jobsAtWork(dbPath)
    .filter((job) => job.sessionId === sessionId && job.turnId === turnId && job.replayPolicy === "never")
    .filter(({ progress }) => numberOf(progress.total))
    .map(({ id, status, progress, outputFiles }) => ({
      jobId: id,
      status,
      phase: firstText(progress.phase, progress.label),
      progress,
      outputFiles: outputFiles.slice(0, 10),
    }));
}

/** The files that jobs of any conversation have yet to finish. What lies there is no result. */
export const findUnfinishedFiles = (dbPath: string): string[] =>
  jobsAtWork(dbPath).flatMap(({ outputFiles }) => outputFiles);

/** What jobs were to make, and the time in which each has worked. Servers and watches name nothing, and may write all the same. */
export const findMakingJobs = (
  dbPath: string,
): {
  id: string;
  turnId: string;
  command: string;
  cwd: string;
  outputFiles: readonly string[];
  begun: number;
  ended: number;
  tellsEnd: boolean;
}[] =>
  readJobs(dbPath, (jobs) =>
    jobs.listAllJobs().map((job) => ({
      id: job.id,
      turnId: job.turnId,
      command: wordsOf(job),
      cwd: job.cwd,
      outputFiles: job.outputFiles,
      begun: job.createdAt,
      ended: job.terminalAt ?? Number.POSITIVE_INFINITY,
      tellsEnd: job.replayPolicy !== "never",
    })),
  );

/** Servers and watchers too, which may write anywhere in their folder. */
export const findJobsAtWork = (
  dbPath: string,
): {
  id: string;
  sessionId: string;
  command: string;
  pid: number | null;
  cwd: string;
  outputFiles: readonly string[];
  begun: number;
  countWritten(): number;
}[] =>
  readJobs(dbPath, (jobs) =>
    jobs.listActiveJobs().map(({ id, sessionId, cwd, outputFiles, createdAt, pid, ...job }) => ({
      ...{ id, sessionId, pid, cwd, outputFiles },
      command: wordsOf(job),
      begun: createdAt,
      countWritten: () => bytesWrittenBelow(pid),
    })),
  );

const wordsOf = ({ command, args }: Pick<LongTaskJob, "command" | "args">): string =>
  [command, ...args].join(" ");

/** Those that work on files. */
const jobsAtWork = (dbPath: string): LongTaskJob[] =>
  readJobs(dbPath, (jobs) =>
    jobs.listActiveJobs().filter((job) => {
      if (job.outputFiles.length === 0) return false;
      // It may have ended since the supervisor last looked.
      const hasEnded = existsSync(jobFiles(jobsDirBeside(dbPath), job.id).markerPath);
      return !hasEnded && isJobAlive(job, Date.now(), true);
    }),
  );

function readJobs<Found>(dbPath: string, read: (jobs: LongTaskStore["jobs"]) => Found[]): Found[] {
  if (!existsSync(dbPath)) return [];
  try {
    const store = new LongTaskStore({ filePath: dbPath });
    try {
      return read(store.jobs);
    } finally {
      store.close();
    }
  } catch (error) {
    getLogger("process-jobs").warn("the jobs were not read: %s", errorMessage(error));
    return [];
  }
}
