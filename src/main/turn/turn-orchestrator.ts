/*
 * Puts the turn core together from services and parts, and adds the way to shut it down. The parts
 * all close over one `core` object that is empty at first and is filled in place, so they reach
 * each other through it at call time. After that, leftover workspace changes are taken up, waiting
 * messages are restored and the guard timer starts. The callbacks given to the task, context and
 * command runtimes lead back into the same core.
 */
import { sessionsWithOpenTurns, stopTurnsForQuit, takeChangesLeftOver } from "./dispatch/index.ts";
import { isOpenTurn } from "./dispatch/one-turn.ts";
import { createTurnRuntimeEventRouter, createTurnStateMethods } from "./events/index.ts";
import { workspaceFolderOf } from "./finish/archive/workspace-folder.ts";
import {
  isConversationFree,
  type LocalTurnMethods,
  newQueueId,
  queueDispatchOptions,
  type RunCoordinator,
  type Transcript,
  type TurnAdmissionMethods,
  type TurnArchiving,
  type TurnCore,
  type TurnCoreFields,
  type TurnDispatchMethods,
  type TurnFinishMethods,
  type TurnMethods,
  type TurnQueueDispatchMethods,
  type TurnQueueLifecycleMethods,
  type TurnQueueRecoveryMethods,
  type TurnRecoveryMethods,
  type TurnServices,
  type TurnStartMethods,
  type TurnSteerMethods,
  taskTurnOf,
} from "./model/index.ts";
import { parentClosureHost } from "./recovery/index.ts";

/**
 * What the folders of this area bring. A set of methods keeps the core and reads it when one of them is called:
 * while it is made, the core is still empty.
 */
export interface TurnParts {
  /**
   * This one and the next two get no core, so they can't reach live turn state through it.
   */
  createTranscriptStore(services: TurnServices): Transcript;
  createTurnArchive(services: TurnServices): TurnArchiving;
  createRunCoordinator(): RunCoordinator;
  createTurnStartMethods(core: TurnCore): TurnStartMethods;
  createTurnAdmissionMethods(core: TurnCore): TurnAdmissionMethods;
  createLocalTurnMethods(core: TurnCore): LocalTurnMethods;
  createTurnSteerMethods(core: TurnCore): TurnSteerMethods;
  createTurnDispatchMethods(core: TurnCore): TurnDispatchMethods;
  createTurnQueueDispatchMethods(core: TurnCore): TurnQueueDispatchMethods;
  createTurnQueueRecoveryMethods(core: TurnCore): TurnQueueRecoveryMethods;
  createTurnQueueLifecycleMethods(core: TurnCore): TurnQueueLifecycleMethods;
  createTurnRecoveryMethods(core: TurnCore): TurnRecoveryMethods;
  createTurnFinishMethods(core: TurnCore): TurnFinishMethods;
  /** Frees conversations whose turn hangs at its start or end. */
  startStuckPhaseGuard(core: TurnCore): NodeJS.Timeout;
}

/** The one object that owns the live turn of every conversation. */
export interface TurnOrchestrator extends TurnCore {
  /** Ends open turns as stopped and starts no more. Engine and database must be there until it settles. */
  close(): Promise<void>;
}

export function createTurnOrchestrator(services: TurnServices, parts: TurnParts): TurnOrchestrator {
  // Parts hold on to this very object, so it must be filled and never replaced. Both arguments
  // below are built before anything is assigned: a factory that called `core._state` while being
  // made would find undefined.
  const core = {} as TurnCore;
  Object.assign(core, createMethods(core, parts), createFields(core, services, parts));
  // Needs the filled core, so it can't move above the assignment.
  takeChangesLeftOver(core);
  // Puts waiting messages back without starting them: the caller does that once everything else is ready.
  for (const sessionId of sessionsWithOpenTurns(core)) core.restorePendingTurns(sessionId);
  const stuckPhaseGuard = parts.startStuckPhaseGuard(core);
  // Adds `close` to the same object and returns it, so the parts and the caller share one core.
  return Object.assign(core, {
    close() {
      // Timers go first: otherwise the guard or a dispatch retry could still fire while the open
      // turns are being stopped.
      clearInterval(stuckPhaseGuard);
      core.parentClosures.close();
      for (const timer of core.dispatchRetryTimers.values()) clearTimeout(timer);
      // `clearTimeout` leaves the map entries in place, so they are removed here.
      core.dispatchRetryTimers.clear();
      return stopTurnsForQuit(core);
    },
  });
}

/**
 * Spreads the sets into one object. If two sets had a method of the same name, the later one would
 * silently win.
 */
function createMethods(core: TurnCore, parts: TurnParts): TurnMethods {
  return {
    ...createTurnStateMethods(core),
    ...parts.createTurnStartMethods(core),
    ...parts.createTurnAdmissionMethods(core),
    ...parts.createLocalTurnMethods(core),
    ...parts.createTurnSteerMethods(core),
    ...parts.createTurnDispatchMethods(core),
    ...parts.createTurnQueueDispatchMethods(core),
    ...parts.createTurnQueueRecoveryMethods(core),
    ...parts.createTurnQueueLifecycleMethods(core),
    ...parts.createTurnRecoveryMethods(core),
    ...parts.createTurnFinishMethods(core),
  };
}

function createFields(core: TurnCore, services: TurnServices, parts: TurnParts): TurnCoreFields {
  const { tasks, context } = services;
  // Looks the state up at each call, so the runtimes see the turn that is open then and not one
  // from when they were made.
  const turnOf = (sessionId: string) => taskTurnOf(core._state(sessionId));
  return {
    services,
    transcriptStore: parts.createTranscriptStore(services),
    turnArchive: parts.createTurnArchive(services),
    states: new Map(),
    runCoordinator: parts.createRunCoordinator(),
    runtimeEventRouter: createTurnRuntimeEventRouter(core),
    dispatchRetryTimers: new Map(),
    dispatchInFlight: new Map(),
    principalEpoch: 0,
    isClosed: false,
    dispatchLinearizationGate: { active: false, pending: [] },
    recoveredQueueSessions: new Set(),
    subagentRuntime: tasks.createSubagentRuntimeProjection({
      turnOf,
      // Wrapped in arrow functions because `core._emit` and its neighbours don't exist yet at this
      // point. Passing them directly would hand over undefined.
      emitSubagent: (sessionId, subagent) => core._emit(sessionId, "subagent.event", { subagent }),
      emitEngineNotice: (sessionId, notice) => core._emitEngineNotice(sessionId, notice),
      onEngineError: (...failure) => core._noteSubagentEngineError(...failure),
    }),
    taskRunRuntime: tasks.createTaskRunRuntime(turnOf, (sessionId) => workspaceFolderOf(services, sessionId)),
    parentClosures: tasks.createParentClosureRecoveryRuntime(parentClosureHost(core)),
    externalCommandRuntime: createExternalCommands(core, services),
    contextCompactionRuntime: context.createContextCompactionRuntime({
      emitDecision: (sessionId, decision) =>
        core._emit(sessionId, "context.compactionDecision", decision, { turnId: null }),
      // With an open turn the notice belongs to that turn. Without one it goes to the conversation
      // with a null `turnId`, and if no state is loaded it is dropped.
      emitNotice(sessionId, notice) {
        const state = core.states.get(sessionId);
        if (state?.turnId) core._emitEngineNotice(sessionId, notice);
        else if (state) core._emit(sessionId, "engine.notice", { notice }, { turnId: null });
      },
      findRunner: (sessionId) => services.runnerPool.get(sessionId),
      isAtRest(sessionId) {
        // Read from the map because `core._state` would create a state for a conversation that has
        // none.
        const state = core.states.get(sessionId);
        // An unloaded conversation doesn't count as at rest, nor does one with a single message in
        // its queue, even if no turn is open.
        return !core.isClosed && state !== undefined && isConversationFree(state) && state.queue.length === 0;
      },
    }),
  };
}

/**
 * Lets external commands use the same queue as the user's messages. The runtime gets separate
 * callbacks for adding an item to the live queue, admitting it, announcing the queue and
 * dispatching, so the order of these steps lies with the runtime.
 */
function createExternalCommands(core: TurnCore, { externalCommands, sessionManager }: TurnServices) {
  return externalCommands.createExternalCommandRuntime({
    findSession: (sessionId) => sessionManager.findById(sessionId),
    // Changes only the queue in memory. Admission and the queue event have callbacks of their own
    // below.
    enqueue: (sessionId, item) => void core._state(sessionId).queue.push(item),
    createQueueId: newQueueId,
    buildQueueOptions: queueDispatchOptions,
    // Finds a turn input already stored under the same external identity, which the live queue
    // alone could not show.
    lookupDurableExternalIdentity: (identity) =>
      sessionManager.turns.findTurnInputByExternalIdentity(identity),
    // The metadata marks the input as queued and external. `commandId` becomes null when the
    // item's options hold no external command.
    admitQueueItem: (session, item) =>
      core._admitQueuedTurn(session, item, {
        delivery: "queue",
        metadata: {
          fromQueue: true,
          externalCommand: true,
          commandId: item.options.externalCommand?.commandId ?? null,
        },
      }),
    emitQueue: (sessionId) => core._emitQueue(sessionId),
    // Not awaited: the runtime gets control back before the dispatch has finished.
    dispatchNext: (sessionId) => void core._dispatchNext(sessionId),
    isOpenTurn: (sessionId, turnId) => isOpenTurn(core, sessionId, turnId),
  });
}
