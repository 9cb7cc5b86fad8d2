import type { TaskServices } from "../turn/index.ts";

const nothing = () => undefined;
const none = () => null;
const NO_TASK = { taskRun: null, taskCore: null, taskAdmission: null, contextSnapshot: null, subagents: [] };

/** Every message is plain conversation: no task is made of it, followed or continued. */
export const tasks: TaskServices = {
  taskOfTurn: () => NO_TASK,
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
  bindTurnAdmission: nothing,
  captureAndPersistTaskCore: () => ({ ok: true, taskCore: null }),
  trustedSourceTaskCore: none,
  completeShortTurnLifecycle: nothing,
  persistTerminalTaskResult: () => false,
  markTerminalTaskResultDelivered: nothing,
};
