import type { RuntimeEventBatch } from "../../../shared/runtime-events/index.ts";
import { emptySession, type RuntimeSession } from "./runtime-session.ts";

export const SESSION_RUNTIME_CACHE_LIMIT = 40;

/** A conversation with all that belongs to keeping it current: the two come and go together. */
export interface CachedSession {
  readonly session: RuntimeSession;
  /** The number of the last batch taken; 0 before the first. */
  batchSeq: number;
  /** The number of the last event taken; 0 before the first. */
  eventSeq: number;
  /** Turns whose end was applied. */
  readonly terminalTurns: Set<string>;
  /** Turns that were closed without an end, since their dispatch ended in doubt. */
  readonly recoveryTurns: Set<string>;
  /** Batches that wait until the events before them are known; null when none need to. */
  held: RuntimeEventBatch[] | null;
}

const newCachedSession = (sessionId: string): CachedSession => ({
  session: emptySession(sessionId),
  batchSeq: 0,
  eventSeq: 0,
  terminalTurns: new Set(),
  recoveryTurns: new Set(),
  held: null,
});

export interface SessionCache {
  /** Makes the record on first use, and marks it as used. Without an id it is a record that nobody keeps. */
  open(sessionId: string): CachedSession;
  peek(sessionId: string): CachedSession | undefined;
  /** In the order of their first use. */
  all(): CachedSession[];
  /** Lets the longest unused records go that have nothing to show. Answers their ids. */
  evict(limit?: number): string[];
}

export function createSessionCache(activeSessionId: () => string | null): SessionCache {
  const sessions = new Map<string, CachedSession>();
  /** Longest unused first. */
  const order = new Set<string>();

  const isNeeded = (id: string): boolean => {
    const cached = sessions.get(id);
    if (!cached || id === activeSessionId()) return true;
    const { phase, turnId, liveTurn } = cached.session;
    return phase !== "idle" || turnId !== null || liveTurn !== null || cached.held !== null;
  };
  const evict = (limit: number, inUse?: string): string[] => {
    const dropped: string[] = [];
    if (sessions.size <= limit) return dropped;
    for (const id of order) {
      if (sessions.size <= limit) break;
      if (id === inUse || isNeeded(id)) continue;
      sessions.delete(id);
      order.delete(id);
      dropped.push(id);
    }
    return dropped;
  };

  return {
    open(sessionId) {
      if (!sessionId) return newCachedSession("");
      const cached = sessions.get(sessionId) ?? newCachedSession(sessionId);
      sessions.set(sessionId, cached);
      order.delete(sessionId);
      order.add(sessionId);
      evict(SESSION_RUNTIME_CACHE_LIMIT, sessionId);
      return cached;
    },
    peek: (sessionId) => sessions.get(sessionId),
    all: () => [...sessions.values()],
    evict: (limit = SESSION_RUNTIME_CACHE_LIMIT) => evict(limit),
  };
}
