export * from "./client-adapter.ts";
export { DiscardedEngineSessions } from "./discarded-sessions.ts";
export { endPacking } from "./engine-database.ts";
export { endLeftoverServers, endOfRunAt, giveSignsOfLife } from "./leftovers.ts";

export * from "./registry.ts";
export { canCopySessionsIn } from "./session-folders.ts";
export * from "./session-work.ts";
export type * from "./types.ts";
export * from "./warm-up.ts";
