import { randomBytes } from "node:crypto";
import type { EngineNeighbours } from "../runtime/index.ts";

const DEFAULT_CONTEXT_WINDOW = 120_000;
const jobSecret = randomBytes(32).toString("hex");
const nothing = () => undefined;
const noEnv = () => ({});

/** What the engine asks of areas that have nothing to add yet: settings, tools, memory, characters, usage. */
export const engineNeighbours: Omit<EngineNeighbours, "askAboutWorkspace" | "prompt"> & {
  prompt: Pick<EngineNeighbours["prompt"], "normalizeRoleActivationContract">;
} = {
  getRemoteRuntimeEnvSync: noEnv,
  getActivePresetEnv: noEnv,
  getUserApiEnv: noEnv,
  classifyModelRoute: (env) => ({
    route: "direct",
    isGateway: false,
    provider: "",
    model: env.TOVIX_MODEL ?? "",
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
  getActiveModelConnectionStatus: (env) =>
    env.TOVIX_API_BASE_URL && env.TOVIX_API_KEY && env.TOVIX_MODEL
      ? { ok: true }
      : { ok: false, error: "NO_API_KEY" },
  runtimeModelPool: () => [],
  refreshModelExecution: (execution) => execution,
  hasRemoteModelCatalogSync: () => false,
  refreshClientBootstrap: async () => null,
  registerDevice: async () => null,
  refreshRemoteConfig: async () => ({ ok: false, error: "NO_SERVICE_URL" }),

  getConnectorBridgeEnvSync: noEnv,
  ensureLongTaskSecret: () => jobSecret,
  ensureRuntimeNodeShim: nothing,
  runtimeBinDir: () => "",
  getRuntimePathEntries: () => [],
  getRuntimeEnvExtras: noEnv,
  bundledPacksRootCandidates: () => [],
  getEffectiveRuntimePackDir: () => "",
  getSearchSpawnEnv: noEnv,
  getMediaProviderSpawnEnv: noEnv,
  getDisallowedTools: () => ["WebSearch", "WebFetch"],
  resolveSessionSkillIds: () => [],

  buildOpencodeRuntimeIdentityConfig: () => null,
  grantOpencodeRuntimeIdentity: nothing,
  revokeOpencodeRuntimeIdentity: nothing,
  assembleCharacterWorldsBrokerBlock: noEnv,
  characterApplicationForTrace: () => ({ status: "native" }),
  prompt: {
    normalizeRoleActivationContract: () => null,
  },
  activePresetFilePartMimes: () => [],
  stageLargeInputText: ({ text }) => ({ staged: false, text }),

  appendLargeInputProtocolGuidance: (guide) => guide,
  appendProcessJobProtocolGuidance: (guide) => guide,
  buildProcessJobTurnGuidance: () => "",
  writeSessionAgentGuide: () => "",
  resolveContextBudget: ({ contextWindowTokens = DEFAULT_CONTEXT_WINDOW }) => ({
    usableInputTokens: Math.floor(contextWindowTokens * 0.8),
  }),
  sessionSummary: {
    readSessionSummary: () => null,
    markSessionCompacted: nothing,
    markSessionCompactionFailed: nothing,
    writeCompactionMemoryFile: nothing,
  },
  observePublicHook: nothing,
  usage: { recordModelUsage: nothing, flush: async () => null },
};
