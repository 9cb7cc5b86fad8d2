export * from "./client-adapter.ts";
export * from "./leftovers.ts";
export * from "./profile.ts";
export * from "./registry.ts";
export * from "./session-work.ts";
export type * from "./types.ts";
export * from "./warm-up.ts";
