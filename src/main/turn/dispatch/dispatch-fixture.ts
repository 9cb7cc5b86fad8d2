/*
 * Runs the real queue and dispatch methods of a turn core over the session manager of
 * `SessionsFixture`, with mocks for the runner, the schedules and the workspace. A test launches a
 * bench, queues texts and lets `_dispatchNext` or a direct call carry them to the mocked `send`;
 * then it reads `sent`, the events and the ledger rows. Bench, core and runner share the same
 * objects, so a test steers a start by changing `runner.busy`, `canStartRun` or `refusals`.
 * `finish` ends the running turn and lets the next dispatch go ahead.
 */
import { type Mock, vi } from "vitest";
import { SessionsFixture } from "../../sessions/sessions-fixture.ts";
import { createQueueRecoveryEnvelope, type TurnInput } from "../../store/turn-inputs/index.ts";
import {
  beginTurnState,
  clearTurnState,
  type EnginePayload,
  newQueueId,
  newTurnId,
  type QueueItem,
  queueDispatchOptions,
  type SendOptions,
  type TurnCore,
  type TurnRunner,
  type TurnServices,
  type TurnStartRefusal,
} from "../model/index.ts";
import { turnCoreFixture } from "../turn-core-fixture.ts";
import {
  createRunCoordinator,
  createTurnDispatchMethods,
  createTurnQueueDispatchMethods,
  createTurnQueueLifecycleMethods,
  createTurnQueueRecoveryMethods,
} from "./index.ts";

/** One run of the application: the real ledger and queue, with a start and an end that do only what counts here. */
export interface DispatchBench {
  readonly core: TurnCore;
  readonly sessionId: string;
  /** Texts in the order in which the engine got them. */
  readonly sent: string[];
  readonly events: ReturnType<typeof turnCoreFixture>["events"];
  /**
   * `isBusy` reads this flag at each call, so a test may flip it at any moment. The fixture itself
   * doesn't set it to true; `terminateSession` puts it back to false.
   */
  readonly runner: { busy: boolean; readonly send: Mock<(payload: EnginePayload) => boolean> };
  /** What the next starts answer before they take a turn. */
  readonly refusals: TurnStartRefusal[];
  readonly terminateSession: Mock;
  canStartRun: boolean;
  queue(text: string, options?: SendOptions): QueueItem;
  row(item: QueueItem): TurnInput | null;
  /** The engine is done with the running turn. */
  finish(): Promise<void>;
  types(): string[];
}

export class DispatchFixture extends SessionsFixture {
  /** Called again, it is the next start of the application over the same data, after a hard kill. */
  launch(services: Partial<TurnServices> = {}): DispatchBench {
    const sessionManager = super.start();
    // Data that an earlier launch left has a session already, and taking it keeps the rows queued
    // there within reach. Empty data gets a new one.
    const sessionId = (sessionManager.iterateSessions()[0] ?? sessionManager.create("p")).id;
    const sent: string[] = [];
    const refusals: TurnStartRefusal[] = [];
    // `push` returns the new length, at least 1, so the runner accepts a message unless a test
    // overrides the mock.
    const send = vi.fn(({ text }: EnginePayload) => sent.push(text) > 0);
    const runner = { busy: false, send };
    const terminateSession = vi.fn(() => {
      runner.busy = false;
    });
    const asRunner = {
      isBusy: () => runner.busy,
      hasClockGoneBack: () => false,
      isAlive: () => true,
      finishWithoutDelay: () => false,
      interrupt: () => undefined,
      sendUserMessage: send,
    } as unknown as TurnRunner;
    const { core, events } = turnCoreFixture({
      services: {
        sessionManager: sessionManager as never,
        runnerPool: { get: () => asRunner, terminateSession },
        // Does nothing by default. `services` is spread last, so a test can pass an injector that
        // throws.
        turnDispatchFaultInjector: () => undefined,
        workspace: { getDiffsForTurn: () => [] } as never,
        schedules: {
          // Looks `bench` up when it is called, because the constant is assigned further down.
          canStartRun: () => bench.canStartRun,
          markRunStarted: () => true,
          tasksChangedFor: () => [],
        },
        ...services,
      },
      core: {
        runCoordinator: createRunCoordinator(),
        transcriptStore: {
          commitUserMessage: (id: string, { text, turnId }: { text: string; turnId: string }) =>
            sessionManager.pushMessageTo(id, "user", text, null, { turnId }),
        } as never,
      },
    });
    // Later spreads win, so the short start and end must stay last to replace methods of the same
    // name.
    Object.assign(core, {
      ...createTurnDispatchMethods(core),
      ...createTurnQueueDispatchMethods(core),
      ...createTurnQueueRecoveryMethods(core),
      ...createTurnQueueLifecycleMethods(core),
      ...startAndEnd(core, refusals, asRunner),
    });
    const bench: DispatchBench = {
      core,
      sessionId,
      sent,
      events,
      runner,
      refusals,
      terminateSession,
      canStartRun: true,
      queue: (text, options = {}) => queueMessage(core, sessionId, text, options),
      // Reads the ledger anew at each call, whereas `admittedTurnInput` on the item may hold an
      // older state of the row.
      row: ({ admittedTurnInput }) =>
        sessionManager.turns.getTurnInputByTurnId(sessionId, admittedTurnInput?.turnId ?? ""),
      finish: async () => {
        await core._finalize(sessionId, "turn.completed");
        core._afterTurnFinalized(sessionId);
        // `_afterTurnFinalized` doesn't wait for the dispatch that it begins. Advancing by 0 ms
        // lets pending promises and due timers run, which needs vitest's fake timers.
        await vi.advanceTimersByTimeAsync(0);
      },
      types: () => events.map(({ type }) => type),
    };
    return bench;
  }
}

function queueMessage(core: TurnCore, sessionId: string, text: string, options: SendOptions): QueueItem {
  const { queue } = core._state(sessionId);
  const dispatch = queueDispatchOptions(options);
  const item: QueueItem = { id: newQueueId(), text, files: [], displayFiles: [], options: dispatch };
  // Neither goes into the recovery envelope; `repeatedTurnId` is handed to the admission instead.
  const { sourceTaskCore: _, repeatedTurnId, ...stored } = dispatch;
  const admission = core.services.sessionManager.turns.admitQueuedTurnInput(
    sessionId,
    { turnId: newTurnId(), delivery: "queue", userText: text, repeatedTurnId },
    createQueueRecoveryEnvelope({ item, options: JSON.parse(JSON.stringify(stored)) }),
  );
  // The item joins the queue after the ledger has taken it, so a failed admission leaves no item
  // without a row.
  if (!admission?.ok) throw new Error(admission?.error);
  item.admittedTurnInput = admission.turn;
  queue.push(item);
  return item;
}

function startAndEnd(core: TurnCore, refusals: TurnStartRefusal[], runner: TurnRunner): Partial<TurnCore> {
  return {
    _afterTurnFinalized: (sessionId) => void core._dispatchNext(sessionId),
    _completeQueuedScheduledRun: () => undefined,
    async _startTurn(session, text, _files, options) {
      // Every start waits for something before it takes its turn.
      await Promise.resolve();
      const state = core._state(session.id);
      // Checked after the wait, since the start may be cancelled during it.
      if (state.startInFlight?.cancelled) return { ok: false, error: "TURN_START_ABORTED", cancelled: true };
      // Taken one by one from the front, before the turn begins, so a refused start claims no row.
      const refusal = refusals.shift();
      if (refusal) return refusal;
      const turnId = options.admittedTurnInput?.turnId ?? newTurnId();
      beginTurnState(state, { turnId, options, modelRoute: null });
      state.admittedTurnInput = options.admittedTurnInput ?? null;
      state.enginePayload = { text } as EnginePayload;
      const dispatch = core._invokePreparedEngineDispatch(session, state, runner, options);
      if (!dispatch.ok) {
        // After a failed send the turn still needs its end event. The other refusals come before
        // the send, so clearing the state is enough.
        if ("preSendFailure" in dispatch) await core._finalize(session.id, "turn.failed");
        else clearTurnState(state);
        return dispatch;
      }
      state.phase = "running";
      const facts = { sessionId: session.id, turnId, dispatchAttemptId: dispatch.attemptId };
      // An injector that throws here stops the start after the engine has the message but before
      // the row is promoted.
      core._injectTurnDispatchFault("after_engine_accept", facts);
      core._markTurnDispatchAccepted(turnId, dispatch.attemptId);
      return { ok: true, turnId, userCommitted: null };
    },
    async _finalize(sessionId, type, payload = {}) {
      const state = core._state(sessionId);
      const { turnId, admittedTurnInput, dispatchAttemptId } = state;
      if (!turnId) return;
      // A claimed turn is ended from `dispatching` or `promoted`, an unclaimed one from
      // `admitted`. The result isn't read, so the event goes out even if the row had its end
      // before, as after a failed send.
      core.services.sessionManager.turns.markTurnInputTerminal(
        {
          ownerScope: admittedTurnInput?.ownerScope ?? "",
          sessionId,
          turnId,
          dispatchAttemptId,
          fromStatuses: dispatchAttemptId ? ["dispatching", "promoted"] : ["admitted"],
        },
        type,
      );
      state.terminalEmitted = true;
      core._emit(sessionId, type, payload);
      clearTurnState(state);
    },
  };
}
