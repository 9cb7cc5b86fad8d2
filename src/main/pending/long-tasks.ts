import type { LongTaskServices } from "../turn/index.ts";

/** No task outlives its turn. */
export const startLongTasks = (): { close(): void } => ({ close: () => undefined });

export const longTasks: LongTaskServices = {
  findBlockingRunningProcessJobs: () => [],
  runningProcessJobNotice: () => "",
};
