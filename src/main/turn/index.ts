export { RuntimeEventBus } from "./events/index.ts";
export { createTurnResultBuilder } from "./finish/index.ts";
export type * from "./model/index.ts";
export { createTurns, type Turns } from "./turns.ts";
