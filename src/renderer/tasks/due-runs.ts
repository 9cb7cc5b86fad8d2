import { readTaskPrompt, type ScheduledRequest } from "../../shared/conversation/index.ts";
import type { runtimeStore } from "../live-turn/index.ts";
import type { DueRun } from "./completion-alerts.ts";

type Runtime = Pick<
  typeof runtimeStore,
  "getCachedRuntimeSessionIds" | "peekRuntimeSession" | "peekSessionRuntimeStatus" | "subscribeRuntime"
>;

/** A run that nothing holds up has left the queue by then, and a reminder has been told by the assistant. */
const MAY_START_MS = 5000;

/**
 * Tells once of each scheduled run that is due and has to wait for the work of its conversation, and of each reminder whose
 * run the model has not answered yet: whoever set one waits for its time. `takeBack` is called once a run waits no longer.
 * A reminder's notice stays until its end takes the place.
 */
export function watchDueRuns(
  runtime: Runtime,
  requestOf: (sessionId: string, turnId: string) => ScheduledRequest | undefined,
  tell: (run: DueRun) => void,
  takeBack: (sessionId: string) => void,
): void {
  const known = new Set<string>();
  const told = new Map<string, string>();
  /** The run for which each reminder was told last; empty for one that had not begun. */
  const reminded = new Map<string, string>();
  const keyOf = (sessionId: string, { title, prompt }: ScheduledRequest) =>
    JSON.stringify([sessionId, title, prompt]);
  const queueOf = (sessionId: string) => runtime.peekRuntimeSession(sessionId)?.queue ?? [];
  const isWaiting = (sessionId: string, id: string) => queueOf(sessionId).some((item) => item.id === id);
  const isAsking = (sessionId: string) => runtime.peekSessionRuntimeStatus(sessionId).asking;

  const watchTurn = (sessionId: string, turnId: string) => {
    known.add(turnId);
    setTimeout(() => {
      const scheduled = requestOf(sessionId, turnId);
      if (!scheduled?.reminds) return;
      const key = keyOf(sessionId, scheduled);
      const turn = runtime.peekRuntimeSession(sessionId)?.liveTurn;
      const isUnanswered = turn?.turnId === turnId && !turn.final;
      if (isUnanswered && reminded.get(key) !== "")
        tell({ sessionId, scheduled, isAsking: isAsking(sessionId) });
      reminded.set(key, turnId);
    }, MAY_START_MS);
  };

  runtime.subscribeRuntime(() => {
    for (const [id, sessionId] of told)
      if (!isWaiting(sessionId, id)) {
        told.delete(id);
        takeBack(sessionId);
      }
    for (const sessionId of runtime.getCachedRuntimeSessionIds()) {
      const turn = runtime.peekRuntimeSession(sessionId)?.liveTurn;
      if (turn && !turn.final && !known.has(turn.turnId)) watchTurn(sessionId, turn.turnId);
      for (const { id, origin, text } of queueOf(sessionId)) {
        const scheduled = origin === "scheduled_task" && !known.has(id) && readTaskPrompt(text);
        if (!scheduled) continue;
        known.add(id);
        setTimeout(() => {
          if (!isWaiting(sessionId, id)) return;
          if (scheduled.reminds) reminded.set(keyOf(sessionId, scheduled), "");
          else told.set(id, sessionId);
          tell({ sessionId, scheduled, isAsking: isAsking(sessionId) });
        }, MAY_START_MS);
      }
    }
  });
}
