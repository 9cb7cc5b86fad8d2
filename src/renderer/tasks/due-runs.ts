import { readTaskPrompt } from "../../shared/conversation/index.ts";
import type { runtimeStore } from "../live-turn/index.ts";
import type { DueRun } from "./completion-alerts.ts";

type Runtime = Pick<
  typeof runtimeStore,
  "getCachedRuntimeSessionIds" | "peekRuntimeSession" | "subscribeRuntime"
>;

/** A run that nothing holds up has left the queue by then. */
const MAY_START_MS = 5000;

/**
 * Tells once of each scheduled run that is due and has to wait for the work of its conversation: whoever set a reminder
 * waits for its time.
 */
export function watchDueRuns(runtime: Runtime, tell: (run: DueRun) => void): void {
  const known = new Set<string>();
  const queueOf = (sessionId: string) => runtime.peekRuntimeSession(sessionId)?.queue ?? [];
  runtime.subscribeRuntime(() => {
    for (const sessionId of runtime.getCachedRuntimeSessionIds())
      for (const { id, origin, text } of queueOf(sessionId)) {
        const title = origin === "scheduled_task" && !known.has(id) && readTaskPrompt(text)?.title;
        if (!title) continue;
        known.add(id);
        setTimeout(() => {
          if (queueOf(sessionId).some((item) => item.id === id)) tell({ sessionId, title });
        }, MAY_START_MS);
      }
  });
}
