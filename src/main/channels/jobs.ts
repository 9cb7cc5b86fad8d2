/*
 * Shows the page the long-running jobs, both when it asks and when something is to be announced.
 * Listing and stopping go to the supervisor, while the two functions that registration returns let
 * its caller publish a new list or a broken job. All of these job records pass through
 * `runningJob`, which leaves out the paths of the output files.
 */
import { assistantMembers, type RunningJob } from "../../shared/channels/index.ts";
import { jobName } from "../../shared/turn/index.ts";
import { numberOf, shorten } from "../../shared/values/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { redactSecrets } from "../base/index.ts";
import type { LongTaskSupervisor } from "../long-tasks/index.ts";
import { readRange } from "../process-jobs/index.ts";
import type { LongTaskJob } from "../store/index.ts";
import { publish, serve, text } from "./serve.ts";

/** A line that says more is mostly a whole record. */
const MOST_WORDS = 200;

/** Answers the functions that tell the page how the jobs stand. */
export function registerJobChannels(
  { channels }: { readonly channels: ShellChannels },
  supervisor: Pick<LongTaskSupervisor, "activeJobs" | "stopJob">,
) {
  serve(channels, assistantMembers.listRunningJobs, []).with(() => ({
    ok: true,
    jobs: supervisor.activeJobs.map(runningJob),
  }));
  serve(channels, assistantMembers.stopJob, [text]).with(async (jobId) =>
    (await supervisor.stopJob(jobId)) ? { ok: true } : { ok: false, error: "STILL_RUNNING" },
  );
  // Nothing is published until the caller uses these.
  return {
    running: (jobs: readonly LongTaskJob[]) =>
      publish(channels, assistantMembers.onRunningJobs, jobs.map(runningJob)),
    broken(job: LongTaskJob) {
      // A broken job is sent without its progress; the exit code and its last line take that
      // place.
      const { progress: _, ...named } = runningJob(job);
      const lastWords = redactSecrets(shorten(lastLineOf(job), MOST_WORDS));
      publish(channels, assistantMembers.onBrokenJob, { ...named, exitCode: job.exitCode, lastWords });
    },
  };
}

/** What was said to the model below it is nothing to the user. */
const BELOW_OUTPUT = /^\[(?:Tovix: |exit code \d|\d+ more steps failed\])/;

/** The last that the job has printed itself. */
function lastLineOf({ stdoutPath, stderrPath }: LongTaskJob): string {
  // Standard error comes second, so its last usable line wins over anything in standard output.
  // With "done" in the first and "a", "b" and a final newline in the second, the answer is "b".
  const lines = [stdoutPath, stderrPath].flatMap((file) =>
    readRange(file, { isWhole: true }).text.split("\n"),
  );
  // Blank lines and lines meant for the model are passed over. If nothing else is left, the answer
  // is an empty string.
  return lines.findLast((line) => line.trim() && !BELOW_OUTPUT.test(line))?.trim() ?? "";
}

function runningJob({
  id,
  sessionId,
  turnId,
  command,
  args,
  outputFiles,
  progress,
}: LongTaskJob): RunningJob {
  // A total of zero or none gives no progress, as there is nothing to measure against, but a
  // current value of zero counts: 0 of 5 is kept, 3 of 0 becomes null.
  const [current, total] = [numberOf(progress.current), numberOf(progress.total)];
  return {
    id,
    sessionId,
    turnId,
    name: jobName({ command, args, outputFiles }),
    command: [command, ...args].join(" "),
    progress: current !== null && total ? { current, total } : null,
  };
}
