export * from "./display-files.ts";
export { createEngineHost, type EngineHost, type EngineHostOptions } from "./engine-host.ts";
export { anyRunnerBusy, isSessionBusy, type RunnerChangeOptions } from "./runner-change.ts";
export { checkSendDiskSpace, SEND_MIN_FREE_BYTES, type SendBlocker } from "./send-blocker.ts";
export type * from "./types.ts";
