import { clamp } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import {
  ENVELOPE_COLUMNS,
  type EnvelopeRow,
  type MessageEnvelope,
  messageText,
  readEnvelope,
  textOrNull,
} from "./envelope.ts";
import type { SharedEnvelopes } from "./shared-envelopes.ts";

export interface PageOptions {
  /** The `nextBefore` of the newer page; without it the newest page is read. */
  before?: number | null;
  limit?: number;
  /** The caller changes nothing in the messages, so they may be the very ones that an earlier caller got. */
  isReadOnly?: boolean;
}

/** One stretch of a conversation, oldest message first. */
export interface MessagePage {
  conversation: MessageEnvelope[];
  total: number;
  hasMore: boolean;
  before: number | null;
  nextBefore: number;
}

export interface RecentMessage {
  seq: number;
  role: string;
  speakerName: string;
  text: string;
}

export interface StoredConversation {
  sessionId: string;
  messageCount: number;
  createdAt: number;
  updatedAt: number;
}

type NumberedRow = EnvelopeRow & { seq: number };

const DEFAULT_LIMIT = 50;
const MAX_LIMIT = 200;

export function clampLimit(limit: unknown): number {
  return clamp(Math.trunc(Number(limit) || DEFAULT_LIMIT), 1, MAX_LIMIT);
}

const COUNT_SUPERSEDED = "SELECT COUNT(*) FROM messages WHERE superseded = 1 AND session_id";

/**
 * Messages are numbered from 1 without gaps: every writer appends behind the last one, and only tails are
 * removed. So the last number less the replaced answers is the count, and no page walks the whole conversation.
 */
export function countMessages(db: Db, sessionId: string): number {
  const row = db.get<{ count: number | null }>(
    `SELECT (SELECT MAX(seq) FROM messages WHERE session_id = ?) - (${COUNT_SUPERSEDED} = ?) AS count`,
    sessionId,
    sessionId,
  );
  return row?.count ?? 0;
}

export function readPage(
  db: Db,
  sessionId: string,
  options: PageOptions,
  shared: SharedEnvelopes,
): MessagePage {
  const before = Number.isInteger(options.before) ? Number(options.before) : null;
  const rows = readNewest(db, sessionId, clampLimit(options.limit), before ?? Number.MAX_SAFE_INTEGER);
  const nextBefore = rows[0]?.seq ?? 0;
  const older = db.get(
    "SELECT 1 FROM messages WHERE session_id = ? AND seq < ? LIMIT 1",
    sessionId,
    nextBefore,
  );
  return {
    conversation: options.isReadOnly ? shared.read(db, rows) : rows.map((row) => readEnvelope(db, row)),
    total: countMessages(db, sessionId),
    hasMore: older !== undefined,
    before,
    nextBefore,
  };
}

export function readRecent(db: Db, sessionId: string, limit: number): RecentMessage[] {
  return readNewest(db, sessionId, clampLimit(limit), Number.MAX_SAFE_INTEGER).map((row) => {
    const envelope = readEnvelope(db, row);
    const role = textOrNull(envelope.role) ?? "assistant";
    return {
      seq: row.seq,
      role,
      speakerName: textOrNull(envelope.speakerName) ?? role,
      text: messageText(envelope),
    };
  });
}

/** Of the newest message outside of a turn; null for a conversation that begins with it. */
export function latestTimeBefore(db: Db, sessionId: string, turnId: string): number | null {
  const sql = `SELECT created_at AS time FROM messages WHERE session_id = ? AND turn_id IS NOT ?
    ORDER BY created_at DESC LIMIT 1`;
  return db.get<{ time: number }>(sql, sessionId, turnId)?.time ?? null;
}

export function readAll(db: Db, sessionId: string): MessageEnvelope[] {
  const sql = `SELECT ${ENVELOPE_COLUMNS} FROM messages WHERE session_id = ? ORDER BY seq`;
  return db.all<EnvelopeRow>(sql, sessionId).map((row) => readEnvelope(db, row));
}

export function readTurn(db: Db, sessionId: string, turnId: string): MessageEnvelope[] {
  const sql = `SELECT ${ENVELOPE_COLUMNS} FROM messages WHERE session_id = ? AND turn_id = ? ORDER BY seq`;
  return db.all<EnvelopeRow>(sql, sessionId, turnId).map((row) => readEnvelope(db, row));
}

/** The answers whose place others have taken, without a look at the rest of the conversation. */
export function readSuperseded(db: Db, sessionId: string): MessageEnvelope[] {
  const sql = `SELECT ${ENVELOPE_COLUMNS} FROM messages WHERE session_id = ? AND superseded = 1 ORDER BY seq`;
  return db.all<EnvelopeRow>(sql, sessionId).map((row) => readEnvelope(db, row));
}

/** Every start lists the stored conversations. Without this index it would read all stored messages for their times. */
export function indexMessagesByTime(db: Db): void {
  try {
    db.run("CREATE INDEX IF NOT EXISTS idx_messages_session_time ON messages (session_id, created_at)");
  } catch (error) {
    // On a full disk the messages can still be read, and the next start tries again.
    getLogger("message-store").warn("messages not indexed by time: %s", errorMessage(error));
  }
}

export function readStoredConversations(db: Db): StoredConversation[] {
  return db.all<StoredConversation>(
    `SELECT session_id AS sessionId, COUNT(*) - (${COUNT_SUPERSEDED} = stored.session_id) AS messageCount,
       MIN(created_at) AS createdAt, MAX(created_at) AS updatedAt
     FROM messages AS stored WHERE session_id <> '' GROUP BY session_id ORDER BY updatedAt DESC`,
  );
}

/** The newest messages below a number, oldest first. */
function readNewest(db: Db, sessionId: string, limit: number, before: number): NumberedRow[] {
  return db
    .all<NumberedRow>(
      `SELECT seq, ${ENVELOPE_COLUMNS} FROM messages WHERE session_id = ? AND seq < ? ORDER BY seq DESC LIMIT ?`,
      sessionId,
      before,
      limit,
    )
    .reverse();
}
