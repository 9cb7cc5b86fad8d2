import { isPlainRecord } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { isAdmissionKey } from "./admission-keys.ts";
import { hydrateTurnInput, ownedRow, rowOf, type TurnInputRow, timeOrNow } from "./rows.ts";
import type { TurnInput } from "./turn-input.ts";
import { mergeTurnMetadata } from "./turn-metadata.ts";

export type DispatchClaim = {
  /** Signs the row: only this attempt can promote it, and the turn's end must name it. */
  attemptId: string;
  ownerScope: string;
  startedAt?: number;
};

/** The last two come from whoever knows the present owner; callers treat all alike. */
export type DispatchRefusal =
  | "INVALID_CLAIM"
  | "NOT_FOUND"
  | "STATUS"
  | "INVALID_QUEUE_ENVELOPE"
  | "CAS_LOST"
  | "OWNER_SCOPE_UNAVAILABLE"
  | "OWNER_SCOPE_MISMATCH";

export type DispatchClaimResult =
  | { readonly ok: true; readonly attemptId: string; readonly turn: TurnInput }
  | {
      readonly ok: false;
      readonly reason: DispatchRefusal;
      readonly turn: TurnInput | null;
    };

export type PromotionPatch = {
  dispatchAttemptId: string;
  status?: "promoted" | "accepted";
  acceptedAt?: number;
  promotedAt?: number;
  metadata?: Record<string, unknown>;
};

/** The one door to the engine: a turn passes it once, whoever knocks and however often. */
export function claimDispatch(
  db: Db,
  sessionId: string,
  turnId: string,
  { attemptId, ownerScope, startedAt }: DispatchClaim,
): DispatchClaimResult {
  if (!sessionId || !turnId || !ownerScope || !isAdmissionKey(attemptId)) {
    return { ok: false, reason: "INVALID_CLAIM", turn: null };
  }
  const key = { sessionId, turnId, ownerScope };
  return db.transaction((): DispatchClaimResult => {
    const row = rowOf(db, key);
    if (!row) return { ok: false, reason: "NOT_FOUND", turn: null };
    const turn = hydrateTurnInput(row);
    if (row.status !== "admitted") return { ok: false, reason: "STATUS", turn };
    if (row.delivery === "queue" && !isRecoverableTurn(turn)) {
      return { ok: false, reason: "INVALID_QUEUE_ENVELOPE", turn };
    }
    const { changes } = db.run(
      `UPDATE turn_inputs SET status = 'dispatching', dispatch_attempt_id = ?, dispatch_started_at = ?
       WHERE turn_id = ? AND session_id = ? AND owner_scope = ? AND migration_status = 'owned'
         AND status = 'admitted'`,
      attemptId,
      timeOrNow(startedAt),
      turnId,
      sessionId,
      ownerScope,
    );
    const after = rowOf(db, key);
    if (changes !== 1 || !after) {
      return { ok: false, reason: "CAS_LOST", turn: after ? hydrateTurnInput(after) : null };
    }
    return { ok: true, attemptId, turn: hydrateTurnInput(after) };
  })();
}

/** Notes that the engine took the turn over from this attempt. Null when the row is no longer claimed by it. */
export function promoteDispatch(db: Db, turnId: string, patch: PromotionPatch): TurnInput | null {
  const { dispatchAttemptId } = patch;
  if (!turnId || !dispatchAttemptId) return null;
  return db.transaction(() => {
    const row = ownedRow(
      db,
      "turn_id = ? AND status = 'dispatching' AND dispatch_attempt_id = ?",
      turnId,
      dispatchAttemptId,
    );
    if (!row) return null;
    const acceptedAt = timeOrNow(patch.acceptedAt);
    db.run(
      `UPDATE turn_inputs SET status = ?, accepted_at = COALESCE(accepted_at, ?),
         promoted_at = COALESCE(promoted_at, ?), metadata_json = ?
       WHERE turn_id = ? AND status = 'dispatching' AND dispatch_attempt_id = ?`,
      patch.status === "accepted" ? "accepted" : "promoted",
      acceptedAt,
      Number.isFinite(patch.promotedAt) ? Number(patch.promotedAt) : acceptedAt,
      mergeTurnMetadata(row.metadata_json, patch.metadata),
      turnId,
      dispatchAttemptId,
    );
    const after = ownedRow(db, "turn_id = ?", turnId);
    return after ? hydrateTurnInput(after) : null;
  })();
}

/** Messages that wait for the engine, in the order in which they came. An answered one does not wait. */
export function pendingTurns(db: Db, sessionId: string, ownerScope: string | null): TurnInput[] {
  return db
    .all<TurnInputRow>(
      `SELECT * FROM turn_inputs AS turn
       WHERE session_id = ? AND status = 'admitted' AND migration_status = 'owned' AND delivery = 'queue'
         AND (? IS NULL OR owner_scope = ?) AND NOT EXISTS (
           SELECT 1 FROM messages
           WHERE session_id = turn.session_id AND turn_id = turn.turn_id AND role = 'assistant')
       ORDER BY admitted_seq`,
      sessionId,
      ownerScope,
      ownerScope,
    )
    .map(hydrateTurnInput)
    .filter(isRecoverableTurn);
}

/** Messages that were to start at once and have not reached the engine, nor any other turn that repeats them. */
export function undispatchedTurns(db: Db, sessionId: string, ownerScope: string): TurnInput[] {
  return db
    .all<TurnInputRow>(
      `SELECT * FROM turn_inputs AS turn
       WHERE session_id = ? AND status = 'admitted' AND migration_status = 'owned' AND delivery <> 'queue'
         AND owner_scope = ? AND NOT EXISTS (
           SELECT 1 FROM turn_inputs WHERE session_id = turn.session_id AND first_turn_id = turn.turn_id)
       ORDER BY admitted_seq`,
      sessionId,
      ownerScope,
    )
    .map(hydrateTurnInput);
}

/** Every conversation in which `pendingTurns` or `turnsInDoubt` may find something, whoever owns it. */
export function sessionsWithOpenTurns(db: Db): string[] {
  return db
    .all<{ sessionId: string }>(
      `SELECT DISTINCT session_id AS sessionId FROM turn_inputs
       WHERE status IN ('admitted', 'dispatching', 'outcome_unknown', 'promoted', 'accepted')`,
    )
    .map(({ sessionId }) => sessionId);
}

/** The newest turns that the engine has or may have, and whose end is not known; oldest first. */
export function turnsInDoubt(db: Db, sessionId: string, ownerScope: string | null): TurnInput[] {
  return db
    .all<TurnInputRow>(
      `SELECT * FROM turn_inputs
       WHERE session_id = ? AND status IN ('dispatching', 'outcome_unknown', 'promoted', 'accepted')
         AND migration_status = 'owned' AND (? IS NULL OR owner_scope = ?)
       ORDER BY admitted_seq DESC LIMIT 100`,
      sessionId,
      ownerScope,
      ownerScope,
    )
    .map(hydrateTurnInput)
    .reverse();
}

export function markInterruptedDispatches(db: Db): number {
  return db.run(
    `UPDATE turn_inputs SET status = 'outcome_unknown'
     WHERE status = 'dispatching' AND migration_status = 'owned'`,
  ).changes;
}

/** A phone command runs only as what its row was admitted as. */
function isRecoverableTurn(turn: TurnInput): boolean {
  const envelope = turn.metadata.queueRecovery;
  if (!envelope) return false;
  const command = envelope.options.externalCommand ?? null;
  if (command === null) return true;
  if (!isPlainRecord(command)) return false;
  return (
    [
      [command.commandId, turn.externalCommandId],
      [command.idempotencyKey, turn.externalIdempotencyKey],
      [command.payloadHash, turn.externalPayloadHash],
      [command.desktopDeviceId, turn.externalDesktopDeviceId],
      [command.mobileDeviceId, turn.externalMobileDeviceId],
    ] as const
  ).every(([named, admitted]) => admitted !== null && named === admitted);
}
