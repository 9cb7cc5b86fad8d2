import "./styles/tasks.css";
import "./texts/index.ts";

export { type CompletionAlerts, createCompletionAlerts } from "./completion-alerts.ts";
export { watchDueRuns } from "./due-runs.ts";
export { initLiveTaskStrip } from "./live-task-strip.ts";
export { knowsPrivate } from "./private-words.ts";
export { initRunningJobs } from "./running-jobs.ts";
export { initScheduledTasks } from "./schedules/index.ts";
export { initTaskCenter } from "./task-center.ts";
export { createTaskEnds, scheduledRequestOf } from "./task-ends.ts";
export { keepFailureMarks } from "./unseen-ends.ts";
