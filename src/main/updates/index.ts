export { getUpdateSettings } from "./addresses.ts";
export { PackageUpdater } from "./package-updater.ts";
export { UpdateScheduler } from "./scheduler.ts";
export { checkForUpdates } from "./sources.ts";
export { UpdateManager } from "./update-manager.ts";
