export { allowImageFileParts } from "./model-route.ts";
export { refuseKnownTurn } from "./open-turn.ts";
export { textForEmptyEngineSession } from "./rehydration.ts";
export {
  cancelTurnStart,
  guardLocalAssistantTurn,
  guardTurnStart,
} from "./start-guard.ts";
export { engineTextOfUser } from "./starting-turn.ts";
export { startStuckPhaseGuard } from "./stuck-phase-sweeper.ts";
export { friendlyStartFailureDetail, startFailureParams } from "./stuck-turn.ts";
export { createTurnStartMethods } from "./turn-start.ts";
export { isWorkspaceVersionBusy } from "./workspace-versions.ts";
