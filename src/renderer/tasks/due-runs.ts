import { readTaskPrompt } from "../../shared/conversation/index.ts";
import type { runtimeStore } from "../live-turn/index.ts";
import type { DueRun } from "./completion-alerts.ts";

type Runtime = Pick<
  typeof runtimeStore,
  "getCachedRuntimeSessionIds" | "peekRuntimeSession" | "peekSessionRuntimeStatus" | "subscribeRuntime"
>;

/** A run that nothing holds up has left the queue by then. */
const MAY_START_MS = 5000;

/**
 * Tells once of each scheduled run that is due and has to wait for the work of its conversation: whoever set a reminder
 * waits for its time. `takeBack` is called once it waits no longer.
 */
export function watchDueRuns(
  runtime: Runtime,
  tell: (run: DueRun) => void,
  takeBack: (sessionId: string) => void,
): void {
  const known = new Set<string>();
  const told = new Map<string, string>();
  const queueOf = (sessionId: string) => runtime.peekRuntimeSession(sessionId)?.queue ?? [];
  const isWaiting = (sessionId: string, id: string) => queueOf(sessionId).some((item) => item.id === id);
  runtime.subscribeRuntime(() => {
    for (const [id, sessionId] of told)
      if (!isWaiting(sessionId, id)) {
        told.delete(id);
        takeBack(sessionId);
      }
    for (const sessionId of runtime.getCachedRuntimeSessionIds())
      for (const { id, origin, text } of queueOf(sessionId)) {
        const scheduled = origin === "scheduled_task" && !known.has(id) && readTaskPrompt(text);
        if (!scheduled) continue;
        known.add(id);
        setTimeout(() => {
          if (!isWaiting(sessionId, id)) return;
          told.set(id, sessionId);
          tell({ sessionId, scheduled, isAsking: runtime.peekSessionRuntimeStatus(sessionId).asking });
        }, MAY_START_MS);
      }
  });
}
