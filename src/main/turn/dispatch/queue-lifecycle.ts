/*
 * Ends running turns on request and closes waiting messages, sharing the conversation state with
 * the dispatch passes that start them. A stop checks the caller's claim, closes queued messages,
 * cancels a start under way, then interrupts the runner and finalizes the turn without awaiting
 * it. Removals by a caller's choice go through one helper that closes each message before dropping
 * it. Forgetting a conversation takes a shorter path, which empties the state directly and
 * finalizes nothing.
 */
import { errorMessage, getLogger } from "../../base/index.ts";
import { ownerScopeFromPrincipal } from "../../identity/index.ts";
import {
  clearTurnState,
  comesByItself,
  isActiveTurnPhase,
  type TurnCore,
  type TurnQueueLifecycleMethods,
  type TurnState,
} from "../model/index.ts";
import { cancelTurnStart } from "../start/index.ts";
import { showQueuesOfOwner } from "./principal-change.ts";
import { closeQueuedItem, removalRefusal } from "./queue-removal.ts";
import { isEngineDone, untilComplete } from "./quit.ts";

const CLAIM_MISMATCH = { ok: false, error: "TURN_CLAIM_MISMATCH" } as const;

const GONE = { errorCode: "SCOPE_MISSING" } as const;

const log = getLogger("turn-orchestrator");

/** Stops turns and takes messages out of the queue. A message leaves it only once its row says so. */
export function createTurnQueueLifecycleMethods(core: TurnCore): TurnQueueLifecycleMethods {
  return {
    // With no options this also clears the queue, while cancelTurn and interruptScheduledRun pass
    // `clearQueue: false`. A refused removal does not hold up the stop: the turn is stopped all
    // the same and the refusal is returned at the end.
    interrupt(sessionId, { clearQueue = true, ...expected } = {}) {
      const state = core._state(sessionId);
      const { turnId, dispatchAttemptId, admittedTurnInput, admittedSeq } = state;
      // An expectation left out falls back to the current value and so matches. With turn "a"
      // running, expecting "b" is a mismatch, and nothing has been changed by then.
      const isMeant =
        (expected.expectedTurnId ?? turnId) === turnId &&
        (expected.expectedDispatchAttemptId ?? dispatchAttemptId) === dispatchAttemptId &&
        (expected.expectedOwnerScope ?? admittedTurnInput?.ownerScope) === admittedTurnInput?.ownerScope;
      if (!isMeant) return CLAIM_MISMATCH;
      state.withdrawals += 1;
      // First, so that the end of the turn finds nothing of these to start.
      const refusal = clearQueue
        ? removalRefusal(
            core._removeQueuedItemsDurably(sessionId, (item) => !comesByItself(item), "USER_STOPPED"),
          )
        : null;
      // A start that has not shown its turn yet would go on otherwise.
      cancelTurnStart(core, sessionId);
      if (admittedSeq) core.runCoordinator.interrupt(sessionId, admittedSeq);
      state.answerCheck.abort();
      // When the engine is already done, the stop waits for completion, and the caller gets its
      // result before that. The turn id is compared again afterwards, because a newer turn may
      // hold the conversation by then and must not be stopped.
      if (turnId && !state.finalizing && isEngineDone(core, state))
        void untilComplete([state]).then(() => state.turnId === turnId && stopTurn(core, state));
      else stopTurn(core, state);
      return refusal ?? { ok: true };
    },

    cancelQueuedMessage(sessionId, itemId) {
      // Without this check an unknown id would give a removal with nothing removed and nothing
      // rejected, which does not tell the caller that the message was not there.
      if (!core._state(sessionId).queue.some(({ id }) => id === itemId))
        return { ok: false, error: "NOT_FOUND" };
      const removal = core._removeQueuedItemsDurably(sessionId, ({ id }) => id === itemId, "QUEUE_CANCELLED");
      return removalRefusal(removal) ?? { ok: true, sessionId, queueLength: removal.queueLength };
    },

    handlePrincipalChange: () => showQueuesOfOwner(core),

    interruptScheduledRun({ id, sessionId, turnId, dispatchAttemptId, ownerPrincipal }) {
      const state = core.states.get(sessionId);
      const ownerScope = ownerScopeFromPrincipal(ownerPrincipal);
      const isRunning =
        state !== undefined &&
        isActiveTurnPhase(state.phase) &&
        !state.finalizing &&
        state.scheduledTask?.runId === id;
      // `interrupt` takes a missing expectation as a match, so a run lacking its turn, attempt or
      // owner is refused here. Otherwise it could stop a turn it has no claim to.
      if (!isRunning || !turnId || !dispatchAttemptId || !ownerScope) return CLAIM_MISMATCH;
      return core.interrupt(sessionId, {
        clearQueue: false,
        expectedTurnId: turnId,
        expectedDispatchAttemptId: dispatchAttemptId,
        expectedOwnerScope: ownerScope,
      });
    },

    cancelQueuedScheduledRun(sessionId, runId) {
      // An empty run id selects nothing, so messages without a run can never match it.
      const isOfRun = ({ options }: { options: { scheduledTaskRunId?: string | null } }) =>
        Boolean(runId) && options.scheduledTaskRunId === runId;
      if (!core._state(sessionId).queue.some(isOfRun)) return { ok: false, error: "NOT_FOUND" };
      const removal = core._removeQueuedItemsDurably(sessionId, isOfRun, "ACCOUNT_CHANGED");
      return removalRefusal(removal) ?? { ok: true, sessionId, queueLength: removal.queueLength };
    },

    forgetConversation(sessionId) {
      core._clearDispatchRetry(sessionId);
      core.recoveredQueueSessions.delete(sessionId);
      const state = core.states.get(sessionId);
      if (!state) return;
      state.withdrawals += 1;
      if (state.startInFlight) state.startInFlight.cancelled = true;
      // `splice(0)` empties the queue before the loop starts, so the runs are completed for
      // messages no longer in it.
      for (const item of state.queue.splice(0))
        core._completeQueuedScheduledRun(item, "turn.interrupted", GONE);
      dropOpenTurn(core, state);
    },

    _terminalizeQueuedItem: (sessionId, item, errorCode) => closeQueuedItem(core, sessionId, item, errorCode),

    _removeQueuedItemsDurably(sessionId, selects, errorCode) {
      const state = core._state(sessionId);
      const closed = state.queue.filter(selects).map((item) => ({
        item,
        result: core._terminalizeQueuedItem(sessionId, item, errorCode),
      }));
      // Messages whose closing failed stay queued. If three of four are selected and one is
      // refused, two are removed, one is rejected and `queueLength` is 2.
      const removed = closed.filter(({ result }) => result.ok).map(({ item }) => item);
      if (removed.length > 0) {
        state.queue = state.queue.filter((item) => !removed.includes(item));
        core._emitQueue(sessionId);
      }
      const rejected = closed.filter(({ result }) => !result.ok);
      return { removed, rejected, queueLength: state.queue.length };
    },

    _removeDispatchedQueueItem(state, item) {
      // Found by identity, not by id. The result tells callers whether the queue changed, and
      // showing the change is left to them.
      const position = state.queue.indexOf(item);
      if (position >= 0) state.queue.splice(position, 1);
      return position >= 0;
    },

    _pauseQueuedItemInMemory(sessionId, item, reason) {
      // Only the queue in memory changes and the message is not closed, so `settle` can ask for
      // pending turns to be restored right after an owner pause.
      if (!core._removeDispatchedQueueItem(core._state(sessionId), item)) return false;
      const { turnId } = item.admittedTurnInput ?? {};
      log.warn("queued turn paused in memory: session=%s turn=%s reason=%s", sessionId, turnId, reason);
      core._emitQueue(sessionId);
      return true;
    },
  };
}

/**
 * The turn of a deleted conversation has no runner to end it and no place for an answer. Left open, it would keep an
 * update waiting and its scheduled run going for as long as the application runs.
 */
function dropOpenTurn(core: TurnCore, state: TurnState): void {
  // Read before `clearTurnState`, since the run is completed only after the state has been
  // cleared. A failure there is logged and leaves the conversation forgotten.
  const runId = state.scheduledTask?.runId;
  state.answerCheck.abort();
  core.subagentRuntime.clearAllWatches(state.sessionId);
  clearTurnState(state);
  try {
    if (runId) core.services.schedules.completeRunById(runId, "turn.interrupted", GONE);
  } catch (error) {
    log.warn("run of a deleted conversation not ended: run=%s error=%s", runId, errorMessage(error));
  }
}

function stopTurn(core: TurnCore, state: TurnState): void {
  const { sessionId } = state;
  stopRunner(core, sessionId);
  // The runner has been interrupted even when there is no turn left to finalize.
  if (state.phase === "idle" || !state.turnId || state.terminalEmitted) return;
  const { assistantText: assistant } = state;
  void core
    ._finalize(sessionId, "turn.interrupted", { interrupted: true, assistant })
    .then(() => core._afterTurnFinalized(sessionId));
}

/** Whatever the runner makes of it, the turn ends here. */
function stopRunner(core: TurnCore, sessionId: string): void {
  try {
    core.services.runnerPool.get(sessionId)?.interrupt();
  } catch (error) {
    log.warn("runner not interrupted: session=%s error=%s", sessionId, errorMessage(error));
  }
}
