export * from "./bundles.ts";
export * from "./edition.ts";
export * from "./engine-settings-keys.ts";
export { type BaseFolder, type HostFacts, hostFacts, setHostFacts } from "./host.ts";
export * from "./paths.ts";
export { PROJECT_ROOT } from "./project-root.ts";
export * from "./runtime-packs.ts";
