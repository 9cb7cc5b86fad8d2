/*
 * Turns a row of the turn store into the ledger's record of a phone's command.
 * durableExternalRecord picks the record to start from, out of the row, the ledger or the
 * envelope, and reconcileExternalRecord lays the row's present status and times over it. Nothing
 * here writes; the callers store what comes back.
 */
import type {
  ExternalCommandEnvelope,
  ExternalCommandRecord,
  ExternalCommandState,
} from "../../../shared/records/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import type { TurnInput } from "../../store/index.ts";
import { newCommandRecord } from "./admission.ts";

/**
 * Keyed by every status of a row, so a new status does not compile until it is given a state here.
 * Four different ends share "terminal", and terminalType in the record keeps them apart.
 */
const LEDGER_STATES: Record<TurnInput["status"], ExternalCommandState> = {
  admitted: "admitted",
  dispatching: "dispatching",
  outcome_unknown: "dispatch_unknown",
  promoted: "engine_accepted",
  accepted: "engine_accepted",
  completed: "terminal",
  failed: "terminal",
  interrupted: "terminal",
  cancelled: "terminal",
};

/** For what this application stored itself, in a turn's row or in the ledger file. */
export function isCommandRecord(value: unknown): value is ExternalCommandRecord {
  const { tovixSessionId, commandId, idempotencyKey, payloadHash } = fieldsOf(value);
  return [tovixSessionId, commandId, idempotencyKey, payloadHash].every(textOf);
}

/** The record that the row keeps. A row of an earlier version has none: its columns then say what was admitted. */
export function durableExternalRecord(
  row: TurnInput,
  envelope: ExternalCommandEnvelope,
  remembered: ExternalCommandRecord | null,
): ExternalCommandRecord {
  const stored = row.metadata.queueRecovery?.options.externalCommand;
  if (isCommandRecord(stored)) return stored;
  // The ledger's copy goes before a fresh record, and the row's own columns go before both. An
  // envelope that repeats the identity with another payload therefore does not replace the hash
  // that was admitted.
  const known = remembered ?? newCommandRecord(envelope, row.createdAt);
  return {
    ...known,
    tovixSessionId: row.sessionId,
    commandId: row.externalCommandId ?? known.commandId,
    payloadHash: row.externalPayloadHash ?? known.payloadHash,
  };
}

/** The record as its turn stands now. */
export function reconcileExternalRecord(
  record: ExternalCommandRecord,
  row: TurnInput,
): ExternalCommandRecord {
  // Only the status handed in counts, so a caller may pass a copy of the row with another status,
  // as refresh in runtime.ts does.
  const state = LEDGER_STATES[row.status];
  return {
    ...record,
    state,
    turnId: row.turnId,
    queueItemId: row.metadata.queueRecovery?.queueItemId ?? record.queueItemId,
    outcomeUnknown: state === "dispatch_unknown",
    dispatchAttemptId: row.dispatchAttemptId,
    dispatchStartedAt: row.dispatchStartedAt,
    engineAcceptedAt: row.acceptedAt ?? row.promotedAt,
    terminalAt: row.terminalAt,
    terminalType: state === "terminal" ? terminalDetail(row) : null,
    terminalError: row.errorCode,
    updatedAt: new Date().toISOString(),
  };
}

/**
 * A failed row with terminalType "turn.stalled" or "stalled" gives "stalled". A completed row
 * gives "completed", whatever its terminalType says.
 */
const terminalDetail = ({ status, terminalType }: TurnInput): string =>
  status === "failed" && terminalType?.replace(/^turn\./, "") === "stalled" ? "stalled" : status;
