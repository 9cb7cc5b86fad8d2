export {
  assertRuntimePayload,
  createRuntimeEvent,
  type EventObserver,
  isTerminalEvent,
  RUNTIME_EVENT_SCHEMA_VERSION,
  RuntimeEventBus,
  type RuntimeEventBusOptions,
} from "./events/index.ts";
export { createTurnResultBuilder } from "./finish/index.ts";
export type * from "./model/index.ts";
export { createTurnOrchestrator, type TurnOrchestrator, type TurnParts } from "./turn-orchestrator.ts";
export { turnParts } from "./turn-parts.ts";
