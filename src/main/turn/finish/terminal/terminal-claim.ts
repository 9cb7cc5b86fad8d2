/*
 * Settles which end a turn gets by writing the proposed one into the ledger, and returns the type
 * and payload to show. A write that succeeds makes the proposal proven. After one that does not,
 * an end found in the ledger replaces the proposal, a write kept for later lets it stand unproven,
 * and anything else becomes a failure with the code DISPATCH_OUTCOME_UNKNOWN. Errors thrown by the
 * ledger calls are logged and lead to one of these outcomes.
 */
import { randomUUID } from "node:crypto";
import type { TerminalEventType } from "../../../../shared/records/index.ts";
import type { DispatchOutcomeUnknownPayload } from "../../../../shared/runtime-events/index.ts";
import { lostTurnNote } from "../../../../shared/runtime-events/index.ts";
import { errorMessage } from "../../../base/index.ts";
import { getLocale } from "../../../preferences/index.ts";
import { hasTurnEnded, type TurnInput, type TurnTerminalClaim } from "../../../store/index.ts";
import { isTerminalType } from "../../events/index.ts";
import type { FinalizePayload, TurnCore, TurnState } from "../../model/index.ts";
import { attempt, type Ending, log } from "./ending.ts";

/**
 * `isProven` is true only when this claim itself wrote the end. One that was recorded before, kept
 * for later or is unknown comes back with false.
 */
type Outcome = Pick<Ending, "type" | "payload" | "isProven">;

/** The disk is full. The end is known all the same, and is stored when there is room. */
const KEPT = "TERMINAL_KEPT";

type Claimed =
  { readonly won: true } | { readonly won: false; readonly reason: string; readonly row: TurnInput | null };

/**
 * Writes the turn's end into the ledger before anyone sees it. If it has one already, that one is shown; if nobody
 * can tell what it has, the user hears that.
 */
export function claimTerminal(
  core: TurnCore,
  state: TurnState,
  turnId: string,
  type: TerminalEventType,
  given: FinalizePayload,
): Outcome {
  const { terminalAlreadyRecorded, ...payload } = given;
  const { admittedTurnInput: admitted, dispatchAttemptId } = state;
  if (terminalAlreadyRecorded && admitted && hasTurnEnded(admitted))
    return { type, payload, isProven: false };
  // A message that never got into the ledger never ran, either: its failure is all there is to say.
  if (!admitted && !dispatchAttemptId) return { type, payload, isProven: false };

  // Without a dispatch attempt the claim starts from "admitted" alone. With one, "outcome_unknown"
  // is among the statuses, so a turn once reported as unknown can still be claimed.
  const claim: TurnTerminalClaim = {
    ownerScope: admitted?.ownerScope ?? "",
    sessionId: state.sessionId,
    turnId,
    dispatchAttemptId,
    fromStatuses: dispatchAttemptId
      ? ["dispatching", "promoted", "accepted", "outcome_unknown"]
      : ["admitted"],
  };
  const claimed = tryClaim(core, state, claim, type, payload);
  if (claimed.won) return { type, payload, isProven: true };
  // A failed write may bring no row, or one without an end, so the ledger is read again. If that
  // finds nothing, the first row still supplies the status for the report.
  const row =
    claimed.row && hasTurnEnded(claimed.row) ? claimed.row : (storedRow(core, claim) ?? claimed.row);
  if (row && hasTurnEnded(row)) return winningOutcome(row, type, payload);
  // Comes after the look at the row, so that an end already stored wins over one that was merely
  // kept.
  if (claimed.reason === KEPT) return { type, payload, isProven: false };
  return unknownOutcome(core, claim, claimed.reason, row?.status ?? "unknown");
}

function tryClaim(
  core: TurnCore,
  { turnModelRoute }: TurnState,
  claim: TurnTerminalClaim,
  type: TerminalEventType,
  { errorCode, code }: FinalizePayload,
): Claimed {
  const { sessionId, turnId } = claim;
  try {
    const result = core.services.sessionManager.turns.markTurnInputTerminalOrKeep(claim, type, {
      errorCode: errorCode || code || "",
      metadata: turnModelRoute ? { modelRoute: turnModelRoute } : {},
    });
    if (!result) return { won: false, reason: KEPT, row: null };
    if (result.ok) {
      // Has an `attempt` of its own: the end is already written, and an error reaching the catch
      // below would report the claim as lost.
      if (result.turn.externalCommandId)
        attempt("external command not told of its turn's end: %s", () =>
          core.externalCommandRuntime.reconcileTurnInput(result.turn),
        );
      return { won: true };
    }
    const { reason, turn } = result;
    log.warn("turn input terminal CAS rejected: session=%s turn=%s reason=%s", sessionId, turnId, reason);
    return { won: false, reason: "TERMINAL_CAS_REJECTED", row: turn };
  } catch (error) {
    log.warn("turn input terminal mark failed: %s", errorMessage(error));
    return { won: false, reason: "TERMINAL_CAS_ERROR", row: null };
  }
}

function storedRow(core: TurnCore, { sessionId, turnId }: TurnTerminalClaim): TurnInput | null {
  try {
    return core.services.sessionManager.turns.getTurnInputByTurnId(sessionId, turnId);
  } catch (error) {
    log.warn(
      "terminal winner lookup failed: session=%s turn=%s error=%s",
      sessionId,
      turnId,
      errorMessage(error),
    );
    return null;
  }
}

/** The ledger keeps no answer, so what the turn has said so far is shown with the end that won. */
function winningOutcome(
  row: TurnInput,
  type: TerminalEventType,
  { scheduledDraft }: FinalizePayload,
): Outcome {
  // Error codes and notes of the proposed end are dropped, as they may not fit the one that won.
  return {
    type: terminalTypeForWinner(row, type),
    payload: scheduledDraft ? { scheduledDraft } : {},
    isProven: false,
  };
}

const TYPE_OF_STATUS: { readonly [Status in TurnInput["status"]]?: TerminalEventType } = {
  completed: "turn.completed",
  interrupted: "turn.interrupted",
  cancelled: "turn.interrupted",
  failed: "turn.failed",
};

/**
 * The stored type goes first, then the status, then the proposal. With no stored type and the
 * status "cancelled", a proposed "turn.completed" becomes "turn.interrupted".
 */
function terminalTypeForWinner(
  { terminalType, status }: TurnInput,
  type: TerminalEventType,
): TerminalEventType {
  const stored = terminalType as TerminalEventType | null;
  return stored && isTerminalType(stored) ? stored : (TYPE_OF_STATUS[status] ?? type);
}

/** The row stays open, so the next start reports the turn again. */
function unknownOutcome(
  core: TurnCore,
  { sessionId, turnId, dispatchAttemptId }: TurnTerminalClaim,
  reason: string,
  status: string,
): Outcome {
  const recoveryId = `recovery_${turnId}_${randomUUID().replaceAll("-", "").slice(0, 12)}`;
  const assistant = lostTurnNote("DISPATCH_OUTCOME_UNKNOWN", getLocale()).text;
  log.warn(
    "turn terminal outcome unknown: session=%s turn=%s status=%s recovery=%s",
    sessionId,
    turnId,
    status,
    recoveryId,
  );
  const report: DispatchOutcomeUnknownPayload = {
    turnId,
    status,
    assistant,
    dispatchAttemptId,
    reason,
    automaticReplay: false,
    manualRecoveryRequired: true,
    recoveryId,
  };
  // The event and the failure returned below carry the same `recoveryId`, so the two can be
  // matched.
  core._emit(sessionId, "turn.dispatch_outcome_unknown", report, { turnId });
  const payload = {
    failed: true,
    assistant,
    errorCode: "DISPATCH_OUTCOME_UNKNOWN",
    errorCategory: "durability",
    retryable: false,
    recoveryId,
  };
  return { type: "turn.failed", payload, isProven: false };
}
