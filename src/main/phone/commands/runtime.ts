/*
 * Takes in the commands of a phone and answers each with a new queued turn, with the state of the
 * turn it already has, or with a refusal code. admit looks for the command's row first: with a
 * row, the record is brought up to date and answered; without one, queue stores a turn and then
 * tells the ledger, the queue and the dispatcher. The row decides what happened, and the ledger
 * holds a copy that refresh rewrites from it. Recovery and later changes of a row go through the
 * same refresh.
 */
import type {
  ExternalCommandAnswer,
  ExternalCommandChecks,
  ExternalCommandEnvelope,
  ExternalCommandRecord,
} from "../../../shared/records/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { mergeDisplayFileMetadata } from "../../runtime/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import type { TurnInput } from "../../store/index.ts";
import type { ExternalCommandHost, ExternalCommandRuntime, QueueItem } from "../../turn/index.ts";
import { admissionResponse, decideExternalCommandAdmission } from "./admission.ts";
import type { CommandLedger } from "./ledger.ts";
import { durableExternalRecord, isCommandRecord, reconcileExternalRecord } from "./records.ts";

/**
 * A subcode that is not listed here is answered as TURN_ADMISSION_FAILED. The subcode itself goes
 * along in either case.
 */
const REFUSAL_CODES = new Map([
  ["IDEMPOTENCY_CONFLICT", "IDEMPOTENCY_CONFLICT"],
  ["EXTERNAL_IDENTITY_OWNERSHIP_MISMATCH", "SESSION_OWNERSHIP_MISMATCH"],
]);

const log = getLogger("phone-commands");

/**
 * Admits each command of a phone once, as a queued turn. An admission waits for nothing, so two never interleave;
 * the turn's row, whose identity is unique in the database, answers every repetition.
 */
export function createExternalCommandRuntime(
  host: ExternalCommandHost,
  ledger: CommandLedger,
): ExternalCommandRuntime {
  function refresh(record: ExternalCommandRecord, row: TurnInput): ExternalCommandRecord {
    // The row of a turn that the engine had when the application died stays as it was, and never gets an end.
    const isOrphan =
      (row.status === "accepted" || row.status === "promoted") && !host.isOpenTurn(row.sessionId, row.turnId);
    // Only a copy of the row gets the other status. An accepted row without an open turn is
    // recorded as "dispatch_unknown" with outcomeUnknown true, while the stored row still says
    // "accepted".
    const current = reconcileExternalRecord(record, isOrphan ? { ...row, status: "outcome_unknown" } : row);
    ledger.set(current);
    ledger.flushSync();
    return current;
  }

  const recordOf = (row: TurnInput, envelope: ExternalCommandEnvelope) =>
    durableExternalRecord(row, envelope, ledger.find(row.sessionId, row.externalCommandId));

  function admit(envelope: ExternalCommandEnvelope, checks: ExternalCommandChecks): ExternalCommandAnswer {
    const row = host.lookupDurableExternalIdentity(envelope);
    // Further on, a missing hash could be filled from the envelope itself, and a different payload
    // would then pass for the one that was admitted.
    if (row && !row.externalPayloadHash) return { ok: false, code: "COMMAND_LEDGER_CORRUPT" };
    const session = host.findSession(envelope.tovixSessionId);
    const decision = decideExternalCommandAdmission({
      // A repetition is answered also when no conversation is left that it could name.
      envelope: row ? { ...envelope, tovixSessionId: row.sessionId } : envelope,
      existingRecord: row && recordOf(row, envelope),
      sessionExists: checks.sessionExists ?? session !== null,
      sessionOwned: checks.sessionOwned ?? true,
      now: Date.now(),
    });
    if ("code" in decision) return { ok: false, code: decision.code };
    // A command with a row never gets as far as queue, so a repetition begins no second turn.
    if (row) return admissionResponse(refresh(decision.record, row));
    // The caller's checks go before the lookup, so the decision can pass although no session was
    // found here.
    return session ? queue(session, envelope, decision.record) : { ok: false, code: "SESSION_ABSENT" };
  }

  function queue(
    session: SessionRecord,
    envelope: ExternalCommandEnvelope,
    decided: ExternalCommandRecord,
  ): ExternalCommandAnswer {
    // The record travels inside the item's options, so it needs the item's id before they are
    // built. The turn's id comes only with the admission and is added afterwards.
    const record = { ...decided, queueItemId: host.createQueueId() };
    const item: QueueItem = {
      id: record.queueItemId,
      text: envelope.text,
      files: envelope.files,
      displayFiles: mergeDisplayFileMetadata(envelope.files),
      options: host.buildQueueOptions({
        queueOrigin: "mobile_command",
        queueVisibility: "composer",
        externalCommand: record,
      }),
    };
    const admission = host.admitQueueItem(session, item);
    if (!admission.ok) {
      // A refusal without a subcode, or with an empty one, counts as STORE_REJECTED.
      const subcode = ("subcode" in admission && admission.subcode) || "STORE_REJECTED";
      return { ok: false, code: REFUSAL_CODES.get(subcode) ?? "TURN_ADMISSION_FAILED", subcode };
    }
    const { turn } = admission;
    // The store already has a turn for this command. Its row gives the answer, and the item built
    // above is dropped without being enqueued.
    if (admission.duplicate) return admissionResponse(refresh(recordOf(turn, envelope), turn));
    const admitted = { ...record, turnId: turn.turnId };
    // The order counts: the ledger holds the record before its flush is scheduled, and the item is
    // in the queue before the queue is shown and the next turn is asked for.
    afterAdmission(
      () => ledger.set(admitted),
      () => ledger.scheduleFlush(),
      () => host.enqueue(session.id, item),
      () => host.emitQueue(session.id),
      () => host.dispatchNext(session.id),
    );
    return admissionResponse(admitted);
  }

  return {
    admit(envelope, checks) {
      try {
        return admit(envelope, checks);
      } catch (error) {
        log.warn("admitExternalCommand failed: %s", errorMessage(error));
        return { ok: false, code: "COMMAND_ADMISSION_ERROR" };
      }
    },
    restoreRecovered(sessionId, { options: { externalCommand }, admittedTurnInput }) {
      if (!isCommandRecord(externalCommand) || !admittedTurnInput) return false;
      // refresh writes to the ledger and not to the recovered item, so the ledger's copy goes
      // before the one that the item carries.
      refresh(ledger.find(sessionId, externalCommand.commandId) ?? externalCommand, admittedTurnInput);
      return true;
    },
    reconcileTurnInput(row) {
      const record = ledger.find(row.sessionId, row.externalCommandId);
      // Nothing is written for a row whose command the ledger does not know, and the answer is
      // then false.
      if (record) refresh(record, row);
      return record !== null;
    },
  };
}

/** The stored command will run whatever fails now: a refusal would make its sender send it again. */
function afterAdmission(...steps: (() => void)[]): void {
  // Each step has its own try, so a ledger that cannot be written does not keep the item out of
  // the queue.
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      log.warn("a step after the admission failed: %s", errorMessage(error));
    }
  }
}
