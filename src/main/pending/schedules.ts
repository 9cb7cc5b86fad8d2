import type { ScheduleServices } from "../turn/index.ts";

/** Nothing is scheduled. */
export const startSchedules = (): { close(): void } => ({ close: () => undefined });

export const schedules: ScheduleServices = {
  canStartRun: () => false,
  markRunStarted: () => false,
  completeRunById: () => false,
  completeQueuedRun: () => false,
};
