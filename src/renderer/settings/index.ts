export { initSettings, type Settings } from "./settings.ts";
export type { SettingsSurroundings } from "./surroundings.ts";
export { initUpdates } from "./updates/index.ts";
