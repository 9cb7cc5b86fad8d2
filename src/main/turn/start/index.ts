export {
  allowImageFileParts,
  modelRouteFailure,
  refreshModelExecution,
  resolveTurnModel,
  routeMetadata,
  routeTrace,
  runtimeModelPool,
} from "./model-route.ts";
export { refuseKnownTurn } from "./open-turn.ts";
export {
  cancelTurnStart,
  guardLocalAssistantTurn,
  guardTurnStart,
  isCurrentTurnStart,
  isTurnStartCancelled,
  startCancellationResult,
} from "./start-guard.ts";
export { engineTextOfUser } from "./starting-turn.ts";
export { type StuckPhaseLimits, startStuckPhaseGuard } from "./stuck-phase-sweeper.ts";
export { friendlyStartFailureDetail, type RecoveryRequest, recoverStuckTurn } from "./stuck-turn.ts";
export { createTurnStartMethods } from "./turn-start.ts";
