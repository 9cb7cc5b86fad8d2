import type { RuntimeSnapshot } from "../../../shared/channels/index.ts";
import { liveTurnFromRunningTurn } from "../model/index.ts";
import { settleSession } from "./runtime-session.ts";
import type { CachedSession } from "./session-cache.ts";

/**
 * Brings a conversation to where the snapshot stands: first what it is at, so that the events are read as those of
 * the right turn, then the events themselves, then what they could not tell. A snapshot that is older than the
 * events which are here already says nothing about the present.
 */
export function applySnapshot(cached: CachedSession, snapshot: RuntimeSnapshot, replay: () => void): void {
  const { session } = cached;
  const { runtime, liveTurn } = snapshot;
  const seen = cached.eventSeq;
  const isCurrent = runtime.seq >= seen;
  const isWhole = (runtime.recent[0]?.seq ?? runtime.seq + 1) <= seen + 1;

  if (isCurrent) {
    takePhase(cached, snapshot);
    session.queue = snapshot.queue;
  }
  replay();
  if (!isCurrent) return;

  cached.eventSeq = Math.max(cached.eventSeq, runtime.seq);
  if (session.turnId !== snapshot.turnId) takePhase(cached, snapshot);
  if (isWhole || !liveTurn || liveTurn.turnId !== session.turnId) return;
  session.liveTurn = liveTurnFromRunningTurn(liveTurn);
  session._turnStartedAt = session.liveTurn.startedAt;
  session.phase = snapshot.phase;
}

/** The main process may still be busy with a turn whose end is here already. */
function takePhase(
  { session, terminalTurns, recoveryTurns }: CachedSession,
  snapshot: RuntimeSnapshot,
): void {
  const { phase, turnId } = snapshot;
  if (!phase || phase === "idle" || (turnId && (terminalTurns.has(turnId) || recoveryTurns.has(turnId)))) {
    settleSession(session);
    return;
  }
  session.phase = phase;
  session.turnId = turnId;
}
