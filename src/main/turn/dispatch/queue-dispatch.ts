import { errorMessage, getLogger } from "../../base/index.ts";
import {
  belongsToAnswer,
  clearTurnState,
  isConversationFree,
  type QueueItem,
  STALE_RUNNER_BUSY_DISPATCHES,
  type TurnCore,
  type TurnQueueDispatchMethods,
  type TurnStartRefusal,
  type TurnStartResult,
} from "../model/index.ts";
import { friendlyStartFailureDetail } from "../start/index.ts";
import { DispatchRetries } from "./dispatch-retries.ts";
import { isSimulatedCrash } from "./durable-dispatch.ts";
import { endOfRefusedItem, endUnstartedItem } from "./queue-refusal.ts";
import { startQueuedItem } from "./queue-start.ts";
import { isJobEndTold } from "./told-job-end.ts";

const log = getLogger("turn-orchestrator");

/**
 * Starts waiting messages in their order. At most one pass of a conversation runs at a time; whoever asks
 * meanwhile gets a pass of its own after it, so no request is lost.
 */
export function createTurnQueueDispatchMethods(core: TurnCore): TurnQueueDispatchMethods {
  const retries = new DispatchRetries(core);

  const isReady = (sessionId: string): boolean => {
    const state = core._state(sessionId);
    return !core.isClosed && isConversationFree(state) && state.queue.length > 0;
  };

  return {
    async _dispatchNext(sessionId) {
      const { dispatchInFlight, dispatchRetryTimers } = core;
      retries.offerCapacity();
      for (;;) {
        const running = dispatchInFlight.get(sessionId);
        if (!running) break;
        await running;
      }
      const pass = core._dispatchNextUnlocked(sessionId).catch((error) => {
        log.error("queue pass failed: session=%s error=%s", sessionId, errorMessage(error));
        retries.schedule(sessionId);
      });
      dispatchInFlight.set(sessionId, pass);
      await pass;
      if (dispatchInFlight.get(sessionId) === pass) dispatchInFlight.delete(sessionId);
      if (isReady(sessionId) && !dispatchRetryTimers.has(sessionId))
        queueMicrotask(() => void core._dispatchNext(sessionId));
    },

    async _dispatchNextUnlocked(sessionId) {
      const state = core._state(sessionId);
      const item = nextItem(core, state.queue);
      if (!item || !isReady(sessionId) || retries.isResting(sessionId, item)) return;
      core._clearDispatchRetry(sessionId);
      if (isJobEndTold(core, sessionId, item)) {
        closeEndedItem(core, sessionId, item, "JOB_END_TOLD");
        return;
      }
      const { turnId, ownerScope } = item.admittedTurnInput ?? {};
      const selection = turnId && ownerScope ? core._captureQueueDispatchSelection(sessionId, item) : null;
      const { turnGeneration } = state;
      const result = await core
        ._tryStartQueuedItem(sessionId, item, selection)
        .catch((error) => afterThrownStart(core, sessionId, item, error));
      // The end of the application has ended its turn, or left it waiting for the next start.
      if (core.isClosed) return;
      await settle(core, retries, sessionId, item, result, state.turnGeneration !== turnGeneration);
    },

    _scheduleDispatchRetry: (sessionId) => retries.schedule(sessionId),
    _clearDispatchRetry: (sessionId) => retries.clear(sessionId),
    _tryStartQueuedItem: (...start) => startQueuedItem(core, ...start),
  };
}

/**
 * The first, but what belongs to the answer before comes ahead of what the user has written since, and a scheduled run
 * without a place holds nobody up.
 */
function nextItem(core: TurnCore, queue: readonly QueueItem[]): QueueItem | undefined {
  const hasPlace = ({ options: { scheduledTaskRunId: runId } }: QueueItem) =>
    !runId || core.services.schedules.canStartRun(runId) !== false;
  return queue.find(belongsToAnswer) ?? queue.find(hasPlace) ?? queue[0];
}

/** After a claim the engine may have the turn, so it counts as lost. Before one, nothing has happened yet. */
function afterThrownStart(
  core: TurnCore,
  sessionId: string,
  item: QueueItem,
  error: unknown,
): TurnStartRefusal {
  log.error("_dispatchNext error: %s", error instanceof Error ? error.stack : errorMessage(error));
  const state = core._state(sessionId);
  const turnId = item.admittedTurnInput?.turnId;
  const isCurrent = turnId !== undefined && state.turnId === turnId;
  const wasClaimed = Boolean((isCurrent && state.dispatchAttemptId) || item.dispatchAttemptId);
  if (!wasClaimed && !isSimulatedCrash(error))
    return { ok: false, error: "QUEUE_DISPATCH_EXCEPTION", detail: friendlyStartFailureDetail(error) };
  if (isCurrent) clearTurnState(state);
  const row = turnId && core.services.sessionManager.turns.getTurnInputByTurnId(sessionId, turnId);
  if (row) core._recordDispatchOutcomeUnknown(sessionId, row, "fault_injection");
  return { ok: false, error: "DISPATCH_OUTCOME_UNKNOWN", outcomeUnknown: true };
}

/** Decides what becomes of the message after its start. `began`: its turn took the conversation. */
async function settle(
  core: TurnCore,
  retries: DispatchRetries,
  sessionId: string,
  item: QueueItem,
  result: TurnStartResult,
  began: boolean,
): Promise<void> {
  const state = core._state(sessionId);
  if (!result.ok && result.retry) {
    if (result.error === "CONTEXT_COMPACTING")
      showObstacle(core, sessionId, item, { code: "compactRunning" });
    retryLater(core, retries, sessionId, result.error);
    return;
  }
  state.dispatchBusyRetries = 0;
  if (result.ok) {
    if (core._removeDispatchedQueueItem(state, item)) core._emitQueue(sessionId);
  } else if (result.error === "NO_SESSION") {
    core.forgetConversation(sessionId);
  } else if (result.ownerPause) {
    core._pauseQueuedItemInMemory(sessionId, item, result.error || "OWNER_SCOPE_MISMATCH");
    // Its owner may have come back while it was on its way.
    core.restorePendingTurns(sessionId);
  } else if (result.outcomeUnknown || result.staleAdmission) {
    const reason = result.outcomeUnknown ? "DISPATCH_OUTCOME_UNKNOWN" : "STALE_DURABLE_ADMISSION";
    core._pauseQueuedItemInMemory(sessionId, item, reason);
  } else if (state.queue.includes(item)) {
    if (began) closeEndedItem(core, sessionId, item, result.error);
    else await refuse(core, retries, sessionId, item, result);
  }
}

function retryLater(core: TurnCore, retries: DispatchRetries, sessionId: string, error: string): void {
  if (error === "SCHEDULE_CAPACITY") {
    retries.waitForCapacity(sessionId);
    return;
  }
  const state = core._state(sessionId);
  if (error === "RUNNER_BUSY") state.dispatchBusyRetries += 1;
  if (state.dispatchBusyRetries < STALE_RUNNER_BUSY_DISPATCHES) {
    retries.schedule(sessionId);
    return;
  }
  log.warn(
    "queued dispatch: runner wedged busy while session idle (%d retries) — recycling: session=%s",
    state.dispatchBusyRetries,
    sessionId,
  );
  // Without a timer the next pass follows at once.
  state.dispatchBusyRetries = 0;
  try {
    core.services.runnerPool.terminateSession(sessionId);
  } catch (cause) {
    log.warn("wedged-runner recycle failed: %s", errorMessage(cause));
  }
}

/** The turn has shown its end. Tried again under the same id, it would run where nobody sees it. */
function closeEndedItem(core: TurnCore, sessionId: string, item: QueueItem, error: string): void {
  const closed = core._terminalizeQueuedItem(sessionId, item, error || "QUEUE_DISPATCH_FAILED");
  if (!closed.ok) core._pauseQueuedItemInMemory(sessionId, item, closed.reason ?? "DISPATCH_OUTCOME_UNKNOWN");
  else if (core._removeDispatchedQueueItem(core._state(sessionId), item)) core._emitQueue(sessionId);
}

/** Nothing has happened to the message yet: it waits until it can start, or ends with its words on show. */
async function refuse(
  core: TurnCore,
  retries: DispatchRetries,
  sessionId: string,
  item: QueueItem,
  refusal: TurnStartRefusal,
): Promise<void> {
  const state = core._state(sessionId);
  // Another turn or a rewind has begun meanwhile: the message is looked at again when that is over.
  if (!isConversationFree(state)) return;
  const end = endOfRefusedItem(refusal);
  if (end) {
    try {
      await endUnstartedItem(core, sessionId, item, end);
      closeEndedItem(core, sessionId, item, refusal.error);
      return;
    } catch (error) {
      log.error("refused message not ended: session=%s error=%s", sessionId, errorMessage(error));
    }
  }
  // What is over within a second, as the saving of a version, is not worth a word.
  if (retries.rest(sessionId, item) < 2) return;
  const { error, params } = refusal;
  showObstacle(core, sessionId, item, { code: "queuedMessageWaiting", params: { ...params, cause: error } });
}

/** No turn runs that could carry a notice, so the message's own row tells why it waits. */
function showObstacle(
  core: TurnCore,
  sessionId: string,
  item: QueueItem,
  obstacle: NonNullable<QueueItem["obstacle"]>,
): void {
  const { code, params } = item.obstacle ?? {};
  if (code === obstacle.code && params?.cause === obstacle.params?.cause) return;
  item.obstacle = obstacle;
  core._emitQueue(sessionId);
}
