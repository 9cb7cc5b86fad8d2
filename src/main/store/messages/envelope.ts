import { randomUUID } from "node:crypto";
import { gunzipSync, gzipSync, type ZlibOptions } from "node:zlib";
import type {
  BlobRef,
  ConversationMessage,
  MessageMeta,
  StoredTurnRecord,
} from "../../../shared/records/index.ts";
import { firstUnits } from "../../../shared/values/index.ts";
import { errorMessage, reportStartupProblem } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { currentMessage } from "./earlier-forms.ts";

export type MessageRole = "user" | "assistant";

/** One message of a conversation. Large inline data in it is stored as blob references, wherever it stood. */
export interface MessageEnvelope extends ConversationMessage {
  id: string;
  role: MessageRole;
  /** A reference where the whole text was one large data address; `messageText` reads both. */
  content: string | BlobRef;
  turnId?: string;
  /** ISO 8601, the moment in which the message was appended. */
  timestamp?: string;
  failed?: true;
  meta?: MessageMeta;
  record?: StoredTurnRecord;
}

/** Messages of earlier versions may lack anything; the store gives an id to one without. */
export type NewMessage = Partial<MessageEnvelope>;

const PREVIEW_MAX = 500;

export const newMessageId = () => `msg_${randomUUID()}`;

/** The user's text or the assistant's answer, "" when there is none. */
export function messageText(message: NewMessage): string {
  return textOrNull(message.content) ?? textOrNull(message.record?.assistantText) ?? "";
}

/** The facts that lists, search and statistics read without opening the envelope. */
export function hotColumns(message: NewMessage) {
  const record: StoredTurnRecord = message.record ?? {};
  return {
    role: textOrNull(message.role) ?? "assistant",
    turnId: turnIdOf(message),
    preview: firstUnits(messageText(message), PREVIEW_MAX),
    failed: message.failed ? 1 : 0,
    superseded: message.meta?.superseded === true ? 1 : 0,
    terminal: terminalOf(message),
    costUsd: Number.isFinite(record.totalCostUsd) ? Number(record.totalCostUsd) : null,
    durationMs: Number.isSafeInteger(record.durationMs) ? Number(record.durationMs) : null,
  };
}

export function turnIdOf(message: NewMessage): string | null {
  return textOrNull(message.turnId) ?? textOrNull(message.record?.turnId);
}

export function terminalOf(message: NewMessage): string | null {
  return textOrNull(message.record?.terminal) ?? textOrNull(message.meta?.terminal);
}

export function createdAtOf(message: NewMessage): number {
  const time = new Date(message.timestamp ?? Number.NaN).getTime();
  return Number.isNaN(time) ? Date.now() : time;
}

export function textOrNull(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}

/** Most messages are small: for them the setting-up of a full compression window costs more than the work. */
const SMALL_MESSAGE: ZlibOptions = { level: 1, memLevel: 5, windowBits: 12 };
const LARGE_MESSAGE: ZlibOptions = { level: 3 };

export function packEnvelope(envelope: NewMessage): Buffer {
  const json = JSON.stringify(envelope);
  return gzipSync(json, json.length < 16_384 ? SMALL_MESSAGE : LARGE_MESSAGE);
}

export interface EnvelopeRow {
  id: string;
  role: string;
  preview: string | null;
  envelope: Uint8Array | null;
}

export const ENVELOPE_COLUMNS = "id, role, preview, envelope_blob AS envelope";

/** Fails on a damaged envelope. For whoever copies or rewrites a message; readers take `readEnvelope`. */
export function unpackEnvelope(row: EnvelopeRow): MessageEnvelope {
  if (!row.envelope) return { id: row.id, role: row.role as MessageRole, content: row.preview ?? "" };
  try {
    return currentMessage(JSON.parse(gunzipSync(row.envelope).toString("utf8"))) as MessageEnvelope;
  } catch (error) {
    throw new Error(`The stored message ${row.id} is damaged: ${String(error)}`, { cause: error });
  }
}

export const rowOfMessage = (db: Db, id: string): EnvelopeRow | undefined =>
  db.get<EnvelopeRow>(`SELECT ${ENVELOPE_COLUMNS} FROM messages WHERE id = ?`, id);

/**
 * One damaged envelope must not hide its conversation: the message stands with what its columns hold, which is the
 * beginning of its text, and the user is told.
 */
export function readEnvelope(db: Db, row: EnvelopeRow): MessageEnvelope {
  try {
    return unpackEnvelope(row);
  } catch (error) {
    reportStartupProblem({ code: "MESSAGE_DAMAGED", file: db.filePath, reason: errorMessage(error) });
  }
  const columns = db.get<{ turnId: string | null; createdAt: number; failed: number }>(
    "SELECT turn_id AS turnId, created_at AS createdAt, failed FROM messages WHERE id = ?",
    row.id,
  );
  return {
    ...unpackEnvelope({ ...row, envelope: null }),
    ...(columns?.turnId && { turnId: columns.turnId }),
    ...(columns && { timestamp: new Date(columns.createdAt).toISOString() }),
    ...(columns?.failed === 1 && { failed: true }),
    meta: { notes: [{ code: "MESSAGE_CUT_BY_DAMAGE" }] },
  };
}
