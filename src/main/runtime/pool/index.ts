export { readProbeText } from "./guidance.ts";
export * from "./live-config.ts";
export { SessionRunnerPool } from "./pool.ts";
export type * from "./types.ts";
