import { errorMessage, getLogger } from "../base/index.ts";
import { sessionsWithOpenTurns, stopTurnsForQuit } from "./dispatch/index.ts";
import { createTurnRuntimeEventRouter, createTurnStateMethods } from "./events/index.ts";
import {
  factsOf,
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
} from "./model/index.ts";

/**
 * What the folders of this area bring. A set of methods keeps the core and reads it when one of them is called:
 * while it is made, the core is still empty.
 */
export interface TurnParts {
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

const log = getLogger("turn-orchestrator");

export function createTurnOrchestrator(services: TurnServices, parts: TurnParts): TurnOrchestrator {
  const core = {} as TurnCore;
  Object.assign(core, createMethods(core, parts), createFields(core, services, parts));
  const sessionIds = services.sessionManager.iterateSessions().map(({ id }) => id);
  // Puts waiting messages back without starting them: the caller does that once everything else is ready.
  for (const sessionId of sessionsWithOpenTurns(core)) core.restorePendingTurns(sessionId);
  queueMicrotask(() => void resumeParentTasks(core, sessionIds));
  const stuckPhaseGuard = parts.startStuckPhaseGuard(core);
  return Object.assign(core, {
    close() {
      clearInterval(stuckPhaseGuard);
      for (const timer of core.dispatchRetryTimers.values()) clearTimeout(timer);
      core.dispatchRetryTimers.clear();
      return stopTurnsForQuit(core);
    },
  });
}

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
  const { eventBus, tasks, context } = services;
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
      factsOfTurn: (sessionId) => factsOf(core._state(sessionId)),
      emitEngineNotice: (sessionId, notice) => core._emitEngineNotice(sessionId, notice),
      onEngineError: (...failure) => core._noteSubagentEngineError(...failure),
    }),
    taskRunRuntime: tasks.createTaskRunRuntime({
      factsOfTurn: (sessionId) => factsOf(core._state(sessionId)),
      emitEvent: (sessionId, event) => eventBus.emit(sessionId, event),
    }),
    externalCommandRuntime: createExternalCommands(core, services),
    contextCompactionRuntime: context.createContextCompactionRuntime({
      emit: (...event) => core._emit(...event),
    }),
  };
}

function createExternalCommands(core: TurnCore, { externalCommands, sessionManager }: TurnServices) {
  return externalCommands.createExternalCommandRuntime({
    findSession: (sessionId) => sessionManager.findById(sessionId),
    factsOfTurn: (sessionId) => factsOf(core._state(sessionId)),
    isFree(sessionId) {
      const { phase, startInFlight, queue } = core._state(sessionId);
      return phase === "idle" && !startInFlight && queue.length === 0;
    },
    enqueue: (sessionId, item) => void core._state(sessionId).queue.push(item),
    createQueueId: newQueueId,
    buildQueueOptions: queueDispatchOptions,
    lookupDurableExternalIdentity: (sessionId, identity) =>
      sessionManager.turns.findTurnInputByExternalIdentity(sessionId, identity),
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
    dispatchNext: (sessionId) => void core._dispatchNext(sessionId),
  });
}

async function resumeParentTasks(core: TurnCore, sessionIds: readonly string[]): Promise<void> {
  try {
    await core._resumePendingParentClosures(sessionIds);
  } catch (error) {
    log.warn("unfinished parent tasks not resumed: %s", errorMessage(error));
  }
}
