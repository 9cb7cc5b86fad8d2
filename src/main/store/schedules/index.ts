export { ScheduledTaskStore } from "./scheduled-task-store.ts";
