import { randomBytes } from "node:crypto";
import type { EngineModelServices } from "../models/index.ts";
import type { EngineNeighbours } from "../runtime/index.ts";
import type { Service } from "../service/index.ts";
import type { SkillServices } from "../skills/index.ts";

const DEFAULT_CONTEXT_WINDOW = 120_000;
const jobSecret = randomBytes(32).toString("hex");
const nothing = () => undefined;
const noEnv = () => ({});

/** What the engine asks of areas that have nothing to add yet: tools, memory, characters, usage. */
export const engineNeighbours: Omit<
  EngineNeighbours,
  | keyof Service
  | keyof SkillServices
  | keyof EngineModelServices
  | `${string}RuntimeIdentity${string}`
  | "askAboutWorkspace"
  | "hooks"
  | "getPublicHookEnv"
  | "prompt"
> & {
  prompt: Pick<EngineNeighbours["prompt"], "normalizeRoleActivationContract">;
} = {
  getConnectorBridgeEnvSync: noEnv,
  ensureLongTaskSecret: () => jobSecret,
  ensureRuntimeNodeShim: nothing,
  runtimeBinDir: () => "",
  getRuntimePathEntries: () => [],
  getRuntimeEnvExtras: noEnv,
  bundledPacksRootCandidates: () => [],
  getEffectiveRuntimePackDir: () => "",

  assembleCharacterWorldsBrokerBlock: noEnv,
  characterApplicationForTrace: () => ({ status: "native" }),
  prompt: {
    normalizeRoleActivationContract: () => null,
  },
  stageLargeInputText: ({ text }) => ({ staged: false, text }),

  appendLargeInputProtocolGuidance: (guide) => guide,
  appendProcessJobProtocolGuidance: (guide) => guide,
  buildProcessJobTurnGuidance: () => "",
  resolveContextBudget: ({ contextWindowTokens = DEFAULT_CONTEXT_WINDOW }) => ({
    usableInputTokens: Math.floor(contextWindowTokens * 0.8),
  }),
  sessionSummary: {
    readSessionSummary: () => null,
    markSessionCompacted: nothing,
    markSessionCompactionFailed: nothing,
    writeCompactionMemoryFile: nothing,
  },
  usage: { recordModelUsage: nothing, flush: async () => null },
};
