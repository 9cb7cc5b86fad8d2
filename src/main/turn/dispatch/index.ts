export { createTurnDispatchMethods } from "./durable-dispatch.ts";
export { createTurnQueueDispatchMethods } from "./queue-dispatch.ts";
export { createTurnQueueLifecycleMethods } from "./queue-lifecycle.ts";
export { createTurnQueueRecoveryMethods } from "./queue-recovery.ts";
export { createRunCoordinator } from "./run-coordinator.ts";
