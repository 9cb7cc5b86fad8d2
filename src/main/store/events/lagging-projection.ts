import { isTextPiece } from "../../../shared/runtime-events/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import type { Db } from "../db/index.ts";
import { asText } from "./compaction/values.ts";
import type { AppendableEvent, EventRow } from "./event-rows.ts";
import { parseRecord } from "./json.ts";
import { foldRuntimeEvent, scheduledDraftOf, type TurnProjection } from "./turn-projection.ts";

/*
 * A projection's row holds the whole answer, so writing it for each piece would cost the square of the answer's
 * length. The row of a running turn therefore lags behind: it names the last event that it holds, and whoever
 * reads it folds the stored events after that one. Nothing is kept in memory, so a read after a crash is the same
 * as any other.
 */

/** Besides pieces of text, the frequent events of which the stored form holds all that folding reads. */
const FOLDED_FROM_STORE: ReadonlySet<string> = new Set([
  "process.event",
  "subagent.event",
  "task.evidence.added",
  "task.liveness.updated",
  "task.step.progress",
  "tool.done",
  "tool.input.delta",
  "tool.started",
  "usage.updated",
]);

/** The row is written at every event whose number is a multiple of this, which keeps a read short. */
const MOST_EVENTS_BEHIND = 1000;

/** Whether storing the event is enough, and its turn's row may stay as it is. */
export function mayLagBehind(db: Db, sessionId: string, event: AppendableEvent): boolean {
  const { type, turnId, seq = 0, payload } = event;
  if (!isTextPiece(type) && !FOLDED_FROM_STORE.has(type)) return false;
  if (!Number.isInteger(seq) || seq % MOST_EVENTS_BEHIND === 0) return false;
  if (scheduledDraftOf(fieldsOf(payload))) return false;
  const row = db.get(
    "SELECT 1 FROM turn_projection WHERE session_id = ? AND turn_id = ? AND status = 'running'",
    sessionId,
    turnId ?? null,
  );
  return row !== undefined;
}

/** A projection as its row has it, with the events that were stored since. */
export function caughtUp(db: Db, projection: TurnProjection): TurnProjection {
  if (projection.status !== "running") return projection;
  return db
    .all<Pick<EventRow, "id" | "type" | "ts" | "payload_json">>(
      `SELECT id, type, ts, payload_json FROM runtime_events
       WHERE session_id = ? AND turn_id = ? AND seq > (SELECT seq FROM runtime_events WHERE id = ?) ORDER BY seq`,
      projection.sessionId,
      projection.turnId,
      asText(projection.payload.lastEventId),
    )
    .reduce(
      (folded, { id, type, ts, payload_json }) =>
        foldRuntimeEvent(folded, { id, type, ts, payload: parseRecord(payload_json) }),
      projection,
    );
}
