export { type Capabilities, createCapabilities } from "./capabilities.ts";
export { BASE_CAPABILITIES } from "./context-text.ts";
export type { CapabilityReadinessPlan, CapabilityServices, SkillCapabilityNode } from "./types.ts";
