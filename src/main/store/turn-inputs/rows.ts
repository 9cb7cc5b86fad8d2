/*
 * Finds rows of the turn ledger and turns them into frozen TurnInput values; nothing here writes.
 * Lookups by ownedRow and rowOf see only rows marked as owned, while firstAttemptOf asks the table
 * directly. A found row goes to hydrateTurnInput, which maps columns to fields and leaves the
 * snapshot and the task core to helpers that replace unusable content with a fallback or null.
 */
import { listOf, parseJson } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { fallbackSnapshot, normalizeSnapshot, type TurnBinding } from "./binding-snapshot.ts";
import { deepFreeze, fitsBytes, type JsonRecord } from "./bounded-json.ts";
import type { TurnDelivery, TurnInput, TurnInputStatus } from "./turn-input.ts";
import { hydrateTurnMetadata } from "./turn-metadata.ts";

export type TurnInputRow = {
  session_id: string;
  admitted_seq: number;
  turn_id: string;
  delivery: TurnDelivery;
  status: TurnInputStatus;
  user_text: string;
  files_json: string;
  metadata_json: string;
  created_at: number;
  promoted_at: number | null;
  terminal_at: number | null;
  terminal_type: string | null;
  error_code: string | null;
  dispatch_attempt_id: string | null;
  dispatch_started_at: number | null;
  accepted_at: number | null;
  owner_scope: string;
  scheduled_task_run_id: string | null;
  external_command_id: string | null;
  external_idempotency_key: string | null;
  external_payload_hash: string | null;
  external_desktop_device_id: string | null;
  external_mobile_device_id: string | null;
  character_worlds_snapshot_json: string | null;
  task_core_json: string | null;
  task_core_fingerprint: string | null;
};

/** Where a turn belongs. Every read and change of a turn names all three. */
export type TurnKey = { sessionId: string; turnId: string; ownerScope: string };

/**
 * 128 KiB, counted in bytes of the JSON text. It holds on writing and again on reading, so
 * lowering it would make larger stored task cores read as null.
 */
export const MAX_TASK_CORE_BYTES = 131_072;

/**
 * The first match among the rows that are somebody's. Rows of an earlier version whose owner was never proven
 * are nobody's: they are not read, changed or run.
 */
export function ownedRow(db: Db, condition: string, ...params: (string | null)[]): TurnInputRow | undefined {
  // The condition becomes part of the SQL text, while values belong in params, in the order of
  // their placeholders. An OR in it needs its own parentheses, because AND binds tighter and the
  // owner check would cover only the first half. There is no ORDER BY, so a condition that fits
  // several rows does not say which one comes back.
  return db.get<TurnInputRow>(
    `SELECT * FROM turn_inputs WHERE migration_status = 'owned' AND ${condition} LIMIT 1`,
    ...params,
  );
}

/**
 * A turn under another owner or conversation gives undefined, just like one that does not exist.
 */
export function rowOf(db: Db, { sessionId, turnId, ownerScope }: TurnKey): TurnInputRow | undefined {
  return ownedRow(db, "turn_id = ? AND session_id = ? AND owner_scope = ?", turnId, sessionId, ownerScope);
}

/**
 * The turn in which the request of this one was first made: itself, unless it repeats one. Asks for no conversation,
 * since a fork keeps the turn ids of its source.
 */
export function firstAttemptOf(db: Db, turnId: string): string {
  const sql = "SELECT first_turn_id AS first FROM turn_inputs WHERE turn_id = ?";
  // Both a missing row and a null first_turn_id fall back to the given id.
  return db.get<{ first: string | null }>(sql, turnId)?.first ?? turnId;
}

/**
 * The snapshot column, when filled, wins over any characterWorlds in the metadata. Most nullable
 * columns pass through `|| null`, which also turns an empty string or a zero into null;
 * promoted_at and terminal_at are handed over unchanged, so a zero there stays a zero.
 */
export function hydrateTurnInput(row: TurnInputRow): TurnInput {
  const metadata = hydrateTurnMetadata(row.metadata_json);
  const files = parseJson(row.files_json);
  return Object.freeze({
    sessionId: row.session_id,
    admittedSeq: row.admitted_seq,
    turnId: row.turn_id,
    delivery: row.delivery,
    status: row.status,
    userText: row.user_text,
    files: listOf(files),
    metadata: row.character_worlds_snapshot_json
      ? Object.freeze({ ...metadata, characterWorlds: storedSnapshot(row.character_worlds_snapshot_json) })
      : metadata,
    createdAt: row.created_at,
    dispatchAttemptId: row.dispatch_attempt_id || null,
    dispatchStartedAt: row.dispatch_started_at || null,
    acceptedAt: row.accepted_at || null,
    promotedAt: row.promoted_at,
    terminalAt: row.terminal_at,
    terminalType: row.terminal_type || null,
    errorCode: row.error_code || null,
    ownerScope: row.owner_scope || null,
    scheduledTaskRunId: row.scheduled_task_run_id || null,
    externalCommandId: row.external_command_id || null,
    externalIdempotencyKey: row.external_idempotency_key || null,
    externalPayloadHash: row.external_payload_hash || null,
    externalDesktopDeviceId: row.external_desktop_device_id || null,
    externalMobileDeviceId: row.external_mobile_device_id || null,
    taskCore: storedTaskCore(row.task_core_json),
    taskCoreFingerprint: row.task_core_fingerprint || null,
  });
}

export function timeOrNow(time: number | undefined): number {
  // NaN and the infinities count as no time and give the present one, but 0 is finite and is kept.
  return Number.isFinite(time) ? Number(time) : Date.now();
}

export function storedSnapshot(text: string): TurnBinding {
  return normalizeSnapshot(parseJson(text)) ?? fallbackSnapshot();
}

function storedTaskCore(text: string | null): JsonRecord | null {
  // The size is checked before parsing, so an oversized text costs no parse and reads as no task
  // core.
  if (!text || !fitsBytes(text, MAX_TASK_CORE_BYTES)) return null;
  const taskCore = parseJson(text);
  return isPlainRecord(taskCore) ? deepFreeze(taskCore) : null;
}
