/*
 * Carries an admitted turn through the gate, the owner check and the claim of its ledger row to
 * the runner, and records how that went. `_invokePreparedEngineDispatch` is the entry; it runs
 * `crossIntoEngine` inside the gate, which claims through `_prepareTurnDispatch` and closes the
 * row through `_markPreSendFailure` if the send fails. Promotion is a separate step for the
 * caller, after the runner's yes. The methods reach each other through `core`, so they must be
 * assigned to it before use. They share its gate and principal epoch, and the session's turn
 * state, which holds the row and attempt id between steps.
 */
import { randomUUID } from "node:crypto";
import { errorCode, errorMessage, getLogger, isPlainRecord } from "../../base/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import { OUTCOME_UNKNOWN_TURN_STATUSES } from "../../store/index.ts";
import {
  clearTurnState,
  type PreparedDispatch,
  type Refusal,
  type TurnCore,
  type TurnDispatchMethods,
  type TurnRunner,
  type TurnStartOptions,
  type TurnState,
} from "../model/index.ts";
import { announceNotDelivered, reportNotDelivered } from "./lost-turns.ts";
import { checkOwner } from "./owner-check.ts";

/** Marks an error that stands for a crash of the whole application: nothing may tidy up after it. */
export const SIMULATED_CRASH = "TURN_DISPATCH_CRASH_INJECTION";

/**
 * Limit for the error text stored in a row's metadata.
 */
const MAX_DETAIL_CHARS = 500;

const log = getLogger("turn-orchestrator");

/**
 * The one way from an admitted message into the engine. The message's row is claimed first, then the runner is
 * called, with nothing in between: a row that says "dispatching" after a crash may have run, and never runs again.
 */
export function createTurnDispatchMethods(core: TurnCore): TurnDispatchMethods {
  return {
    _withDispatchLinearization(action) {
      const gate = core.dispatchLinearizationGate;
      if (gate.active) {
        log.warn("dispatch linearization re-entry queued (gate actions must not dispatch re-entrantly)");
        gate.pending.push(action);
        // The caller learns that its action was put off, not what it will return: a deferred
        // action's result is dropped.
        return { ok: false, retry: true, queued: true, error: "DISPATCH_LINEARIZATION_BUSY" };
      }
      gate.active = true;
      try {
        const result = action();
        // The gate is still active while this drains, so a deferred action that re-enters is
        // appended and picked up by the same loop. With A pending, if A defers B, the order is the
        // outer action, A, B.
        for (let deferred = gate.pending.shift(); deferred; deferred = gate.pending.shift())
          runDeferred(deferred);
        return result;
      } finally {
        // Also after a throw; otherwise later dispatches would be queued behind a gate that nobody
        // holds.
        gate.active = false;
      }
    },

    // A frozen picture of who and what was chosen, to be compared again just before the claim. A
    // missing id becomes null, which the revalidation refuses.
    _captureQueueDispatchSelection: (sessionId, { id, admittedTurnInput }) =>
      Object.freeze({
        sessionId,
        turnId: admittedTurnInput?.turnId ?? null,
        itemId: id || null,
        ownerScope: admittedTurnInput?.ownerScope ?? null,
        epoch: core.principalEpoch,
      }),

    _revalidateQueueDispatchSelection({ sessionId, turnId, itemId, ownerScope, epoch }) {
      // An incomplete selection gets the same answer as a changed epoch. Both are settled before
      // the queue is read.
      if (!sessionId || !turnId || !itemId || !ownerScope || epoch !== core.principalEpoch)
        return { ok: false, ownerPause: true, error: "PRINCIPAL_EPOCH_CHANGED" };
      const item = core._state(sessionId).queue.find(({ id }) => id === itemId);
      const admitted = item?.admittedTurnInput;
      // The same item id isn't enough: the item must still carry the same admitted turn under the
      // same owner.
      if (!item || admitted?.turnId !== turnId || admitted.ownerScope !== ownerScope)
        return { ok: false, ownerPause: true, error: "QUEUE_ITEM_STALE" };
      return checkOwner(core, sessionId, ownerScope) ?? { ok: true, item };
    },

    _claimTurnDispatch({ id: sessionId }, admitted) {
      if (!sessionId || !admitted?.turnId)
        return { ok: false, reason: "MISSING_ADMISSION", outcomeUnknown: false, turn: admitted ?? null };
      // A new id for each claim. It ties the row, the payload and the later marks to this one
      // attempt.
      const attemptId = `dispatch_${randomUUID()}`;
      try {
        const answer = core.services.sessionManager.turns.claimTurnInputDispatch(sessionId, admitted.turnId, {
          attemptId,
          startedAt: Date.now(),
          ownerScope: admitted.ownerScope ?? "",
        });
        if (answer?.ok) return { ok: true, attemptId, turn: answer.turn };
        const status = answer?.turn?.status;
        return {
          ok: false,
          reason: answer?.reason ?? "DISPATCH_CAS_FAILED",
          outcomeUnknown: status !== undefined && OUTCOME_UNKNOWN_TURN_STATUSES.includes(status),
          turn: answer?.turn ?? admitted,
        };
      } catch (error) {
        log.warn("turn dispatch claim failed: %s", errorMessage(error));
        // The ledger gave no answer, so the row is passed on as it was before the claim.
        return { ok: false, reason: "DISPATCH_CAS_ERROR", outcomeUnknown: false, turn: admitted };
      }
    },

    _markTurnDispatchAccepted(turnId, attemptId, metadata = {}) {
      if (!turnId || !attemptId) return null;
      try {
        return core.services.sessionManager.turns.markTurnInputPromoted(turnId, {
          status: "promoted",
          dispatchAttemptId: attemptId,
          acceptedAt: Date.now(),
          metadata,
        });
      } catch (error) {
        // The engine has the message by now, so a failed promotion is logged and answered with
        // null instead of failing the turn.
        log.warn("turn input promotion failed: %s", errorMessage(error));
        return null;
      }
    },

    _prepareTurnDispatch(session, state, { dispatchAttemptId }) {
      const admitted = state.admittedTurnInput;
      // A caller that brings an attempt id has claimed the row before; a second claim would be
      // refused.
      if (dispatchAttemptId) {
        state.dispatchAttemptId = dispatchAttemptId;
        return { ok: true, attemptId: dispatchAttemptId, startedAt: admitted?.dispatchStartedAt ?? null };
      }
      if (!admitted) return refuseDispatch(core, session, state, { reason: "MISSING_ADMISSION" });
      const claim = core._claimTurnDispatch(session, admitted);
      if (!claim.ok) return refuseDispatch(core, session, state, claim);
      // From here on the state must hold the claimed row and its attempt id, because
      // `_markPreSendFailure` names both when it closes the row.
      state.admittedTurnInput = claim.turn;
      state.admittedSeq = claim.turn.admittedSeq ?? state.admittedSeq;
      state.dispatchAttemptId = claim.attemptId;
      return { ok: true, attemptId: claim.attemptId, startedAt: claim.turn.dispatchStartedAt };
    },

    _markPreSendFailure({ id: sessionId }, state, reason, error) {
      const { admittedTurnInput: admitted, dispatchAttemptId } = state;
      // A rejection comes without an error; the empty text then keeps `dispatchFailureDetail` out
      // of the metadata.
      const detail = error === undefined || error === null ? "" : errorMessage(error);
      try {
        const result = core.services.sessionManager.turns.markTurnInputTerminal(
          {
            ownerScope: admitted?.ownerScope ?? "",
            sessionId,
            turnId: admitted?.turnId ?? "",
            dispatchAttemptId,
            fromStatuses: ["dispatching"],
          },
          "turn.failed",
          {
            errorCode: reason === "pre_send_throw" ? "PRE_SEND_THROW" : "PRE_SEND_REJECTED",
            metadata: {
              dispatchFailureReason: reason,
              ...(detail && { dispatchFailureDetail: detail.slice(0, MAX_DETAIL_CHARS) }),
            },
          },
        );
        if (result.turn) state.admittedTurnInput = result.turn;
        return result;
      } catch (cause) {
        log.warn(
          "pre-send terminal CAS failed: session=%s turn=%s error=%s",
          sessionId,
          admitted?.turnId,
          errorMessage(cause),
        );
        // The row couldn't be closed and may still say `dispatching`, so the outcome counts as
        // unknown.
        return { ok: false, reason: "TERMINAL_CAS_LOST", outcomeUnknown: true, turn: admitted };
      }
    },

    _invokePreparedEngineDispatch(session, state, runner, options) {
      return dispatchInGate(core, () => crossIntoEngine(core, session, state, runner, options));
    },

    _injectTurnDispatchFault(phase, facts) {
      try {
        core.services.turnDispatchFaultInjector?.(phase, facts);
      } catch (error) {
        // The code lets `isSimulatedCrash` tell this error from ordinary failures further up. The
        // error is rethrown in either case.
        if (isPlainRecord(error)) error.code = SIMULATED_CRASH;
        throw error;
      }
    },
  };
}

export const isSimulatedCrash = (error: unknown): boolean => errorCode(error) === SIMULATED_CRASH;

/**
 * For a section that hands a turn over. Refused as re-entrant, it must not run later either: its caller has given
 * the turn up by then, or has tried again.
 */
export function dispatchInGate<Result extends object>(
  core: Pick<TurnCore, "_withDispatchLinearization">,
  section: () => Result,
): Result | (Refusal & { readonly retry: true }) {
  // Normally the section has run before this turns false. If the gate was busy, the queued closure
  // finds false when it is drained and skips the section.
  let isWanted = true;
  const result = core._withDispatchLinearization(() =>
    isWanted ? section() : { ok: false as const, retry: true as const, error: "DISPATCH_LINEARIZATION_BUSY" },
  );
  isWanted = false;
  return result;
}

/**
 * One failing action must neither stop the rest of the queue nor replace the result of the action
 * that held the gate.
 */
function runDeferred(action: () => void): void {
  try {
    action();
  } catch (error) {
    log.warn("dispatch linearization callback failed: %s", errorMessage(error));
  }
}

/** The turn is not run. The conversation is free again, and the page learns what became of the message. */
function refuseDispatch(
  core: TurnCore,
  { id: sessionId }: SessionRecord,
  state: TurnState,
  claim: {
    readonly reason: string;
    readonly outcomeUnknown?: boolean;
    readonly turn?: TurnState["admittedTurnInput"];
  },
): { readonly ok: false; readonly result: Refusal } {
  // Read before `clearTurnState`, since the event and the refusal still have to name the turn.
  const { turnId } = state;
  const { reason, outcomeUnknown = false, turn } = claim;
  if (outcomeUnknown && turn) core._recordDispatchOutcomeUnknown(sessionId, turn, reason);
  clearTurnState(state);
  // A row still `admitted` gets a notice in the transcript as well as the event. With any other
  // known outcome the event alone goes out. In doubt, neither does, because
  // `_recordDispatchOutcomeUnknown` has been called instead.
  if (turn?.status === "admitted") reportNotDelivered(core, turn, reason);
  else if (!outcomeUnknown) announceNotDelivered(core, sessionId, turnId, turn?.status ?? "unknown", reason);
  const error = outcomeUnknown ? "DISPATCH_OUTCOME_UNKNOWN" : "DISPATCH_CAS_FAILED";
  return { ok: false, result: { ok: false, error, turnId, outcomeUnknown } };
}

/** Nothing in here waits: from the owner's check to the runner's answer nobody else has a say. */
function crossIntoEngine(
  core: TurnCore,
  session: SessionRecord,
  state: TurnState,
  runner: TurnRunner,
  options: TurnStartOptions,
): PreparedDispatch | Refusal {
  const { id: sessionId } = session;
  const { queueSelection } = options;
  const ownerScope = state.admittedTurnInput?.ownerScope;
  const owner = queueSelection
    ? core._revalidateQueueDispatchSelection(queueSelection)
    : ownerScope && checkOwner(core, sessionId, ownerScope);
  // Returned before the claim, so the row keeps its status. The turn state isn't cleared here;
  // that is left to the caller.
  if (owner && !owner.ok) return owner;
  const prepared = core._prepareTurnDispatch(session, state, options);
  if (!prepared.ok) return prepared.result;
  const { attemptId, startedAt } = prepared;
  const { turnId, scheduledTask, enginePayload } = state;
  // Outside the `try` on purpose of order: a throw here skips `_markPreSendFailure` and leaves the
  // row claimed, as a crash at this point would.
  core._injectTurnDispatchFault("after_dispatch_claim", { sessionId, turnId, dispatchAttemptId: attemptId });
  try {
    // Inside the `try`, so a schedule that can't note the start closes the row like a failed send,
    // and nothing is sent.
    if (scheduledTask?.runId && turnId)
      core.services.schedules.markRunStarted(scheduledTask.runId, turnId, attemptId, startedAt);
    if (!enginePayload) throw new Error("the turn has nothing to send");
    // Must be set before the send, so that the engine's payload and the row name the same attempt.
    enginePayload.attemptId = attemptId;
    if (runner.sendUserMessage(enginePayload)) return prepared;
  } catch (error) {
    const terminal = core._markPreSendFailure(session, state, "pre_send_throw", error);
    const detail = errorMessage(error);
    return { ok: false, preSendFailure: true, error: "PRE_SEND_THROW", detail, terminal, attemptId };
  }
  // Reached when the runner answers false. The row is closed at once, but ending the turn itself
  // stays with the caller, which recognises the case by `preSendFailure`.
  const terminal = core._markPreSendFailure(session, state, "pre_send_rejected");
  return { ok: false, preSendFailure: true, error: "RUNNER_REJECTED", terminal, attemptId };
}
