import type { EngineLimits } from "../../../shared/records/index.ts";
import type { EngineModelServices, ModelExecution, PoolModel } from "../../models/index.ts";
import type { ConversationClaims, RuntimeIdentityConfig } from "../../runtime-identity/index.ts";
import type { EngineConfigServices } from "../config/index.ts";
import type { WorkspaceReview } from "../policy/index.ts";
import type { PreparedTurn, RunnerCollaborators } from "../runner/index.ts";
import type { FindSecrets } from "../server/index.ts";
import type { EngineSessionViewServices } from "../view/index.ts";

/** What holds for a conversation at the moment in which its runner is made ready. */
export interface RunnerExtraOptions {
  /** Without one the global mode counts. */
  readonly permissionMode?: string;
  /** Without one the conversation runs on the active model. */
  readonly modelExecution?: ModelExecution | null;
  readonly modelPool?: readonly PoolModel[];
  readonly activeSkillIds?: readonly string[];
  readonly disallowedTools?: readonly string[];
  readonly engineLimits?: EngineLimits | undefined;
  /** The folder of the conversation's guide. */
  readonly configDir?: string;
  readonly turn?: PreparedTurn;
  readonly resumeSessionId?: string | null;
  readonly runtimeIdentityClaims?: ConversationClaims;
}

export interface EnsureOptions {
  /** Takes the options and starts no engine. */
  readonly lazy?: boolean;
  /** Fails instead of going on with the runner's earlier options. */
  readonly requireFreshConfig?: boolean;
}

export interface ConfigRefreshOptions {
  readonly force?: boolean;
  readonly timeoutMs?: number;
  /** Introduces the device to the service anew first. */
  readonly repairManagedService?: boolean;
  readonly reason?: string;
}

export type ConfigRefreshAnswer =
  | { readonly ok: true; readonly skipped?: true; readonly configVersion?: unknown }
  | { readonly ok: false; readonly error: string; readonly detail?: string };

/** What the pool itself asks of other areas. */
export interface ProvisionServices extends EngineConfigServices {
  /** What the agents that the user talks to are, in the user's language. */
  buildAgentBasePersona(): string;
  /** What the agents are that those call for help. */
  buildAgentSubagentPersona(): string;
  /** Null switches identity tokens off. */
  buildOpencodeRuntimeIdentityConfig(
    sessionId: string,
    cwd: string,
    options: Pick<RunnerExtraOptions, "permissionMode" | "activeSkillIds" | "runtimeIdentityClaims">,
  ): RuntimeIdentityConfig | null;
  /** What the tool broker may do with characters. */
  assembleCharacterWorldsBrokerBlock(): Readonly<Record<string, unknown>>;
  /** Empty when the pack is not installed. */
  getEffectiveRuntimePackDir(packId: string): string;
  /** How the engine's plug-in reaches the user's hooks. */
  getPublicHookEnv(): Readonly<Record<string, string>>;
  buildProcessJobTurnGuidance(scopeToken: string): string;
  appendProcessJobProtocolGuidance(guide: string): string;
  /** Without `contextWindowTokens` the default size of a context window is used. */
  resolveContextBudget(options: { readonly contextWindowTokens?: number }): {
    readonly usableInputTokens: number;
  };
}

export interface ManagedRefreshServices extends Pick<EngineModelServices, "refreshModelExecution"> {
  refreshRemoteConfigForSend(options: ConfigRefreshOptions): Promise<ConfigRefreshAnswer>;
}

/** What the runners ask of other areas. */
export interface RunnerServices
  extends Omit<EngineSessionViewServices, "getSharedServer">,
    Omit<
      RunnerCollaborators,
      "createServer" | "refuseWorkspace" | "refreshManagedModelConfig" | "timing" | "runtimeIdentity"
    >,
    Readonly<RunnerCollaborators["runtimeIdentity"]> {
  /**
   * Asks the user whether the engine may work in a folder that brings engine settings or plug-ins of its own.
   * Null when nobody answered: the next start asks again.
   */
  askAboutWorkspace(review: WorkspaceReview): Promise<boolean | null>;
  /** Without it the user is asked about all that could be a password. */
  readonly findSecrets?: FindSecrets;
}

export interface PoolServices extends ProvisionServices, ManagedRefreshServices, RunnerServices {}
