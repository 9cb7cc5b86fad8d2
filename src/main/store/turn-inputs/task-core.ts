/*
 * Stores the task core of a turn once and reads a conversation's project back from it.
 * writeTaskCore checks and serializes its input before it opens a transaction, then either
 * compares with what the row holds or fills the empty column. Expected refusals come back as a
 * reason in the result, not as an exception.
 */
import { isPlainRecord } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { fitsBytes } from "./bounded-json.ts";
import { hydrateTurnInput, MAX_TASK_CORE_BYTES, rowOf, type TurnKey } from "./rows.ts";
import type { TurnInput } from "./turn-input.ts";

export type TaskCoreResult = {
  readonly ok: boolean;
  readonly reason: "INVALID_TASK_CORE" | "NOT_FOUND" | "TASK_CORE_IMMUTABLE" | "TASK_CORE_CAS_LOST" | null;
  /** There whenever the turn was found: what a turn was asked to do never changes. */
  readonly immutable?: true;
  /** There when the turn had a task core already: whether it was this very one. */
  readonly idempotent?: boolean;
  readonly turn: TurnInput | null;
};

/** Writes down once what the turn is asked to do. */
export function writeTaskCore(db: Db, { taskCore, ...key }: TurnKey & { taskCore: unknown }): TaskCoreResult {
  const json = taskCoreJson(taskCore);
  const fingerprint = isPlainRecord(taskCore) ? taskCore.fingerprint : null;
  const { sessionId, turnId, ownerScope } = key;
  // The fingerprint is taken from the task core itself and is not computed or verified here; it
  // only has to be a non-empty string.
  if (!sessionId || !turnId || !ownerScope || !json || typeof fingerprint !== "string" || !fingerprint) {
    return { ok: false, reason: "INVALID_TASK_CORE", turn: null };
  }
  return db.transaction((): TaskCoreResult => {
    const row = rowOf(db, key);
    if (!row) return { ok: false, reason: "NOT_FOUND", turn: null };
    if (row.task_core_json !== null) {
      // Compares serialized text, so the same members in another order count as a different task
      // core: {a, b} does not equal {b, a}.
      const same = row.task_core_fingerprint === fingerprint && row.task_core_json === json;
      const reason = same ? null : "TASK_CORE_IMMUTABLE";
      return { ok: same, idempotent: same, immutable: true, reason, turn: hydrateTurnInput(row) };
    }
    // The WHERE clause repeats the conditions just read, so a row that no longer meets them is
    // left alone and changes stays 0.
    const { changes } = db.run(
      `UPDATE turn_inputs SET task_core_json = ?, task_core_fingerprint = ?
       WHERE turn_id = ? AND session_id = ? AND owner_scope = ? AND migration_status = 'owned'
         AND task_core_json IS NULL`,
      json,
      fingerprint,
      turnId,
      sessionId,
      ownerScope,
    );
    const ok = changes === 1;
    const after = rowOf(db, key) ?? row;
    return { ok, immutable: true, reason: ok ? null : "TASK_CORE_CAS_LOST", turn: hydrateTurnInput(after) };
  })();
}

/**
 * Looks only at the latest turn with a valid task core. If that one has no projectId the answer is
 * null, even when an earlier turn names one.
 */
export function workspaceOf(db: Db, sessionId: string): string | null {
  const latest = db.get<{ project: string | null }>(
    `SELECT json_extract(task_core_json, '$.projectId') AS project FROM turn_inputs
     WHERE session_id = ? AND json_valid(task_core_json) ORDER BY admitted_seq DESC LIMIT 1`,
    sessionId,
  );
  return latest?.project ?? null;
}

function taskCoreJson(taskCore: unknown): string | null {
  if (!isPlainRecord(taskCore)) return null;
  // JSON.stringify throws on a cycle or a BigInt; the caller then reports INVALID_TASK_CORE, as it
  // does for a text over the limit.
  try {
    const json = JSON.stringify(taskCore);
    return fitsBytes(json, MAX_TASK_CORE_BYTES) ? json : null;
  } catch {
    return null;
  }
}
