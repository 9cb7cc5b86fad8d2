export * from "./bundled-registry.ts";
export * from "./capability-contract.ts";
export * from "./entry.ts";
export * from "./presets.ts";
export * from "./registry.ts";
export * from "./revisions.ts";
