import type { EngineConfigServices } from "./types.ts";

/** Neighbours that have nothing to add. */
export const engineConfigServices: EngineConfigServices = {
  classifyModelRoute: () => ({
    route: "direct",
    isGateway: false,
    provider: "",
    model: "",
    protocol: "",
    baseUrl: "",
    baseHost: "",
    basePath: "",
    baseUrlRelative: false,
    keyKind: "configured-secret",
    markers: [],
    warnings: [],
  }),
  getCurrentOrganizationId: () => "",
  getConnectorBridgeEnvSync: () => ({}),
  ensureLongTaskSecret: () => "scope-secret",
  getRemoteRuntimeEnvSync: () => ({}),
  getActivePresetEnv: () => ({}),
  getUserApiEnv: () => ({}),
  ensureRuntimeNodeShim: () => undefined,
  runtimeBinDir: () => "",
  getRuntimePathEntries: () => [],
  getRuntimeEnvExtras: () => ({}),
  bundledPacksRootCandidates: () => [],
  getSearchSpawnEnv: () => ({}),
  getMediaProviderSpawnEnv: () => ({}),
};
