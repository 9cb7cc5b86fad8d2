import { existsSync } from "node:fs";
import type { ProcessJob, ToolRecord } from "../../shared/records/index.ts";
import { firstText } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { LongTaskStore } from "../store/index.ts";
import { jobFiles, jobsDirBeside } from "./job-files.ts";
import { isJobAlive } from "./reconcile.ts";

interface EndingTurn {
  readonly sessionId: string;
  readonly turnId: string | null;
  readonly tools: ReadonlyMap<string, ToolRecord>;
}

/**
 * The jobs that a turn started and that nobody would hear of again: they still work on files that were promised, and
 * were told not to report their end. Any other job tells its conversation by itself, or has no end to tell of.
 */
export function findUnreportedWork(dbPath: string, { sessionId, turnId, tools }: EndingTurn): ProcessJob[] {
  const hasStartedJob = [...tools.values()].some(({ name }) => name?.endsWith("job_start"));
  if (!turnId || !hasStartedJob || !existsSync(dbPath)) return [];
  try {
    return readUnreportedWork(dbPath, { sessionId, turnId });
  } catch (error) {
    getLogger("process-jobs").warn("the jobs of %s were not read: %s", turnId, errorMessage(error));
    return [];
  }
}

function readUnreportedWork(dbPath: string, turn: { sessionId: string; turnId: string }): ProcessJob[] {
  const store = new LongTaskStore({ filePath: dbPath });
  try {
    const jobs = store.jobs.listActiveJobs().filter((job) => {
      const isOwn = job.sessionId === turn.sessionId && job.turnId === turn.turnId;
      if (!isOwn || job.replayPolicy !== "never" || job.outputFiles.length === 0) return false;
      // It may have ended since the supervisor last looked.
      const hasEnded = existsSync(jobFiles(jobsDirBeside(dbPath), job.id).markerPath);
      return !hasEnded && isJobAlive(job, Date.now(), true);
    });
    return jobs.map(({ id, status, progress, outputFiles }) => ({
      jobId: id,
      status,
      phase: firstText(progress.phase, progress.label),
      progress,
      outputFiles: outputFiles.slice(0, 10),
    }));
  } finally {
    store.close();
  }
}
