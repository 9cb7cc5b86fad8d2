import { existsSync } from "node:fs";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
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
    const open = await readOpenConversations();
    const { keepsPrivate } = await import("../../files/index.ts");
    // A title may say what the conversation is about.
    const titles = keepsPrivate(process.cwd()) ? null : open;
    const opened = store;
    return opened.allTasks().map((task) => ({
      ...task,
      hasConversation: !open || open.has(textOf(task.sessionId)),
      conversation: titles?.get(textOf(task.sessionId)),
      lastRun: opened.lastRunOf(textOf(task.id)),
    }));
  };
}

/** Their titles by id, as the scheduler sees them: an archived one runs nothing. Null when their list can't be read. */
export async function readOpenConversations(): Promise<ReadonlyMap<string, string> | null> {
  const index = readJsonFile(sessionsIndexPath());
  if (index.state !== "ok") return null;
  const { persistedSessions } = await import("../../sessions/index.ts");
  const open = persistedSessions(fieldsOf(index.value)).filter(({ status }) => status !== "archived");
  return new Map(open.map(({ id, title }) => [textOf(id), textOf(title)]));
}
