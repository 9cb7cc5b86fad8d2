export * from "./display-files.ts";
export { createEngineHost, type EngineHost, type EngineHostOptions } from "./engine-host.ts";
export { isSessionBusy } from "./runner-change.ts";

export type * from "./types.ts";
