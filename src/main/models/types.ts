import type { ModelOption, ModelSelection } from "../../shared/channels/index.ts";
import type { LooseRecord } from "../../shared/values/index.ts";
import type { ProductEnvironment } from "../config/index.ts";

export type ModelProtocol = "anthropic" | "openai";

/** How the engine names a model. Limits are null where nobody knows them. */
export interface ModelReference {
  readonly providerID: string;
  readonly modelID: string;
  readonly contextWindowTokens: number | null;
  readonly maxOutputTokens: number | null;
}

/** What a model can do, from the model catalogue. */
export interface ModelProfile {
  readonly capabilities?: ModelCapabilities;
}

interface ModelCapabilities {
  readonly toolCall?: boolean;
  readonly vision?: boolean;
  readonly filePartMimes?: readonly string[];
}

/** Another model that the conversation may switch to: an id at the same gateway, or a model with a connection of its own. */
export type PoolModel =
  | string
  | {
      readonly providerID: string;
      readonly modelID: string;
      readonly env?: ProductEnvironment;
      readonly capabilities?: ModelCapabilities;
    };

/** Where model calls go, told without secrets, for logs and for the judgement of failures. */
export type ModelRouteSummary = {
  readonly route: "unconfigured" | "invalid" | "gateway" | "direct";
  readonly isGateway: boolean;
  readonly provider: string;
  readonly model: string;
  readonly protocol: string;
  readonly baseUrl: string;
  readonly baseHost: string;
  readonly basePath: string;
  readonly baseUrlRelative: boolean;
  readonly keyKind:
    | "missing"
    | "gateway-placeholder"
    | "gateway-token"
    | "provider-key"
    | "configured-secret";
  readonly markers: readonly string[];
  readonly warnings: readonly string[];
};

/** Neighbours that the provider configuration asks. */
export interface ModelConfigServices {
  /** The organization whose pool the gateway may charge; empty for the personal account. */
  getCurrentOrganizationId(): string;
}

export interface ModelConfigOptions {
  readonly modelPool?: readonly PoolModel[];
  readonly modelProfile?: ModelProfile;
}

export interface ModelTiers {
  readonly main: string;
  readonly opus: string;
  readonly sonnet: string;
  readonly haiku: string;
  readonly subagent: string;
}

export interface ModelConfigDiagnostics {
  readonly modelRoute: ModelRouteSummary;
  readonly subagentModel: string;
  readonly subagentModelSource: "TOVIX_MODEL_FORCED_MAIN";
  readonly subagentUsesMainModel: true;
  readonly requestedModel: string;
  readonly forcedModel: string;
  readonly opencodeProviderID: string;
  readonly opencodeProviderNpm: string;
  readonly forcedMainModelForAllTiers: true;
  readonly registeredModelIds: readonly string[];
  readonly ignoredTierModels: Omit<ModelTiers, "main">;
}

export interface ModelConfigFailure {
  readonly ok: false;
  readonly reason: string;
  readonly model: null;
  readonly tiers: null;
  readonly configContent: null;
  readonly baseUrl: string;
  readonly diagnostics: { readonly modelRoute: ModelRouteSummary };
}

export interface ModelConfigSuccess {
  readonly ok: true;
  readonly model: ModelReference;
  readonly tiers: ModelTiers;
  /** The engine's `$schema`, `model` and `provider` as compact JSON. */
  readonly configContent: string;
  readonly baseUrl: string;
  readonly protocol: ModelProtocol;
  readonly diagnostics: ModelConfigDiagnostics;
}

export type ModelConfigResult = ModelConfigSuccess | ModelConfigFailure;

/** Whether a turn could reach a model, and by what. */
export type ModelConnectionStatus =
  | { readonly ok: true; readonly source: "api-key" | "loopback"; readonly managed: false }
  | {
      readonly ok: false;
      readonly source: "custom-preset" | "custom-gateway" | "service-managed" | "preset";
      readonly managed: boolean;
      readonly error: "NO_API_KEY" | "API_KEY_LOCKED" | "SERVICE_MODEL_CONFIG_UNAVAILABLE";
    };

/** A model as a turn and the engine know it. `id` is its id in the catalogue. */
export type RoutedModel = Pick<ModelOption, "providerID" | "modelID"> &
  Partial<Pick<ModelOption, "id" | "label" | "limits">> & { readonly capabilities?: ModelCapabilities };

/** The model that a turn was routed to, with the settings that reach it. */
export interface ModelExecution {
  readonly model: RoutedModel;
  readonly env: ProductEnvironment;
}

export interface TurnWorkload {
  readonly contentLength: number;
  readonly fileCount: number;
  readonly hasImages: boolean;
  readonly complex: boolean;
}

export interface TurnModelRequest {
  /** Without one, that which is stored for the conversation counts. */
  readonly selection?: unknown;
  readonly sessionId?: string;
  /** The model of the turn that this one repeats or continues. */
  readonly pinnedModelId?: string;
  readonly text?: string;
  readonly files?: readonly unknown[];
  readonly requirements?: {
    readonly tools?: boolean;
    readonly nativeVision?: boolean;
    readonly contextTokens?: number;
    readonly allowContextMaintenance?: boolean;
  };
}

export type RouteReason =
  | "user_selected"
  | "inherited_turn"
  /** The conversation's own choice is no longer offered, so the current model answers. */
  | "chosen_model_gone"
  | "vision_capability"
  | "baseline_no_ranking"
  | "quality_priority"
  | "cost_with_quality_floor"
  | "catalog_unavailable"
  | "legacy_active_model";

/** When it is ok without a model, the turn runs on the active configuration. */
export type ModelRoute = {
  readonly ok: boolean;
  readonly error?: string;
  readonly mode?: ModelSelection["mode"];
  readonly reason?: RouteReason;
  readonly selection?: LooseRecord | null;
  readonly workload?: TurnWorkload;
  readonly model?: RoutedModel | null;
  readonly execution?: ModelExecution | null;
};

export interface SelfHealRequest {
  readonly code: string;
  readonly systemPromptProbeText?: string;
  readonly now?: number;
}

export interface SelfHealResult {
  readonly attempted: boolean;
  /** The profile is another now, so the turn may go otherwise. */
  readonly healed?: boolean;
  /** There was nothing to probe, or no answer, so nothing is known of the model. */
  readonly unchecked?: boolean;
  readonly errors?: readonly { readonly id: string; readonly error: string }[];
  /** Why it was not attempted. */
  readonly reason?: "disabled" | "code_not_healable" | "cooldown" | "error";
  readonly error?: string;
}

/** What a turn asks. */
export interface ModelServices {
  /** Never fails: a refusal is a route that is not ok. */
  resolveTurnModel(request: TurnModelRequest): ModelRoute | Promise<ModelRoute>;
  activePresetSupportsVision(): boolean;
  /** Whether a turn's record of an earlier form names this model. */
  matchesLegacyModelReceipt(receipt: LooseRecord, model: RoutedModel): boolean;
  /** Probes the active model again, at most every ten minutes. Never rejects. */
  attemptModelSelfHeal(request: SelfHealRequest): Promise<SelfHealResult>;
  /** The model configuration that holds when a turn brings none. */
  resolveTovixEnv(): ProductEnvironment;
}

/** What the engine's environment is built from. */
export interface ModelEnvironment extends Pick<ModelServices, "resolveTovixEnv"> {
  getSearchSpawnEnv(): Readonly<Record<string, string>>;
  getMediaProviderSpawnEnv(): Readonly<Record<string, string>>;
}

/** What the engine asks. */
export interface EngineModelServices extends ModelEnvironment {
  /** From what is set up alone; no endpoint is asked. */
  getActiveModelConnectionStatus(env: ProductEnvironment): ModelConnectionStatus;
  /** The kinds of file, beside images, that the active model takes as they are. */
  activePresetFilePartMimes(): readonly string[];
  /** Every model that a route may choose. */
  listRuntimeModelIds(): readonly PoolModel[];
  /** What a plain message in the conversation would be routed to, so that an engine warmed up for it fits. */
  likelyModelExecution(sessionId: string): ModelExecution | null;
  /** The same model with the settings that reach it now. Throws when it is gone: no other may take its place. */
  refreshModelExecution(execution: ModelExecution): ModelExecution;
}
