export { listWorkspaceApps } from "./catalog.ts";
export { installWorkspaceApp } from "./install.ts";
export { openInstalledApp, uninstallApp } from "./installed-workspaces.ts";
export type { AppNeighbours } from "./neighbours.ts";
export { renewBuiltPrograms } from "./renew-programs.ts";
export { readWorkspaceAppRuntime } from "./runtime.ts";
export { packShippedApps } from "./shipped-apps.ts";
