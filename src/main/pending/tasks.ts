import type { TaskServices } from "../turn/index.ts";

const nothing = () => undefined;
const none = () => null;

/** Every message is plain conversation: no task is made of it, followed or continued. */
export const tasks: TaskServices = {
  createTaskRunRuntime: () => ({
    begin: none,
    complete: none,
    markProgress: none,
    markAwaitingUser: none,
    addEvidence: none,
    updatePlanFromTodos: none,
    updateLivenessFromNotice: none,
  }),
  createSubagentRuntimeProjection: () => ({
    scheduleWatch: nothing,
    clearWatch: nothing,
    clearAllWatches: nothing,
    emitDoneNotice: nothing,
    syncFromTool: none,
    applyEvent: none,
  }),
  createParentClosureRecoveryRuntime: () => ({
    maybeParentClosureRecovery: async () => ({ attempted: false }),
    prepareParentClosureRecovery: nothing,
    resumePendingParentClosures: async () => undefined,
    resumePendingParentClosuresForSessions: async () => undefined,
  }),
  buildTaskContract: () => ({ active: false, taskType: "chat" }),
  applyToolTurnContractRefinement: none,
  withTaskContractPrefix: (text) => text,
  compactIntentContract: (contract) => ({ ...contract }),
  compactTaskRun: none,
  taskContractEventPayload: none,
  shouldBeginTaskRunAtTurnStart: () => false,
  buildTaskToolEvidence: () => ({}),
  buildSubagentIsolationHint: () => "",
  buildSubagentTelemetry: none,
  localIdentityAssistantResponse: () => "",
  bindTurnAdmission: (_core, _session, state, admitted) => {
    state.admittedTurnInput = admitted;
    state.admittedSeq = admitted.admittedSeq;
    state.lifecycleTaskId = admitted.turnId;
  },
  captureAndPersistTaskCore: () => ({ ok: true, taskCore: null }),
  trustedSourceTaskCore: none,
  completeShortTurnLifecycle: nothing,
  persistTerminalTaskResult: () => false,
  markTerminalTaskResultDelivered: nothing,
};
