import { existsSync } from "node:fs";
import { scheduledTasksDbPath } from "../../config/index.ts";
import type { ScheduledTaskStore } from "../../store/index.ts";
import type { ReadTasks } from "./schedule-tools.ts";

/** Opens the database of the scheduled tasks at the first call, beside the main process, and only reads it. */
export function createTaskReader(): ReadTasks {
  let store: ScheduledTaskStore | undefined;
  return async () => {
    if (!store && !existsSync(scheduledTasksDbPath())) return [];
    const { ScheduledTaskStore } = await import("../../store/index.ts");
    store ??= new ScheduledTaskStore(scheduledTasksDbPath());
    return store.allTasks();
  };
}
