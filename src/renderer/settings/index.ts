export { initRuntimePackProgress } from "./runtime-pack-progress.ts";
export { initSettings, type Settings } from "./settings.ts";
export type { SettingsSurroundings } from "./surroundings.ts";
export { initUpdateSettings } from "./updates/index.ts";
