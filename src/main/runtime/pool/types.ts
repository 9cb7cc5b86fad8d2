import type { ProductEnvironment } from "../../config/index.ts";
import type { ModelProfile, PoolModel } from "../../models/index.ts";
import type { EngineConfigServices, RuntimeIdentityAccess } from "../config/index.ts";
import type { WorkspaceReview } from "../policy/index.ts";
import type { RunnerCollaborators } from "../runner/index.ts";
import type { EngineSessionViewServices, PromptModel } from "../view/index.ts";

/** The model that a turn was routed to, with the settings that reach it. */
export interface ModelExecution {
  /** `id` is the model's in the catalogue. */
  readonly model: PromptModel & ModelProfile & { readonly id?: string };
  readonly env: ProductEnvironment;
}

/** Who a turn works for, as its tool calls prove it. */
export interface RuntimeIdentityClaims {
  readonly principalId?: string;
  readonly workspaceId?: string;
  readonly projectId?: string;
}

/** What holds for a conversation at the moment in which its runner is made ready. */
export interface RunnerExtraOptions {
  /** Without one the global mode counts. */
  readonly permissionMode?: string;
  /** Without one the conversation runs on the active model. */
  readonly modelExecution?: ModelExecution | null;
  readonly modelPool?: readonly PoolModel[];
  readonly activeSkillIds?: readonly string[];
  readonly disallowedTools?: readonly string[];
  /** The folder of the conversation's guide. */
  readonly configDir?: string;
  /** Lets the background jobs of one turn in. */
  readonly processJobGuidance?: string;
  readonly resumeSessionId?: string | null;
  readonly runtimeIdentityClaims?: RuntimeIdentityClaims;
}

export interface EnsureOptions {
  /** Takes the options and starts no engine. */
  readonly lazy?: boolean;
  /** Fails instead of going on with the runner's earlier options. */
  readonly requireFreshConfig?: boolean;
}

/** The configuration of the identity tokens: what signs them, where they are kept, what they say. */
export type RuntimeIdentityConfig = RuntimeIdentityAccess & Readonly<Record<string, unknown>>;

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
  appendLargeInputProtocolGuidance(guide: string): string;
  appendProcessJobProtocolGuidance(guide: string): string;
  /** Without a window the usual one counts. */
  resolveContextBudget(options: { readonly contextWindowTokens?: number }): {
    readonly usableInputTokens: number;
  };
}

export interface ManagedRefreshServices {
  refreshRemoteConfigForSend(options: ConfigRefreshOptions): Promise<ConfigRefreshAnswer>;
  /** The same model with the settings that reach it now. Fails when there is no way to it any more. */
  refreshModelExecution(execution: ModelExecution): ModelExecution | Promise<ModelExecution>;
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
}

export interface PoolServices extends ProvisionServices, ManagedRefreshServices, RunnerServices {}
