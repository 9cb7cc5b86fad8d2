import type { EngineModelServices } from "../models/index.ts";
import type { EngineNeighbours } from "../runtime/index.ts";
import type { runtimeLocations } from "../runtime-packs/index.ts";
import type { Service } from "../service/index.ts";
import type { SkillServices } from "../skills/index.ts";

const nothing = () => undefined;
const noEnv = () => ({});

/** What the engine asks of areas that have nothing to add yet: tools, characters, usage. */
export const engineNeighbours: Omit<
  EngineNeighbours,
  | keyof Service
  | keyof SkillServices
  | keyof EngineModelServices
  | `${string}RuntimeIdentity${string}`
  | `${string}ProcessJob${string}`
  | "ensureLongTaskSecret"
  | keyof typeof runtimeLocations
  | "stageLargeInputText"
  | "askAboutWorkspace"
  | "resolveContextBudget"
  | "sessionSummary"
  | "hooks"
  | "getPublicHookEnv"
  | "prompt"
> & {
  prompt: Pick<EngineNeighbours["prompt"], "normalizeRoleActivationContract">;
} = {
  getConnectorBridgeEnvSync: noEnv,

  assembleCharacterWorldsBrokerBlock: noEnv,
  characterApplicationForTrace: () => ({ status: "native" }),
  prompt: {
    normalizeRoleActivationContract: () => null,
  },

  usage: { recordModelUsage: nothing, flush: async () => null },
};
