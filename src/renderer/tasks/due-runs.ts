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
 * run the model has not answered yet: whoever set one waits for its time. `takeBack` is called with its id once a run waits
 * no longer, and for a reminder once its run is over.
 */
export function watchDueRuns(
  runtime: Runtime,
  requestOf: (sessionId: string, turnId: string) => ScheduledRequest | undefined,
  tell: (run: DueRun) => void,
  takeBack: (id: string) => void,
): void {
  const known = new Set<string>();
  const told = new Map<string, string>();
  /** What the user was reminded of and whose run is not over. The turn is empty until that has begun. */
  const reminded = new Map<string, { readonly id: string; readonly sessionId: string; turnId: string }>();
  const keyOf = (sessionId: string, { title, prompt }: ScheduledRequest) =>
    JSON.stringify([sessionId, title, prompt]);
  const queueOf = (sessionId: string) => runtime.peekRuntimeSession(sessionId)?.queue ?? [];
  const isWaiting = (sessionId: string, id: string) => queueOf(sessionId).some((item) => item.id === id);
  const isRunning = (sessionId: string, turnId: string) => {
    const turn = runtime.peekRuntimeSession(sessionId)?.liveTurn;
    return turn?.turnId === turnId && !turn.final;
  };
  const tellOf = (id: string, sessionId: string, scheduled: ScheduledRequest) =>
    tell({ id, sessionId, scheduled, isAsking: runtime.peekSessionRuntimeStatus(sessionId).asking });

  const watchTurn = (sessionId: string, turnId: string) => {
    known.add(turnId);
    setTimeout(() => {
      const scheduled = requestOf(sessionId, turnId);
      if (!scheduled?.reminds) return;
      const key = keyOf(sessionId, scheduled);
      const earlier = reminded.get(key);
      // The run for which the user was reminded while it waited.
      if (earlier?.turnId === "") earlier.turnId = turnId;
      else if (isRunning(sessionId, turnId)) {
        reminded.set(key, { id: turnId, sessionId, turnId });
        tellOf(turnId, sessionId, scheduled);
      }
      endReminders();
    }, MAY_START_MS);
  };
  const endReminders = () => {
    for (const [key, { id, sessionId, turnId }] of reminded)
      if (turnId && !isRunning(sessionId, turnId)) {
        reminded.delete(key);
        takeBack(id);
      }
  };

  runtime.subscribeRuntime(() => {
    endReminders();
    for (const [id, sessionId] of told)
      if (!isWaiting(sessionId, id)) {
        told.delete(id);
        takeBack(id);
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
          if (scheduled.reminds) reminded.set(keyOf(sessionId, scheduled), { id, sessionId, turnId: "" });
          else told.set(id, sessionId);
          tellOf(id, sessionId, scheduled);
        }, MAY_START_MS);
      }
    }
  });
}
