export { initSettings, type Settings } from "./settings.ts";
export type { SettingsSurroundings } from "./surroundings.ts";
export { initUpdateSettings } from "./updates/index.ts";
