export { EXIT_CODES, PROTOCOL_VERSION } from "../shared/control/index.ts";
export { createChildProcessTransport } from "./child-transport.ts";
export { createTovixClient, type TovixClient } from "./client.ts";
export { runtimeControlDiscoveryPath } from "./control-request.ts";
export { createDesktopRuntimeTransport } from "./desktop-transport.ts";
export type { SdkError } from "./errors.ts";
export { decodeRuntimeEventLine, encodeRuntimeEvent, normalizeRuntimeEvent } from "./events.ts";
export type * from "./types.ts";
