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
  readonly capabilities?: {
    readonly toolCall?: boolean;
    readonly vision?: boolean;
    readonly filePartMimes?: readonly string[];
  };
}

/** Another model that the conversation may switch to: an id at the same gateway, or a model with a connection of its own. */
export type PoolModel =
  string | { readonly providerID: string; readonly modelID: string; readonly env?: ProductEnvironment };

/** Where model calls go, told without secrets, for logs and for the judgement of failures. */
export interface ModelRouteAudit {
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
}

/** Neighbours that the provider configuration asks. */
export interface ModelConfigServices {
  classifyModelRoute(env: ProductEnvironment): ModelRouteAudit;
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
  readonly modelRoute: ModelRouteAudit;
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
  readonly diagnostics: { readonly modelRoute: ModelRouteAudit };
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
