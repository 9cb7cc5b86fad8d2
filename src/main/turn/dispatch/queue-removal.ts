import { errorMessage, getLogger } from "../../base/index.ts";
import { hasTurnEnded, type TurnInput } from "../../store/index.ts";
import type { QueuedTerminalResult, QueueItem, Refusal, TurnCore } from "../model/index.ts";

const log = getLogger("turn-orchestrator");

/**
 * Ends a waiting message in the ledger. It may have ended there already, by a start that failed; that end then
 * counts. A write that throws may have happened, so nobody may repeat it.
 */
export function closeQueuedItem(
  core: Pick<TurnCore, "services" | "_completeQueuedScheduledRun">,
  sessionId: string,
  item: QueueItem,
  errorCode: string,
): QueuedTerminalResult {
  const { turnId, ownerScope } = item.admittedTurnInput ?? {};
  if (!turnId || !ownerScope)
    return { ok: false, reason: "MISSING_DURABLE_QUEUE_CLAIM", outcomeUnknown: false };
  const current = currentRow(core, sessionId, turnId);
  if (current && hasTurnEnded(current)) return adoptEnd(item, current);
  try {
    const result = core.services.sessionManager.turns.markTurnInputTerminal(
      {
        ownerScope,
        sessionId,
        turnId,
        dispatchAttemptId: item.dispatchAttemptId ?? current?.dispatchAttemptId ?? null,
        fromStatuses: ["admitted"],
      },
      "turn.interrupted",
      { errorCode },
    );
    if (!result.ok) return result.turn && hasTurnEnded(result.turn) ? adoptEnd(item, result.turn) : result;
    item.admittedTurnInput = result.turn;
    core._completeQueuedScheduledRun(item, "turn.interrupted", { errorCode });
    return result;
  } catch (error) {
    log.warn(
      "queued turn terminal CAS failed: session=%s turn=%s error=%s",
      sessionId,
      turnId,
      errorMessage(error),
    );
    return { ok: false, reason: "TERMINAL_CAS_ERROR", outcomeUnknown: true };
  }
}

function adoptEnd(item: QueueItem, turn: TurnInput): QueuedTerminalResult {
  item.admittedTurnInput = turn;
  return { ok: true, alreadyTerminal: true, turn };
}

function currentRow(core: Pick<TurnCore, "services">, sessionId: string, turnId: string): TurnInput | null {
  try {
    return core.services.sessionManager.turns.getTurnInputByTurnId(sessionId, turnId);
  } catch (error) {
    log.warn(
      "queued turn terminal precheck failed open: session=%s turn=%s error=%s",
      sessionId,
      turnId,
      errorMessage(error),
    );
    return null;
  }
}

/** Null when all that was asked for is gone. */
export function removalRefusal({
  rejected,
  queueLength,
}: ReturnType<TurnCore["_removeQueuedItemsDurably"]>): Refusal | null {
  if (rejected.length === 0) return null;
  const queueOutcomeUnknown = rejected.some(({ result }) => result.outcomeUnknown);
  const error = queueOutcomeUnknown ? "DISPATCH_OUTCOME_UNKNOWN" : "QUEUE_CANCEL_FAILED";
  return { ok: false, error, queueOutcomeUnknown, queueLength };
}
