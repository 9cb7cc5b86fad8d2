import type { EngineModelServices } from "../models/index.ts";
import type { EngineNeighbours } from "../runtime/index.ts";
import type { runtimeLocations } from "../runtime-packs/index.ts";
import type { Service } from "../service/index.ts";
import type { SkillServices } from "../skills/index.ts";

const noEnv = () => ({});

/** What the engine asks of areas that have nothing to add yet: characters. */
export const engineNeighbours: Omit<
  EngineNeighbours,
  | keyof Service
  | keyof SkillServices
  | keyof EngineModelServices
  | `${string}RuntimeIdentity${string}`
  | `${string}ProcessJob${string}`
  | "ensureLongTaskSecret"
  | "issueTurnScopeToken"
  | keyof typeof runtimeLocations
  | "stageLargeInputText"
  | "askAboutWorkspace"
  | "resolveContextBudget"
  | "sessionSummary"
  | "getConnectorBridgeEnvSync"
  | "approveSending"
  | "hooks"
  | "usage"
  | "getPublicHookEnv"
  | "prompt"
> & {
  prompt: Pick<EngineNeighbours["prompt"], "normalizeRoleActivationContract">;
} = {
  assembleCharacterWorldsBrokerBlock: noEnv,
  characterApplicationForTrace: () => ({ status: "native" }),
  prompt: {
    normalizeRoleActivationContract: () => null,
  },
};
