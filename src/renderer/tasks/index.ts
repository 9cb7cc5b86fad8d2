import "./styles/tasks.css";
import "./texts/index.ts";

export { type CompletionAlerts, createCompletionAlerts } from "./completion-alerts.ts";
export { initLiveTaskStrip } from "./live-task-strip.ts";
export { initScheduledTasks } from "./schedules/index.ts";
export { initTaskCenter } from "./task-center.ts";
