export { isTerminalType } from "./event-types.ts";
export { hasPendingUserBlocks } from "./handlers/user-requests.ts";
export * from "./progress-notices.ts";
export * from "./runtime-event-bus.ts";
export { createTurnRuntimeEventRouter } from "./runtime-event-router.ts";
export * from "./runtime-event-schema.ts";
export { createTurnStateMethods } from "./turn-state-methods.ts";
