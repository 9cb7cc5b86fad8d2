import type { ScheduleDrafts } from "../channels/index.ts";
import type { ScheduleServices } from "../turn/index.ts";

/** Nothing is scheduled. */
export const startSchedules = (): { close(): void } => ({ close: () => undefined });

export const schedules: ScheduleServices = {
  canStartRun: () => false,
  markRunStarted: () => false,
  completeRunById: () => false,
  completeQueuedRun: () => false,
};

/** A message that asks for a schedule goes to the engine like any other. */
export const scheduleDrafts: ScheduleDrafts = {
  looksLikeScheduledTaskIntent: () => false,
  parseDraftSmart: async () => ({ ok: false, error: "SCHEDULE_NOT_FOUND" }),
};

/** The agent must not promise a schedule that nothing would keep. */
export const hasSchedules = (): boolean => false;
