import { readTaskPrompt, type ScheduledRequest } from "../../shared/conversation/index.ts";
import type { runtimeStore } from "../live-turn/index.ts";
import type { DueRun } from "./completion-alerts.ts";

type Runtime = Pick<
  typeof runtimeStore,
  "getCachedRuntimeSessionIds" | "peekRuntimeSession" | "peekSessionRuntimeStatus" | "subscribeRuntime"
>;

/** A run that nothing holds up has left the queue by then, and a reminder has been told by the assistant. */
const MAY_START_MS = 5000;

interface ToldRun {
  readonly sessionId: string;
  readonly reminds: boolean;
  hasRun: boolean;
}

/**
 * Tells once of each scheduled run that is due and has to wait for the work of its conversation, and of each reminder whose
 * run the model has not answered yet: whoever set one waits for its time. Of a run with a condition nobody knows before its
 * answer whether it has something to tell, so the user hears of it only where it waits for them. `takeBack` is called with its
 * id once a run waits no longer, as when its task was changed, and for a reminder that has begun once its run is over.
 */
export function watchDueRuns(
  runtime: Runtime,
  requestOf: (sessionId: string, turnId: string) => ScheduledRequest | undefined,
  tell: (run: DueRun) => void,
  takeBack: (id: string) => void,
  knowsPrivate: (sessionId: string) => Promise<boolean>,
): void {
  const known = new Set<string>();
  /** By the turns of the runs, which they have from the queue to their end. */
  const told = new Map<string, ToldRun>();
  const queueOf = (sessionId: string) => runtime.peekRuntimeSession(sessionId)?.queue ?? [];
  const isWaiting = (sessionId: string, turnId: string) =>
    queueOf(sessionId).some((item) => item.turnId === turnId);
  const isRunning = (sessionId: string, turnId: string) => {
    const turn = runtime.peekRuntimeSession(sessionId)?.liveTurn;
    return turn?.turnId === turnId && !turn.final;
  };
  const tellOf = async (id: string, sessionId: string, scheduled: ScheduledRequest) => {
    told.set(id, { sessionId, reminds: scheduled.reminds === true, hasRun: false });
    const shown = (await knowsPrivate(sessionId)) ? { ...scheduled, prompt: scheduled.title } : scheduled;
    const isAsking = runtime.peekSessionRuntimeStatus(sessionId).asking;
    if (told.has(id)) tell({ id, sessionId, scheduled: shown, isAsking });
  };
  const isSettled = (turnId: string, run: ToldRun) => {
    const { sessionId, reminds } = run;
    if (isWaiting(sessionId, turnId)) return false;
    if (!reminds) return true;
    run.hasRun ||= runtime.peekRuntimeSession(sessionId)?.liveTurn?.turnId === turnId;
    // What begins stands in the conversation before it leaves the queue.
    return run.hasRun ? !isRunning(sessionId, turnId) : !requestOf(sessionId, turnId);
  };

  const watchTurn = (sessionId: string, turnId: string) => {
    known.add(turnId);
    setTimeout(() => {
      const scheduled = requestOf(sessionId, turnId);
      if (scheduled?.reminds && !scheduled.onlyIf && !told.has(turnId) && isRunning(sessionId, turnId))
        void tellOf(turnId, sessionId, scheduled);
    }, MAY_START_MS);
  };

  runtime.subscribeRuntime(() => {
    for (const [turnId, run] of told)
      if (isSettled(turnId, run)) {
        told.delete(turnId);
        takeBack(turnId);
      }
    for (const sessionId of runtime.getCachedRuntimeSessionIds()) {
      const turn = runtime.peekRuntimeSession(sessionId)?.liveTurn;
      if (turn && !turn.final && !known.has(turn.turnId)) watchTurn(sessionId, turn.turnId);
      for (const { id, turnId, origin, text } of queueOf(sessionId)) {
        const scheduled = origin === "scheduled_task" && !known.has(id) && readTaskPrompt(text);
        if (!scheduled) continue;
        known.add(id);
        setTimeout(() => {
          if (!isWaiting(sessionId, turnId)) return;
          const { reminds, ...unsure } = scheduled;
          if (!scheduled.onlyIf) void tellOf(turnId, sessionId, scheduled);
          else if (runtime.peekSessionRuntimeStatus(sessionId).asking) void tellOf(turnId, sessionId, unsure);
        }, MAY_START_MS);
      }
    }
  });
}
