import type { Attachment, OutcomeUnknownTurn } from "../../../shared/records/index.ts";
import { lostTurnNote } from "../../../shared/runtime-events/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { getLocale } from "../../preferences/index.ts";
import type { TurnInput } from "../../store/index.ts";
import { resumeCheck } from "../finish/terminal/late-check.ts";
import {
  type QueueItem,
  queueDispatchOptions,
  type SendOptions,
  type TurnCore,
  type TurnQueueRecoveryMethods,
} from "../model/index.ts";
import { completeStoredEnd, endUnansweredTurn, keepTurnInDoubt, wasUnanswered } from "./lost-turns.ts";

const MAX_OUTCOME_UNKNOWN_TURNS = 100;
const MAX_USER_TEXT_CHARS = 4000;

const log = getLogger("turn-orchestrator");

/**
 * Rebuilds the queues from the ledger, after a restart or a sign-in. Whatever waited waits again; what was handed
 * to the engine and has no end, or was about to be handed over, is reported and never sent by itself.
 */
export function createTurnQueueRecoveryMethods(core: TurnCore): TurnQueueRecoveryMethods {
  return {
    _recordDispatchOutcomeUnknown(sessionId, turn, reason = "restart") {
      const { turnId } = turn;
      if (!turnId) return null;
      const { outcomeUnknownTurns, outcomeUnknownTurnIds } = core._state(sessionId);
      if (outcomeUnknownTurnIds.has(turnId))
        return outcomeUnknownTurns.find((recorded) => recorded.turnId === turnId) ?? null;
      const record = outcomeUnknownTurn(turn, reason);
      outcomeUnknownTurns.push(record);
      outcomeUnknownTurnIds.add(turnId);
      if (outcomeUnknownTurns.length > MAX_OUTCOME_UNKNOWN_TURNS) outcomeUnknownTurns.shift();
      const item = recoveredItem(core, sessionId, turn);
      if (item) tellPhone(core, sessionId, item);
      const assistant = keepTurnInDoubt(core, turn);
      if (assistant) {
        core._emit(sessionId, "turn.dispatch_outcome_unknown", { ...record, assistant }, { turnId });
        core.services.sessionManager.nameAfterMessage(sessionId);
      }
      return record;
    },

    _restoreOutcomeUnknownIntoState(sessionId) {
      const { outcomeUnknownTurnIds, turnId, phase } = core._state(sessionId);
      let recorded = 0;
      for (const turn of read(core, sessionId, "outcomeUnknownTurnInputs")) {
        // The turn that runs right now has no end yet either.
        const isOpen = phase !== "idle" && turn.turnId === turnId;
        if (isOpen || outcomeUnknownTurnIds.has(turn.turnId)) continue;
        if (wasUnanswered(core, turn)) endUnansweredTurn(core, turn);
        else if (core._recordDispatchOutcomeUnknown(sessionId, turn)) recorded += 1;
      }
      return recorded;
    },

    _restorePendingTurnsIntoState(sessionId, state) {
      if (!core.services.sessionManager.findById(sessionId)) return 0;
      if (state.turnGeneration === 0) {
        completeStoredEnd(core, sessionId);
        void resumeCheck(core, state);
      }
      core._restoreOutcomeUnknownIntoState(sessionId);
      for (const turn of read(core, sessionId, "undispatchedTurnInputs"))
        if (turn.turnId !== state.turnId) endUnansweredTurn(core, turn);
      const held = new HeldTurns(state.turnId, state.queue);
      const restored: QueueItem[] = [];
      for (const turn of read(core, sessionId, "pendingTurnInputs")) {
        const item = recoveredItem(core, sessionId, turn);
        if (!item || !held.add(item)) continue;
        state.queue.push(item);
        restored.push(item);
        tellPhone(core, sessionId, item);
      }
      if (restored.length === 0) return 0;
      // One that was set aside for a while comes back to its old place.
      state.queue.sort((one, other) => admittedSeqOf(one) - admittedSeqOf(other));
      core.recoveredQueueSessions.add(sessionId);
      core._emitQueue(sessionId);
      return restored.length;
    },

    restorePendingTurns: (sessionId) => core._restorePendingTurnsIntoState(sessionId, core._state(sessionId)),

    async startRecoveredTurns(sessionId) {
      const sessionIds = sessionId ? [sessionId] : [...core.recoveredQueueSessions];
      const passes = sessionIds.map((id) => {
        core.restorePendingTurns(id);
        return core._dispatchNext(id);
      });
      await Promise.all(passes);
    },
  };
}

/** When the ledger can't say, each conversation gets its messages back once it is opened. */
export function sessionsWithOpenTurns(core: Pick<TurnCore, "services">): string[] {
  try {
    return core.services.sessionManager.turns.sessionsWithOpenTurns();
  } catch (error) {
    log.warn("conversations with open turns not readable: %s", errorMessage(error));
    return [];
  }
}

/** A conversation whose rows can't be read now gets nothing back until the next time. */
function read(
  core: Pick<TurnCore, "services">,
  sessionId: string,
  rows: "pendingTurnInputs" | "outcomeUnknownTurnInputs" | "undispatchedTurnInputs",
): readonly TurnInput[] {
  try {
    return core.services.sessionManager.turns[rows](sessionId);
  } catch (error) {
    log.warn("%s not readable: session=%s error=%s", rows, sessionId, errorMessage(error));
    return [];
  }
}

/** The waiting message as it was before the restart; null for a row that does not say enough to run it. */
function recoveredItem(
  core: Pick<TurnCore, "services">,
  sessionId: string,
  turn: TurnInput,
): QueueItem | null {
  const envelope = turn.metadata.queueRecovery;
  if (!envelope) return null;
  const options = envelope.options as SendOptions;
  const { turns } = core.services.sessionManager;
  const sourceTaskCore = options.sourceTurnId
    ? turns.getTurnInputByTurnId(sessionId, options.sourceTurnId)?.taskCore
    : null;
  const firstTurnId = turns.firstAttemptOf(turn.turnId);
  const repeatedTurnId = firstTurnId === turn.turnId ? null : firstTurnId;
  return {
    id: envelope.queueItemId,
    text: turn.userText,
    files: turn.files as Attachment[],
    displayFiles: envelope.fileRefs,
    options: queueDispatchOptions({ ...options, repeatedTurnId, ...(sourceTaskCore && { sourceTaskCore }) }),
    admittedTurnInput: turn,
  };
}

/** The phone that sent a command learns what became of it. */
function tellPhone(core: TurnCore, sessionId: string, item: QueueItem): void {
  if (item.options.externalCommand) core.externalCommandRuntime.restoreRecovered(sessionId, item);
}

const admittedSeqOf = ({ admittedTurnInput }: QueueItem): number => admittedTurnInput?.admittedSeq ?? 0;

/** What the conversation has already, under every name that admits a message once. */
class HeldTurns {
  readonly #keys = new Set<string>();

  constructor(turnId: string | null, queue: readonly QueueItem[]) {
    if (turnId) this.#keys.add(`turn ${turnId}`);
    for (const item of queue) this.add(item);
  }

  /** False for an item that is there. */
  add({ admittedTurnInput, options }: QueueItem): boolean {
    const { scheduledTaskRunId, externalCommand } = options;
    const keys = [
      admittedTurnInput && `turn ${admittedTurnInput.turnId}`,
      scheduledTaskRunId && `run ${scheduledTaskRunId}`,
      externalCommand?.commandId && `command ${externalCommand.commandId}`,
    ].filter((key) => typeof key === "string");
    if (keys.some((key) => this.#keys.has(key))) return false;
    for (const key of keys) this.#keys.add(key);
    return true;
  }
}

function outcomeUnknownTurn(turn: TurnInput, reason: string): OutcomeUnknownTurn {
  const envelope = turn.metadata.queueRecovery;
  const { scheduledTaskId, scheduledTaskRunId, externalCommand } = (envelope?.options ?? {}) as SendOptions;
  const commandId = externalCommand?.commandId;
  return Object.freeze({
    turnId: turn.turnId,
    status: turn.status,
    delivery: turn.delivery,
    userText: turn.userText.slice(0, MAX_USER_TEXT_CHARS),
    dispatchAttemptId: turn.dispatchAttemptId,
    dispatchStartedAt: turn.dispatchStartedAt,
    acceptedAt: turn.acceptedAt ?? turn.promotedAt,
    queueItemId: envelope?.queueItemId ?? null,
    scheduledTaskId: scheduledTaskId ?? null,
    scheduledTaskRunId: scheduledTaskRunId ?? null,
    commandId: typeof commandId === "string" ? commandId : null,
    reason,
    assistant: lostTurnNote("DISPATCH_OUTCOME_UNKNOWN", getLocale()).text,
    errorCode: "DISPATCH_OUTCOME_UNKNOWN",
    automaticReplay: false,
    manualRecoveryRequired: true,
  });
}
