import type { Attachment } from "../../../shared/records/index.ts";
import { errorCode, errorMessage, getLogger } from "../../base/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import {
  createQueueRecoveryEnvelope,
  OUTCOME_UNKNOWN_TURN_STATUSES,
  type QueueRecoveryEnvelope,
} from "../../store/index.ts";
import {
  comesByItself,
  newQueueId,
  newTurnId,
  type QueueItem,
  queueDispatchOptions,
  type SendOptions,
  type TurnAdmissionMethods,
  type TurnCore,
  type TurnDuplicate,
  type TurnQueued,
  type TurnStartRefusal,
} from "../model/index.ts";
import { startFailureParams } from "../start/index.ts";

const log = getLogger("turn-orchestrator");

const ADMISSION_FAILED = "TURN_ADMISSION_FAILED";

/** `cause` is what the page has a sentence for. */
const refusal = (subcode: string, cause = "STORE_REJECTED") =>
  ({ ok: false, error: ADMISSION_FAILED, subcode, params: { cause } }) as const;

type Admission = Pick<
  TurnAdmissionMethods,
  "_admitTurnInput" | "_admitQueuedTurn" | "_durableDuplicateResult"
>;

/** Writes messages into the ledger. A message that isn't there has not been taken. */
export function createAdmission(core: TurnCore): Admission {
  return {
    _admitTurnInput(session, input) {
      const { turns } = core.services.sessionManager;
      const { sourceTurnId, ...row } = input;
      const complete = { metadata: {}, files: [], createdAt: Date.now(), ...row };
      try {
        const admitted =
          sourceTurnId === undefined
            ? turns.admitTurnInput(session.id, complete)
            : turns.admitTurnInputFromSource(session.id, complete, sourceTurnId);
        if (admitted) return admitted;
        throw Object.assign(new Error(ADMISSION_FAILED), { code: ADMISSION_FAILED });
      } catch (error) {
        log.warn("turn input admission failed: %s", errorMessage(error));
        throw error;
      }
    },

    _admitQueuedTurn(session, item, options = {}) {
      const { turns } = core.services.sessionManager;
      const {
        scheduledTaskId = null,
        scheduledTaskRunId = null,
        takesPresentCharacter,
        repeatedTurnId,
        characterId,
      } = item.options;
      const sourceTurnId = takesPresentCharacter ? undefined : item.options.sourceTurnId;
      const metadata = options.metadata ?? { fromQueue: true, scheduledTaskId, scheduledTaskRunId };
      const envelope = queueRecoveryEnvelope(item);
      if (!envelope) return refusal("STORE_ERROR", "MESSAGE_CANNOT_WAIT");
      try {
        item.files = envelope.fileRefs;
        const input = {
          turnId: turnIdOf(item),
          delivery: options.delivery ?? "queue",
          status: "admitted",
          userText: item.text,
          files: envelope.fileRefs,
          metadata,
          repeatedTurnId,
          characterId,
          createdAt: Date.now(),
        } as const;
        const result = turns.admitQueuedTurnInput(session.id, input, envelope, sourceTurnId);
        if (!result) return refusal("STORE_REJECTED");
        if (!result.ok) return refusal(result.error);
        item.admittedTurnInput = result.turn;
        return result;
      } catch (error) {
        log.warn("queued turn input admission failed: %s", errorMessage(error));
        return refusal(errorCode(error) || "STORE_ERROR", startFailureParams(error).cause);
      }
    },

    _durableDuplicateResult({ turn }, queueLength) {
      return {
        ok: true,
        duplicate: true,
        queued: false,
        outcomeUnknown: turn !== null && OUTCOME_UNKNOWN_TURN_STATUSES.includes(turn.status),
        queueLength,
        itemId: turn?.metadata.queueRecovery?.queueItemId ?? null,
        turnId: turn?.turnId ?? null,
        durableStatus: turn?.status ?? "unknown",
        dispatchAttemptId: turn?.dispatchAttemptId ?? null,
        dispatchStartedAt: turn?.dispatchStartedAt ?? null,
        acceptedAt: turn?.acceptedAt ?? turn?.promotedAt ?? null,
        terminalAt: turn?.terminalAt ?? null,
        terminalType: turn?.terminalType ?? null,
        errorCode: turn?.errorCode ?? null,
      };
    },
  };
}

const turnIdOf = ({ admittedTurnInput, options }: QueueItem): string =>
  admittedTurnInput?.turnId ?? (options.turnId || options.localAssistant?.turnId || newTurnId());

/**
 * All that a restart needs to run the message as it was meant. Null when something can't be kept: a message that lost
 * its files or its limits must not run.
 */
function queueRecoveryEnvelope({ id, displayFiles, options }: QueueItem): QueueRecoveryEnvelope | null {
  // The source turn has its own record of the first, and the row has columns for the others.
  const {
    sourceTaskCore: _stored,
    repeatedTurnId: _inRow,
    takesPresentCharacter: _isFrozen,
    characterId: _isFrozenToo,
    ...kept
  } = options;
  try {
    return createQueueRecoveryEnvelope(plainCopy({ item: { id, displayFiles }, options: kept }));
  } catch (error) {
    log.warn("message cannot wait in the queue: %s", errorMessage(error));
    return null;
  }
}

const plainCopy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value;

export function createQueueItem(
  core: TurnCore,
  text: string,
  files: readonly Attachment[],
  options: SendOptions,
): QueueItem {
  return {
    id: newQueueId(),
    text,
    files,
    displayFiles: core.services.attachments.mergeDisplayFileMetadata(files, options.displayFiles),
    options: queueDispatchOptions(options),
  };
}

/**
 * Whether an earlier message rests in the queue of a free conversation. A repetition or continuation belongs to a
 * message before that one; a scheduled run that waits for its place holds nobody up.
 */
export function wouldOvertake(core: TurnCore, sessionId: string, options: SendOptions): boolean {
  if (options.repeatedTurnId || options.recovery) return false;
  return core._state(sessionId).queue.some((item) => !item.options.scheduledTaskRunId);
}

/** Puts a message behind the running turn. It is in the ledger before it is in the queue. */
export function enqueueMessage(
  core: TurnCore,
  session: SessionRecord,
  item: QueueItem,
  admissionOptions?: Parameters<TurnAdmissionMethods["_admitQueuedTurn"]>[2],
): TurnQueued | TurnDuplicate | TurnStartRefusal {
  const state = core._state(session.id);
  const admission = core._admitQueuedTurn(session, item, admissionOptions);
  if (!admission.ok) return admission;
  if (admission.duplicate) return core._durableDuplicateResult(admission, state.queue.length);
  state.queue.push(item);
  // The answer is there: whoever goes on does not wait until it is checked.
  if (state.finalizing && !comesByItself(item)) state.answerCheck.abort();
  core._emitQueue(session.id);
  const queueLength = state.queue.length;
  if (state.phase === "idle") {
    // Whoever writes again may have mended what the first message rests for.
    core._clearDispatchRetry(session.id);
    // Finds nothing to do while a start is in flight: the end of that start begins the next pass.
    void core._dispatchNext(session.id);
  }
  return { ok: true, queued: true, queueLength, itemId: item.id, turnId: admission.turn.turnId };
}
