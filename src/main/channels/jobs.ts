import { assistantMembers, type RunningJob } from "../../shared/channels/index.ts";
import { jobName } from "../../shared/turn/index.ts";
import { numberOf } from "../../shared/values/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import type { LongTaskSupervisor } from "../long-tasks/index.ts";
import type { LongTaskJob } from "../store/index.ts";
import { publish, serve, text } from "./serve.ts";

/** Answers the function that tells the page how the jobs stand. */
export function registerJobChannels(
  { channels }: { readonly channels: ShellChannels },
  supervisor: Pick<LongTaskSupervisor, "activeJobs" | "stopJob">,
): (jobs: readonly LongTaskJob[]) => void {
  serve(channels, assistantMembers.listRunningJobs, []).with(() => ({
    ok: true,
    jobs: supervisor.activeJobs.map(runningJob),
  }));
  serve(channels, assistantMembers.stopJob, [text]).with(async (jobId) =>
    (await supervisor.stopJob(jobId)) ? { ok: true } : { ok: false, error: "STILL_RUNNING" },
  );
  return (jobs) => publish(channels, assistantMembers.onRunningJobs, jobs.map(runningJob));
}

function runningJob({ id, sessionId, command, args, outputFiles, progress }: LongTaskJob): RunningJob {
  const [current, total] = [numberOf(progress.current), numberOf(progress.total)];
  return {
    id,
    sessionId,
    name: jobName({ command, args, outputFiles }),
    command: [command, ...args].join(" "),
    progress: current !== null && total ? { current, total } : null,
  };
}
