export * from "./client-adapter.ts";
export { endLeftoverServers } from "./leftovers.ts";
export { parseListeningPort, serveSignature } from "./profile.ts";
export * from "./registry.ts";
export * from "./session-work.ts";
export type * from "./types.ts";
export * from "./warm-up.ts";
