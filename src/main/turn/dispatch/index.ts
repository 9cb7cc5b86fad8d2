export { createTurnDispatchMethods } from "./durable-dispatch.ts";
export { takeChangesLeftOver } from "./lost-turns.ts";
export { cancelTurn, isOpenTurn } from "./one-turn.ts";
export { createTurnQueueDispatchMethods } from "./queue-dispatch.ts";
export { createTurnQueueLifecycleMethods } from "./queue-lifecycle.ts";
export { createTurnQueueRecoveryMethods, sessionsWithOpenTurns } from "./queue-recovery.ts";
export { stopTurnsForQuit, untilComplete } from "./quit.ts";
export { createRunCoordinator } from "./run-coordinator.ts";
