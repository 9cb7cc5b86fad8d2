/*
 * Stands in for the services that the environment builder is given, so that a test replaces just
 * those it is about; the mail account, the fixed secret and the real settings loader are the
 * answers that are not empty.
 */
import { loadSettingsEnv } from "../../config/index.ts";
import type { EngineConfigServices } from "./types.ts";

/** Neighbours that have nothing to add. */
export const engineConfigServices: EngineConfigServices = {
  getCurrentOrganizationId: () => "",
  getConnectorBridgeEnvSync: () => ({}),
  hasMailAccount: () => true,
  ensureLongTaskSecret: () => "scope-secret",
  resolveTovixEnv: loadSettingsEnv,
  ensureRuntimeNodeShim: () => undefined,
  runtimeBinDir: () => "",
  ensureGitLauncher: () => "",
  ensureZipLauncher: () => undefined,
  getRuntimePathEntries: () => [],
  getRuntimePythonPaths: () => [],
  getRuntimeEnvExtras: () => ({}),
  bundledPacksRootCandidates: () => [],
  getSearchSpawnEnv: () => ({}),
  getMediaProviderSpawnEnv: () => ({}),
};
