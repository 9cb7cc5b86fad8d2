import { firstText } from "../../../../shared/values/index.ts";
import { hasEnded, type LongTaskJob } from "../../../store/index.ts";

/** Empty for no time, or for a number that is none. */
const isoTime = (ms: number): string => (ms ? new Date(ms).toJSON() : null) ?? "";

/** How every answer describes a job. The turn guard and the page read these fields too. */
export function processJobSummary(job: LongTaskJob) {
  return {
    jobId: job.id,
    pid: job.pid,
    status: job.status,
    state: job.status,
    command: job.command,
    args: job.args,
    cwd: job.cwd,
    stdoutPath: job.stdoutPath,
    stderrPath: job.stderrPath,
    startedAt: isoTime(job.createdAt),
    updatedAt: isoTime(job.updatedAt),
    heartbeatAt: isoTime(job.lastProgressAt),
    phase: firstText(job.progress.phase, job.progress.label),
    progress: job.progress,
    outputFiles: job.outputFiles,
    error: job.error,
    recoverable: !hasEnded(job),
    exitCode: job.exitCode,
    signal: job.signal,
  };
}
