export { announce, discoveryPath } from "./discovery.ts";
export { type ControlServer, createAgentRuntimeControlServer } from "./server.ts";
export type { ControlContext } from "./types.ts";
