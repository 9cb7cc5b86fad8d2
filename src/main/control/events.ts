import { EVENT_PAGE_SIZE, MAX_WAIT_MS } from "../../shared/control/index.ts";
import type { StoredRuntimeEvent } from "../store/index.ts";
import type { ControlContext } from "./types.ts";

/** A page of the stored events after `afterSeq`. Waits up to `waitMs` for the first, or until `signal` aborts. */
export async function waitForEvents(
  { sessions, eventBus }: Pick<ControlContext, "sessions" | "eventBus">,
  sessionId: string,
  afterSeq: number,
  waitMs: number,
  signal: AbortSignal,
): Promise<StoredRuntimeEvent[]> {
  const read = () => sessions.getRuntimeEvents(sessionId, { afterSeq, limit: EVENT_PAGE_SIZE });
  const stored = read();
  if (stored.length > 0 || waitMs <= 0 || signal.aborted) return stored;
  // Nothing runs between the read above and these lines, so no event can slip through.
  await new Promise<void>((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      stopObserving();
      signal.removeEventListener("abort", finish);
      resolve();
    };
    const timer = setTimeout(finish, Math.min(waitMs, MAX_WAIT_MS));
    const stopObserving = eventBus.addObserver((id) => id === sessionId && finish());
    signal.addEventListener("abort", finish);
  });
  // The database may be closed by now: the server's end aborts too.
  return signal.aborted ? [] : read();
}
