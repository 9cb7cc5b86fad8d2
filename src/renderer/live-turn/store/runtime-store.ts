import type { FullState, Refusal, RuntimeSnapshot } from "../../../shared/channels/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import type { RuntimeEventBatch } from "../../../shared/runtime-events/index.ts";
import type { SessionPhase } from "../model/index.ts";
import { hasPendingPrompts } from "../model/index.ts";
import type { TurnEndListener, TurnOutcome } from "./apply-event.ts";
import { applyEvents, type BatchOptions, isBehind } from "./batch-intake.ts";
import { syncCommittedMessages } from "./messages/index.ts";
import { createNotifier, type Schedule } from "./notifier.ts";
import { type Attention, type RuntimeSession, settleSession } from "./runtime-session.ts";
import { type CachedSession, createSessionCache } from "./session-cache.ts";
import { applySnapshot } from "./snapshot.ts";

/**
 * What every conversation is at: the page's mirror of the runtime events. All reads are of records that change in
 * place; whoever draws them listens with `subscribeRuntime` and reads again.
 */
export interface RuntimeStore {
  /** The conversation's record, made on first use. Lists read with `peekRuntimeSession`, which makes none. */
  getRuntimeSession(sessionId: string): RuntimeSession;
  peekRuntimeSession(sessionId: string): RuntimeSession | null;
  peekSessionRuntimeStatus(sessionId: string): {
    running: boolean;
    asking: boolean;
    attention: Attention | null;
  };
  getCachedRuntimeSessionIds(): string[];

  /** Whether a message would start a turn. Frees a conversation whose turn is gone without an end. */
  canSend(sessionId: string): boolean;
  isSessionRunning(sessionId: string): boolean;
  isActiveSessionBusy(): boolean;
  anySessionRunning(): boolean;
  getTurnPhase(sessionId: string): SessionPhase;
  getTurnId(sessionId: string): string | null;
  /** The user asked for a stop, and the turn has not ended yet. */
  markSessionStopping(sessionId: string): void;
  getSessionAttention(sessionId: string): Attention | null;
  clearSessionAttention(sessionId: string): void;
  /** A task is over for good: its conversation is marked until it is on screen, whatever runs in it meanwhile. */
  markTaskEnd(sessionId: string, ok: boolean): void;

  /** Called at most once a frame, however much has changed. Answers how to end it. */
  subscribeRuntime(listener: () => void): () => void;
  notify(): void;
  /** Called when a turn ends, never for a replay of earlier events. Answers how to end it. */
  onTurnEnd(listener: TurnEndListener): () => void;

  /** Takes a pushed batch. One that comes before its predecessors waits until they were asked for. */
  applyRuntimeBatch(batch: RuntimeEventBatch, options?: BatchOptions): void;
  /** Takes over how the main process sees its conversations, at the start and whenever the state is read anew. */
  hydrateRuntimeFromState(state: Pick<FullState, "runtime">): void;
  /** Asks the main process how a conversation stands. False when it did not say. */
  refreshRuntimeSession(sessionId: string): Promise<boolean>;
  /** Takes over a loaded page of messages. The caller draws them, so nobody is notified. */
  syncCommittedMessages(sessionId: string, messages: readonly ConversationMessage[] | undefined): void;
  /** For a conversation whose latest turns were removed: what ended last must not stay on screen. */
  forgetLiveTurn(sessionId: string): void;
  evictRuntimeSessionCaches(limit?: number): string[];
}

export interface RuntimeStoreOptions {
  activeSessionId(): string | null;
  readSnapshot(sessionId: string): Promise<RuntimeSnapshot | Refusal>;
  schedule: Schedule;
}

/** What a turn says while it goes on. Of a conversation that is not on screen, only the rest is to be seen. */
const WORDS: ReadonlySet<string> = new Set([
  "assistant.delta",
  "assistant.thinking.delta",
  "assistant.unchecked",
  "process.event",
  "tool.input.delta",
]);

export function createRuntimeStore(options: RuntimeStoreOptions): RuntimeStore {
  const { activeSessionId } = options;
  const cache = createSessionCache(activeSessionId);
  const { subscribe, notify, notifyLater } = createNotifier(options.schedule);
  const turnEndListeners = new Set<TurnEndListener>();
  const sessionOf = (sessionId: string): RuntimeSession => cache.open(sessionId).session;

  const announce = (outcome: TurnOutcome): void => {
    for (const listener of [...turnEndListeners]) {
      try {
        listener(outcome);
      } catch (error) {
        console.error("[runtime-store] a listener of turn ends failed:", error);
      }
    }
  };

  /** False for a batch that was here before. */
  const take = (cached: CachedSession, batch: RuntimeEventBatch, allowReplay = false): boolean => {
    const { batchSeq, events } = batch;
    if (!allowReplay && batchSeq && batchSeq <= cached.batchSeq) return false;
    if (batchSeq) cached.batchSeq = batchSeq;
    const { session } = cached;
    const { attention } = session;
    const outcomes = applyEvents(cached, events);
    // The next turn takes the mark away only where the user sees what it stands for.
    if (session.sessionId !== activeSessionId()) session.attention ??= attention;
    if (!allowReplay) outcomes.forEach(announce);
    return true;
  };

  const takeSnapshot = (snapshot: RuntimeSnapshot): void => {
    const { sessionId, runtime } = snapshot;
    const cached = cache.open(sessionId);
    const recent = { sessionId, batchSeq: runtime.batchSeq, events: runtime.recent };
    applySnapshot(cached, snapshot, () => take(cached, recent, true));
  };

  const refresh = async (sessionId: string): Promise<boolean> => {
    try {
      const snapshot = await options.readSnapshot(sessionId);
      if (!snapshot.ok) return false;
      takeSnapshot(snapshot);
      notify();
      return true;
    } catch (error) {
      console.error("[runtime-store] the state of a conversation could not be read:", error);
      return false;
    }
  };

  /** Without an answer it goes on with what there is: a gap is better than a conversation that stands still. */
  const catchUp = async (cached: CachedSession): Promise<void> => {
    await refresh(cached.session.sessionId);
    const held = cached.held ?? [];
    cached.held = null;
    for (const batch of held) take(cached, batch);
    notify();
  };
  const mustWait = (cached: CachedSession, batch: RuntimeEventBatch): boolean => {
    if (cached.held) {
      cached.held.push(batch);
      return true;
    }
    if (!isBehind(cached, batch)) return false;
    cached.held = [batch];
    void catchUp(cached);
    return true;
  };

  return {
    getRuntimeSession: sessionOf,
    peekRuntimeSession: (sessionId) => cache.peek(sessionId)?.session ?? null,
    peekSessionRuntimeStatus(sessionId) {
      const session = cache.peek(sessionId)?.session;
      const turn = session?.liveTurn;
      return {
        running: session ? session.phase !== "idle" : false,
        asking: Boolean(turn && !turn.final && hasPendingPrompts(turn)),
        attention: session?.attention ?? null,
      };
    },
    getCachedRuntimeSessionIds: () => cache.all().map(({ session }) => session.sessionId),

    canSend: (sessionId) => canSend(sessionOf(sessionId)),
    isSessionRunning: (sessionId) => sessionOf(sessionId).phase !== "idle",
    isActiveSessionBusy() {
      const sessionId = activeSessionId();
      return sessionId !== null && !canSend(sessionOf(sessionId));
    },
    anySessionRunning: () => cache.all().some(({ session }) => session.phase !== "idle"),
    getTurnPhase: (sessionId) => sessionOf(sessionId).phase,
    getTurnId: (sessionId) => sessionOf(sessionId).turnId,
    markSessionStopping(sessionId) {
      const session = sessionOf(sessionId);
      const { turnId, liveTurn } = session;
      if (!turnId && (!liveTurn || liveTurn.final)) return;
      session.phase = "stopping";
      if (liveTurn && !liveTurn.final) liveTurn.phase = "stopping";
      notify();
    },
    getSessionAttention: (sessionId) => sessionOf(sessionId).attention,
    markTaskEnd(sessionId, ok) {
      const session = sessionOf(sessionId);
      if (sessionId === activeSessionId()) return;
      // What is recalled after a start may have ended before something else that did not finish.
      if (!ok || session.attention !== "failed") session.attention = ok ? "done" : "failed";
      notify();
    },
    clearSessionAttention(sessionId) {
      const session = sessionOf(sessionId);
      if (!session.attention) return;
      session.attention = null;
      notify();
    },

    subscribeRuntime: subscribe,
    notify,
    onTurnEnd(listener) {
      turnEndListeners.add(listener);
      return () => void turnEndListeners.delete(listener);
    },

    applyRuntimeBatch(batch, { allowReplay = false, notifyAfter = true } = {}) {
      if (!batch.sessionId || !Array.isArray(batch.events)) return;
      const cached = cache.open(batch.sessionId);
      if (!allowReplay && mustWait(cached, batch)) return;
      if (!take(cached, batch, allowReplay) || !notifyAfter) return;
      const isSeen =
        batch.sessionId === activeSessionId() || batch.events.some(({ type }) => !WORDS.has(type));
      if (isSeen) notify();
      else notifyLater();
    },
    hydrateRuntimeFromState({ runtime }) {
      const snapshots = runtime?.sessions ?? {};
      for (const snapshot of Object.values(snapshots)) takeSnapshot(snapshot);
      // Without a runner there is no snapshot; what seems to run there may have ended unheard.
      for (const { session } of cache.all())
        if (session.phase !== "idle" && !Object.hasOwn(snapshots, session.sessionId))
          void refresh(session.sessionId);
      notify();
    },
    refreshRuntimeSession: refresh,
    syncCommittedMessages(sessionId, messages) {
      if (sessionId) syncCommittedMessages(sessionOf(sessionId), Array.isArray(messages) ? messages : []);
    },
    forgetLiveTurn(sessionId) {
      const session = cache.peek(sessionId)?.session;
      if (session?.liveTurn?.final) session.liveTurn = null;
    },
    evictRuntimeSessionCaches: cache.evict,
  };
}

function canSend(session: RuntimeSession): boolean {
  const { phase, turnId, liveTurn } = session;
  // Its end was lost, or a stop came when it was over.
  const isStale = !turnId || (liveTurn?.turnId === turnId && liveTurn.final !== null);
  if (phase !== "idle" && isStale) settleSession(session);
  return session.phase === "idle";
}
