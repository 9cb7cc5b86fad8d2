export * from "./commands.ts";
export { listEnginesPublic, setEngine } from "./config/index.ts";
export * from "./events/index.ts";
export * from "./policy/index.ts";
export * from "./prompt/index.ts";
export * from "./provision/index.ts";
export * from "./runner/index.ts";
export * from "./server/index.ts";
export * from "./view/index.ts";
