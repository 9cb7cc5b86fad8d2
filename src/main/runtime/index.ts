export * from "./commands.ts";
export * from "./events/index.ts";
export * from "./policy/index.ts";
export type { ModelExecution } from "./pool/index.ts";
export * from "./prompt/index.ts";
export * from "./provision/index.ts";
export * from "./runner/index.ts";
export * from "./server/index.ts";
export * from "./view/index.ts";
