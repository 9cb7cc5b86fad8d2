import type { TerminalEventType } from "../../../shared/records/index.ts";
import type { Db } from "../db/index.ts";
import { isAdmissionKey } from "./admission-keys.ts";
import { hydrateTurnInput, rowOf, type TurnInputRow, timeOrNow } from "./rows.ts";
import {
  CLAIMABLE_TURN_STATUSES,
  OUTCOME_UNKNOWN_TURN_STATUSES,
  TERMINAL_TURN_STATUSES,
  type TurnInput,
  type TurnInputStatus,
} from "./turn-input.ts";
import { mergeTurnMetadata } from "./turn-metadata.ts";

/** Who ends the turn, and what it believes the turn to be in. A wrong belief ends nothing. */
export type TurnTerminalClaim = {
  ownerScope: string;
  sessionId: string;
  turnId: string;
  /** The attempt that took the turn to the engine; null for a turn that never went. */
  dispatchAttemptId?: string | null;
  fromStatuses: readonly TurnInputStatus[];
};

export type TerminalPatch = {
  terminalAt?: number;
  errorCode?: string;
  /** Stands in for an empty `errorCode`. */
  code?: string;
  metadata?: Record<string, unknown>;
};

export type TerminalRefusal =
  | "INVALID_TERMINAL_CLAIM"
  | "NOT_FOUND"
  | "TERMINAL_IMMUTABLE"
  | "TERMINAL_CLAIM_MISMATCH"
  | "TERMINAL_CAS_LOST";

export type TerminalResult =
  | { readonly ok: true; readonly reason: null; readonly outcomeUnknown: false; readonly turn: TurnInput }
  | {
      readonly ok: false;
      readonly reason: TerminalRefusal;
      /** The engine has the turn, or may have it, and its end is still open. */
      readonly outcomeUnknown: boolean;
      /** The row as it is: of an ended turn, the end that won. */
      readonly turn: TurnInput | null;
    };

const STATUS_OF_TERMINAL: Readonly<Record<TerminalEventType, TurnInputStatus>> = {
  "turn.completed": "completed",
  "turn.interrupted": "interrupted",
  "turn.failed": "failed",
  "turn.stalled": "failed",
};

/** Ends a turn for good. Of several that try, the first one wins and the others are told what it said. */
export function endTurn(
  db: Db,
  claim: TurnTerminalClaim,
  terminalType: TerminalEventType,
  patch: TerminalPatch,
): TerminalResult {
  const attemptId = claim.dispatchAttemptId ?? null;
  const fromStatuses = CLAIMABLE_TURN_STATUSES.filter((status) => claim.fromStatuses.includes(status));
  const identities = [claim.ownerScope, claim.sessionId, claim.turnId, attemptId ?? "none"];
  const sound = identities.every(isAdmissionKey) && fromStatuses.length > 0;
  if (!sound || !Object.hasOwn(STATUS_OF_TERMINAL, terminalType)) {
    return refusal("INVALID_TERMINAL_CLAIM", undefined);
  }
  return db.transaction((): TerminalResult => {
    const row = rowOf(db, claim);
    if (!row) return refusal("NOT_FOUND", row);
    if (row.terminal_at !== null || TERMINAL_TURN_STATUSES.includes(row.status)) {
      return refusal("TERMINAL_IMMUTABLE", row);
    }
    if (!fromStatuses.includes(row.status) || row.dispatch_attempt_id !== attemptId) {
      return refusal("TERMINAL_CLAIM_MISMATCH", row);
    }
    const { changes } = db.run(
      `UPDATE turn_inputs SET status = ?, terminal_at = ?, terminal_type = ?, error_code = ?, metadata_json = ?
       WHERE turn_id = ? AND session_id = ? AND owner_scope = ? AND migration_status = 'owned'
         AND terminal_at IS NULL AND status = ? AND dispatch_attempt_id IS ?`,
      STATUS_OF_TERMINAL[terminalType],
      timeOrNow(patch.terminalAt),
      terminalType,
      patch.errorCode || patch.code || null,
      mergeTurnMetadata(row.metadata_json, patch.metadata),
      claim.turnId,
      claim.sessionId,
      claim.ownerScope,
      row.status,
      attemptId,
    );
    const after = rowOf(db, claim);
    if (changes !== 1 || !after) return refusal("TERMINAL_CAS_LOST", after);
    return { ok: true, reason: null, outcomeUnknown: false, turn: hydrateTurnInput(after) };
  })();
}

function refusal(reason: TerminalRefusal, row: TurnInputRow | undefined): TerminalResult {
  return {
    ok: false,
    reason,
    outcomeUnknown:
      row !== undefined && row.terminal_at === null && OUTCOME_UNKNOWN_TURN_STATUSES.includes(row.status),
    turn: row ? hydrateTurnInput(row) : null,
  };
}
