import { existsSync } from "node:fs";
import { fieldsOf } from "../../../shared/values/index.ts";
import { readJsonFile } from "../../base/index.ts";
import { scheduledTasksDbPath, sessionsIndexPath } from "../../config/index.ts";
import type { ScheduledTaskStore } from "../../store/index.ts";
import type { ReadTasks } from "./schedule-tools.ts";

/** Opens the database of the scheduled tasks at the first call, beside the main process, and only reads it. */
export function createTaskReader(): ReadTasks {
  let store: ScheduledTaskStore | undefined;
  return async () => {
    if (!store && !existsSync(scheduledTasksDbPath())) return [];
    const { ScheduledTaskStore } = await import("../../store/index.ts");
    store ??= new ScheduledTaskStore(scheduledTasksDbPath());
    const isOpen = await readOpenConversations();
    return store.allTasks().map((task) => ({ ...task, hasConversation: isOpen(task.sessionId) }));
  };
}

/** As the scheduler sees it: an archived conversation runs nothing. Without a list of them nothing is doubted. */
async function readOpenConversations(): Promise<(sessionId: unknown) => boolean> {
  const index = readJsonFile(sessionsIndexPath());
  if (index.state !== "ok") return () => true;
  const { persistedSessions } = await import("../../sessions/index.ts");
  const open = persistedSessions(fieldsOf(index.value)).filter(({ status }) => status !== "archived");
  const ids = new Set<unknown>(open.map(({ id }) => id));
  return (sessionId) => ids.has(sessionId);
}
