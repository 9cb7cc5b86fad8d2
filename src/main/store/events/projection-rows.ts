/*
 * Translates between rows of turn_projection and projection objects. Reading goes through
 * projectionOf, which also folds in the events that a running turn's row does not hold yet, while
 * writing replaces all the values of the row at once. The expression that orders turns is shared
 * with the queries, so that they and the index agree.
 */
import type { Db, SqlValue } from "../db/index.ts";
import { parseRecord } from "./json.ts";
import { caughtUp } from "./lagging-projection.ts";
import type { TurnProjection } from "./turn-projection.ts";

export type ProjectionRow = {
  session_id: string;
  turn_id: string;
  status: TurnProjection["status"];
  user_text: string;
  assistant_text: string;
  thinking_text: string;
  activity_label: string | null;
  tool_count: number;
  notice_count: number;
  /**
   * Zero is read as no time, here and in terminal_at.
   */
  started_at: number | null;
  updated_at: number;
  terminal_at: number | null;
  terminal_type: TurnProjection["terminalType"];
  payload_json: string;
};

/** What a conversation's turns are ordered by: when they began, or what came last before that. */
export const TURN_TIME = "COALESCE(NULLIF(started_at, 0), updated_at)";

/** Without it, reading the newest turns would cost more the longer the conversation is. */
export function indexTurnsByTime(db: Db): void {
  // SQLite uses an index on an expression only when the query repeats that expression, so both
  // must take it from TURN_TIME. Because of IF NOT EXISTS, a changed expression under the same
  // name would leave an existing index as it was.
  db.exec(
    `CREATE INDEX IF NOT EXISTS idx_turn_projection_time ON turn_projection (session_id, ${TURN_TIME})`,
  );
}

export function readTurnProjection(db: Db, sessionId: string, turnId: string): TurnProjection | null {
  const row = db.get<ProjectionRow>(
    "SELECT * FROM turn_projection WHERE session_id = ? AND turn_id = ?",
    sessionId,
    turnId,
  );
  return row ? projectionOf(db, row) : null;
}

export function projectionOf(db: Db, row: ProjectionRow): TurnProjection {
  return caughtUp(db, {
    sessionId: row.session_id,
    turnId: row.turn_id,
    status: row.status,
    userText: row.user_text,
    assistantText: row.assistant_text,
    thinkingText: row.thinking_text,
    activityLabel: row.activity_label || null,
    toolCount: row.tool_count,
    noticeCount: row.notice_count,
    startedAt: row.started_at || null,
    updatedAt: row.updated_at,
    terminalAt: row.terminal_at || null,
    terminalType: row.terminal_type || null,
    payload: parseRecord(row.payload_json),
  });
}

/**
 * The projection must hold every event of its turn up to payload.lastEventId. Later reads continue
 * after that event, so one left out before it would stay lost.
 */
export function writeTurnProjection(db: Db, projection: TurnProjection): void {
  // The order must match the column list below: twelve values here, then the session and turn ids,
  // for fourteen placeholders.
  const values: SqlValue[] = [
    projection.status,
    projection.userText,
    projection.assistantText,
    projection.thinkingText,
    projection.activityLabel,
    projection.toolCount,
    projection.noticeCount,
    projection.startedAt,
    projection.updatedAt,
    projection.terminalAt,
    projection.terminalType,
    JSON.stringify(projection.payload),
  ];
  // Updating on conflict keeps the row's rowid, which breaks ties between turns of equal time;
  // deleting and inserting anew would move the turn.
  db.run(
    `INSERT INTO turn_projection (status, user_text, assistant_text, thinking_text, activity_label, tool_count,
       notice_count, started_at, updated_at, terminal_at, terminal_type, payload_json, session_id, turn_id)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (session_id, turn_id) DO UPDATE SET status = excluded.status, user_text = excluded.user_text,
       assistant_text = excluded.assistant_text, thinking_text = excluded.thinking_text,
       activity_label = excluded.activity_label, tool_count = excluded.tool_count,
       notice_count = excluded.notice_count, started_at = excluded.started_at, updated_at = excluded.updated_at,
       terminal_at = excluded.terminal_at, terminal_type = excluded.terminal_type,
       payload_json = excluded.payload_json`,
    ...values,
    projection.sessionId,
    projection.turnId,
  );
}
