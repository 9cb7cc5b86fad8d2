/*
 * Decides what becomes of a message from the user, a schedule or the queue. A fixed local answer
 * comes first; otherwise the message starts a turn at once, is steered into the running one, or is
 * written to the ledger and queued. Interrupting takes another path, which swaps the waiting
 * messages for the new one before it stops the running turn. Both paths refuse an unknown session
 * and an empty message before they touch any state.
 */
import type { Attachment } from "../../../shared/records/index.ts";
import { getLogger } from "../../base/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import { localIdentityAssistantResponse } from "../../tasks/index.ts";
import {
  comesByItself,
  isConversationFree,
  type SendOptions,
  type SendResult,
  type TurnAdmissionMethods,
  type TurnCore,
  type TurnStartRefusal,
} from "../model/index.ts";
import { guardTurnStart, isWorkspaceVersionBusy } from "../start/index.ts";
import { createAdmission, createQueueItem, enqueueMessage, wouldOvertake } from "./turn-admission.ts";

const log = getLogger("turn-orchestrator");

export const NO_SESSION: TurnStartRefusal = { ok: false, error: "NO_SESSION" };
/**
 * Text that is blank after trimming, with no files. Files alone do make a message.
 */
export const EMPTY: TurnStartRefusal = { ok: false, error: "EMPTY" };

/** The doors through which every message enters that may become a turn. */
export function createTurnAdmissionMethods(core: TurnCore): TurnAdmissionMethods {
  return {
    ...createAdmission(core),

    async sendUserMessage(sessionId, rawText, files = [], options = {}) {
      const session = core.services.sessionManager.findById(sessionId);
      if (!session) return NO_SESSION;
      const text = rawText.trim();
      if (!text && files.length === 0) return EMPTY;
      // Asked before the busy check, so such a question is neither queued nor steered while a turn
      // runs.
      const assistant = localAnswer(core, sessionId, text, files, options);
      if (assistant)
        return core.completeLocalAssistantTurn(sessionId, text, files, { ...options, assistant });

      // These go through the ledger and the queue even when the conversation is free, and are
      // never steered. In an idle conversation enqueueMessage begins the dispatch itself.
      const isDurable = Boolean(options.scheduledTaskRunId || options.durableQueueKey);
      const mustWait =
        isDurable ||
        isBusy(core, sessionId) ||
        isWorkspaceVersionBusy(core, session) ||
        wouldOvertake(core, sessionId, options);
      // An item that comes from the queue must start here whatever mustWait says. With a second
      // message still waiting behind it, wouldOvertake could be true and would put it back into
      // the queue again and again.
      if (options.fromQueue || !mustWait) return guardTurnStart(core, session, text, files, options);
      if (isDurable || options.mode !== "steer")
        return enqueueMessage(core, session, createQueueItem(core, text, files, options));
      return steerOrQueue(core, session, text, files, options);
    },

    async interruptAndSend(sessionId, rawText, files = [], options = {}) {
      const session = core.services.sessionManager.findById(sessionId);
      if (!session) return NO_SESSION;
      const text = rawText.trim();
      if (!text && files.length === 0) return EMPTY;
      return replaceQueue(core, session, text, files, options);
    },
  };
}

/** The fixed answer to who the assistant is; "" for messages that the engine must see. */
function localAnswer(
  core: TurnCore,
  sessionId: string,
  text: string,
  files: readonly Attachment[],
  { engineText, recovery, scheduledTaskRunId, localAssistant }: SendOptions,
): string {
  const isPlain = !files.length && !engineText && !recovery && !scheduledTaskRunId && !localAssistant;
  const answer = isPlain ? localIdentityAssistantResponse(text) : "";
  // A character says for itself who it is.
  return answer && !core.services.sessionManager.turns.hasCharacter(sessionId) ? answer : "";
}

/** A runner that still ends a stopped turn would refuse the next one: that waits in the queue for it. */
function isBusy(core: TurnCore, sessionId: string): boolean {
  // A session without a runner counts as not busy.
  const isRunnerBusy = core.services.runnerPool.get(sessionId)?.isBusy() === true;
  return core.isClosed || !isConversationFree(core._state(sessionId)) || isRunnerBusy;
}

/**
 * Tries the running turn first and falls back to the queue. The fallback runs after a wait, in
 * which the turn may have ended; enqueueMessage reads the state afresh and dispatches if it is
 * idle by then. Only a newly queued message gets steerFellBack, a duplicate is returned unchanged.
 */
async function steerOrQueue(
  core: TurnCore,
  session: SessionRecord,
  text: string,
  files: readonly Attachment[],
  options: SendOptions,
): Promise<SendResult> {
  if (process.env.TOVIX_ENABLE_STEER !== "0") {
    const steered = await core._trySteer(session, text, files, options);
    if (steered.ok) return steered;
  }
  const result = enqueueMessage(core, session, createQueueItem(core, text, files, options));
  return result.ok && result.queued ? { ...result, steerFellBack: true } : result;
}

/**
 * Stops what runs and sends this message next, in place of those that wait. They are given up only once the new one
 * is in the ledger, and the running turn only once they are gone.
 */
function replaceQueue(
  core: TurnCore,
  session: SessionRecord,
  text: string,
  files: readonly Attachment[],
  options: SendOptions,
): SendResult {
  const { id: sessionId } = session;
  const state = core._state(sessionId);
  const item = createQueueItem(core, text, files, options);
  // The item is in the ledger now but not in state.queue, so the removal below can't hit it. A
  // refusal or a duplicate returns here, with the waiting messages and the running turn untouched.
  const admission = core._admitQueuedTurn(session, item);
  if (!admission.ok) return admission;
  if (admission.duplicate) return core._durableDuplicateResult(admission, state.queue.length);

  const { rejected, queueLength } = core._removeQueuedItemsDurably(
    sessionId,
    (waiting) => !comesByItself(waiting),
    "QUEUE_REPLACED",
  );
  if (rejected.length > 0) {
    // The new message was admitted but will not be queued, so its ledger entry is closed. The
    // running turn goes on.
    const closed = core._terminalizeQueuedItem(sessionId, item, "QUEUE_REPLACE_FAILED");
    if (!closed.ok) log.warn("refused message stays in the ledger: session=%s %s", sessionId, closed.reason);
    // One removal with an unknown outcome is enough to report the whole replacement as unknown.
    const queueOutcomeUnknown = rejected.some(({ result }) => result.outcomeUnknown === true);
    const error = queueOutcomeUnknown ? "DISPATCH_OUTCOME_UNKNOWN" : "QUEUE_REPLACE_FAILED";
    return { ok: false, error, queueOutcomeUnknown, queueLength };
  }
  // Goes ahead of the items that come by themselves, which were kept: with one of those left, the
  // queue now holds two and this one is first.
  state.queue.unshift(item);
  core._emitQueue(sessionId);
  // The queue already holds the new message, so the interrupt must not clear it.
  core.interrupt(sessionId, { clearQueue: false });
  void core._dispatchNext(sessionId);
  return {
    ok: true,
    queued: true,
    priority: true,
    queueLength: state.queue.length,
    itemId: item.id,
    turnId: admission.turn.turnId,
  };
}
