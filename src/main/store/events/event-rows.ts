import type { RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import { fieldsOf, type LooseRecord } from "../../../shared/values/index.ts";
import type { Db } from "../db/index.ts";
import { firstAsText } from "./compaction/values.ts";
import { parseRecord } from "./json.ts";

/** An event as it was stored: its payload is the bounded one, and only these fields were kept. */
export type StoredRuntimeEvent = {
  id: string;
  type: RuntimeEventType;
  sessionId: string;
  turnId: string | null;
  seq: number;
  ts: number;
  source: string;
  payload: LooseRecord;
  /** Type and id of the engine event that this one came from. */
  originalType: string | null;
  originalEventId: string | null;
};

export type EventRow = {
  session_id: string;
  seq: number;
  id: string;
  turn_id: string | null;
  type: RuntimeEventType;
  source: string;
  ts: number;
  payload_json: string;
  original_type: string | null;
  original_event_id: string | null;
};

/** What an event needs to be stored; the rest of it is for those who watch it live. */
export type AppendableEvent = {
  id: string;
  type: RuntimeEventType;
  turnId?: string | null;
  seq?: number;
  ts?: number;
  source?: string;
  payload?: unknown;
};

export function storedEventOf(row: EventRow): StoredRuntimeEvent {
  return {
    id: row.id,
    type: row.type,
    sessionId: row.session_id,
    turnId: row.turn_id || null,
    seq: row.seq,
    ts: row.ts,
    source: row.source,
    payload: parseRecord(row.payload_json),
    originalType: row.original_type || null,
    originalEventId: row.original_event_id || null,
  };
}

/** Stores the event unless its id or its number is taken; tells whether it did. */
export function insertRuntimeEvent(
  db: Db,
  sessionId: string,
  event: AppendableEvent & { payload: LooseRecord },
  ts: number,
): boolean {
  const origin = engineOriginOf(event.payload);
  const { changes } = db.run(
    `INSERT INTO runtime_events (session_id, seq, id, turn_id, type, source, ts, payload_json, original_type,
       original_event_id)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
    sessionId,
    typeof event.seq === "number" && Number.isInteger(event.seq) ? event.seq : 0,
    event.id,
    event.turnId || null,
    event.type,
    event.source || "runtime",
    ts,
    JSON.stringify(event.payload),
    origin.type,
    origin.id,
  );
  return changes === 1;
}

export function engineOriginOf(payload: LooseRecord): { type: string | null; id: string | null } {
  const engineEvent = fieldsOf(payload.event);
  return {
    type: firstAsText(payload.rawType, engineEvent.type) || null,
    id: firstAsText(engineEvent.id) || null,
  };
}
