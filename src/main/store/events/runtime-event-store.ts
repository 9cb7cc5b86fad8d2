import type { RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import { fieldsOf, type LooseRecord } from "../../../shared/values/index.ts";
import { errorCode, errorMessage, getLogger } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { compactRuntimeEventForPersistence } from "./compaction/compact-event.ts";
import {
  type AppendableEvent,
  type EventRow,
  insertRuntimeEvent,
  type StoredRuntimeEvent,
  storedEventOf,
} from "./event-rows.ts";
import { clampLimit } from "./json.ts";
import { mayLagBehind } from "./lagging-projection.ts";
import {
  type CompactionOptions,
  type CompactionReport,
  compactStoredPayloads,
} from "./payload-maintenance.ts";
import { type ProjectedConversationItem, projectConversation } from "./projected-conversation.ts";
import {
  indexTurnsByTime,
  type ProjectionRow,
  projectionOf,
  readTurnProjection,
  TURN_TIME,
  writeTurnProjection,
} from "./projection-rows.ts";
import { foldRuntimeEvent, newTurnProjection, type TurnProjection } from "./turn-projection.ts";

/**
 * The numbered events of every session, and one projection a turn folded from them, which shows the turn
 * again after a restart. Events are stored with bounded payloads; the projection is folded from whole ones.
 * Read projections through this store only: the row of a running turn lags behind its events.
 */
export class RuntimeEventStore {
  readonly #db: Db;
  readonly #log = getLogger("runtime-events");

  constructor(db: Db) {
    this.#db = db;
    indexTurnsByTime(db);
  }

  /**
   * Stores a batch and folds it into its turns' projections, all or nothing. Events that are stored already
   * change nothing. Answers the events that were new, in their stored form.
   */
  appendRuntimeEvents<Event extends AppendableEvent>(
    sessionId: string,
    events: readonly Event[],
  ): (Event & { payload: LooseRecord })[] {
    if (!sessionId || !Array.isArray(events) || events.length === 0) return [];
    return this.#db.transaction(() => {
      const turns = new Map<string, TurnProjection>();
      const stored: (Event & { payload: LooseRecord })[] = [];
      for (const event of events) {
        if (!event?.id || !event.type) continue;
        const compact = compactRuntimeEventForPersistence(event);
        const ts = Number.isFinite(event.ts) ? Number(event.ts) : Date.now();
        // Read first: a read folds what is stored, and this event must be folded once, and whole.
        const projection = this.#projectionToWrite(turns, sessionId, event, ts);
        if (!this.#insert(sessionId, compact, ts)) continue;
        stored.push(compact);
        if (!projection) continue;
        const whole = { id: event.id, type: event.type, ts, payload: fieldsOf(event.payload) };
        turns.set(projection.turnId, foldRuntimeEvent(projection, whole));
      }
      for (const projection of turns.values()) writeTurnProjection(this.#db, projection);
      return stored;
    })();
  }

  /** A session's events after a number, oldest first. */
  getRuntimeEvents(
    sessionId: string,
    { afterSeq = 0, limit }: { afterSeq?: number; limit?: number } = {},
  ): StoredRuntimeEvent[] {
    return this.#db
      .all<EventRow>(
        "SELECT * FROM runtime_events WHERE session_id = ? AND seq > ? ORDER BY seq LIMIT ?",
        sessionId,
        Number.isInteger(afterSeq) ? afterSeq : 0,
        clampLimit(limit, 500, 2000),
      )
      .map(storedEventOf);
  }

  /** What one turn reported under these types, oldest first. */
  getEventsOfTurn(
    sessionId: string,
    turnId: string,
    types: readonly RuntimeEventType[],
  ): StoredRuntimeEvent[] {
    return this.#db
      .all<EventRow>(
        `SELECT * FROM runtime_events WHERE session_id = ? AND turn_id = ?
           AND type IN (SELECT value FROM json_each(?)) ORDER BY seq`,
        sessionId,
        turnId,
        JSON.stringify(types),
      )
      .map(storedEventOf);
  }

  /** The number that the session's next event continues from. */
  getLastRuntimeEventSeq(sessionId: string): number {
    const row = this.#db.get<{ seq: number | null }>(
      "SELECT MAX(seq) AS seq FROM runtime_events WHERE session_id = ?",
      sessionId,
    );
    return row?.seq ?? 0;
  }

  getTurnProjection(sessionId: string, turnId: string): TurnProjection | null {
    return readTurnProjection(this.#db, sessionId, turnId);
  }

  /** The session's first turns, oldest first. */
  getTurnProjections(sessionId: string, { limit }: { limit?: number } = {}): TurnProjection[] {
    return this.#db
      .all<ProjectionRow>(
        `SELECT * FROM turn_projection WHERE session_id = ?
         ORDER BY ${TURN_TIME}, rowid LIMIT ?`,
        sessionId,
        clampLimit(limit, 100, 1000),
      )
      .map((row) => projectionOf(this.#db, row));
  }

  /** The session's newest turns as conversation messages, oldest first. */
  getProjectedConversation(
    sessionId: string,
    { limit, includeOpen = true }: { limit?: number; includeOpen?: boolean } = {},
  ): ProjectedConversationItem[] {
    return projectConversation(this.#db, sessionId, clampLimit(limit, 100, 1000), includeOpen);
  }

  /** Shortens one round of payloads that were stored whole by an earlier version. */
  compactRuntimeEventPayloads(options: CompactionOptions = {}): CompactionReport {
    return compactStoredPayloads(this.#db, options);
  }

  /** One event that cannot be stored must not take the others with it; a failing database must. */
  #insert(sessionId: string, event: AppendableEvent & { payload: LooseRecord }, ts: number): boolean {
    try {
      return insertRuntimeEvent(this.#db, sessionId, event, ts);
    } catch (error) {
      if (isDatabaseFailure(error)) throw error;
      this.#log.warn("runtime event %s of type %s not stored: %s", event.id, event.type, errorMessage(error));
      return false;
    }
  }

  /** Null for an event that leaves its turn's row as it is. */
  #projectionToWrite(
    turns: ReadonlyMap<string, TurnProjection>,
    sessionId: string,
    event: AppendableEvent,
    ts: number,
  ): TurnProjection | null {
    const { turnId } = event;
    if (!turnId) return null;
    const begun = turns.get(turnId);
    if (begun) return begun;
    if (mayLagBehind(this.#db, sessionId, event)) return null;
    return readTurnProjection(this.#db, sessionId, turnId) ?? newTurnProjection(sessionId, turnId, ts);
  }
}

function isDatabaseFailure(error: unknown): boolean {
  const code = errorCode(error);
  return code.startsWith("SQLITE_") && !/^SQLITE_(CONSTRAINT|TOOBIG|MISMATCH)/.test(code);
}
