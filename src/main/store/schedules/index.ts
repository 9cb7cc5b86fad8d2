export { ScheduledTaskStore, type StoredTask } from "./scheduled-task-store.ts";
