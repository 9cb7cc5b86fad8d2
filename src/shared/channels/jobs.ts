import { call, plain, push } from "./member.ts";
import type { IpcResult } from "./result.ts";

/** A command that runs in the background, beyond the turn that started it. */
export interface RunningJob {
  id: string;
  sessionId: string;
  /** The turn that started it. */
  turnId: string;
  /** The files that it makes, or its command. */
  name: string;
  command: string;
  /** As the command itself reports it; null when it reports none that can be counted. */
  progress: { current: number; total: number } | null;
}

/** One that nobody has stopped, and of whose end no message tells. */
export interface BrokenJob extends Pick<RunningJob, "id" | "sessionId" | "name" | "command"> {
  /** Null where nobody knows, as after a signal. */
  exitCode: number | null;
  /** The last line that it has printed. */
  lastWords: string;
}

export const jobMembers = {
  listRunningJobs: call<IpcResult<{ jobs: RunningJob[] }>>("jobs:list"),
  /** Refused while the job still runs. It is then tried again every few seconds. */
  stopJob: call<[jobId: string], IpcResult<object, "STILL_RUNNING">>("jobs:stop", plain),
  /** All jobs that run, whenever that changes. */
  onRunningJobs: push<RunningJob[]>("jobs:running"),
  onBrokenJob: push<BrokenJob>("jobs:broken"),
};
