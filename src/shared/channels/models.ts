import type { LooseRecord } from "../values/index.ts";
import { call, callPacked, plain, push } from "./member.ts";
import type { IpcResult } from "./result.ts";

/** Which model answers a conversation's next turns. */
export type ModelSelection = {
  mode: "auto" | "manual";
  autoPoolMode: "recommended" | "custom";
  /** The models among which "auto" chooses. */
  autoModelIds: string[];
  manualModelId: string;
};

export type ModelOption = {
  id: string;
  label: string;
  description: string;
  modelID: string;
  providerID: string;
  capabilities: { vision: boolean; toolCall: boolean; filePartMimes: string[] };
  /** Ratings; null where there is none. */
  routing: { quality: number | null; cost: number | null };
  limits: { contextTokens: number | null; outputTokens: number | null };
  /** False for a model of the user's own. */
  managed: boolean;
};

/** "stale": the service's list has run out, and no turn is routed until it was renewed. */
export type ModelCatalogStatus = "ready" | "stale" | "unavailable";

export interface ModelSelectionOverview {
  models: ModelOption[];
  catalogStatus: ModelCatalogStatus;
  selection: ModelSelection;
  recommendedModelIds: string[];
  fallbackModelId: string;
}

export interface ModelPreset {
  id: string;
  label: string;
  description: string;
  model: string;
  modelHaiku: string;
  modelSonnet: string;
  modelOpus: string;
  baseUrl: string;
  protocol: string;
  apiKeySet: boolean;
  /** A key is stored, but the system's key store has not opened it. `apiKeySet` is false meanwhile. */
  apiKeyLocked: boolean;
  tlsSkipVerify: boolean;
  /** As the user gave it. */
  contextWindowTokens?: number | undefined;
  capabilities: { vision: boolean };
  custom: boolean;
}

/** The models and their connections. A stored key is never shown, only whether there is one. */
export interface ModelOverview {
  /** Empty without an active preset: then the model of the settings file answers, if there is one. */
  activePresetId: string;
  /** The settings file, and the model that it names (or none). */
  settingsFile: { path: string; model: string };
  apiGateway: {
    mode: "builtin" | "custom";
    baseUrl: string;
    protocol: string;
    apiKeySet: boolean;
    apiKeyLocked: boolean;
    apiKeyHint: string;
    tlsSkipVerify: boolean;
    defaultBaseUrl: string;
    defaultApiKeySet: boolean;
  };
  managedByService: boolean;
  /** Providers for which the user may add a model with a key of their own. */
  catalog: {
    id: string;
    label: string;
    baseUrl: string;
    /** Where its users get their keys. */
    keysUrl?: string;
    protocol: string;
    models: readonly string[];
  }[];
  presets: ModelPreset[];
}

export interface CustomModelInput {
  label: string;
  model: string;
  modelHaiku?: string;
  modelSonnet?: string;
  modelOpus?: string;
  modelSubagent?: string;
  description?: string;
  baseUrl?: string;
  /** How many tokens the model takes at once, as typed; empty when nobody knows. */
  contextWindow?: string;
  /** Empty keeps the stored one. */
  apiKey?: string;
  /** Stores the key in the clear, for a machine without a key store. */
  withoutEncryption?: boolean;
  protocol?: string;
  /** Stored and shown only: certificates are always checked. */
  tlsSkipVerify?: boolean;
  requestBodyOverlay?: LooseRecord | null | undefined;
}

/**
 * `probeDeferred` marks a model that was saved although its endpoint could not be checked yet. `probeWarning` is
 * the code of the reason.
 */
export type SavedModel = ModelOverview & { preset: ModelPreset; probeDeferred?: true; probeWarning?: string };

export interface RestoredDefaultModel extends ModelOverview {
  diagnostics: {
    wasCustomPreset: boolean;
    hadCustomApiGateway: boolean;
    managedPresetAvailable: boolean;
    previousPresetId: string;
    customPresetCount: number;
    repairedCustomPresetCount: number;
  };
  modelConfigReady: boolean;
  /** Empty when the configuration is ready. */
  modelConfigError: string;
}

/** Settings of the engine refuse with "BUSY" while any conversation is being answered; a selection never does. */
export const modelMembers = {
  /** Answers what is stored. The service and the active model are asked behind it. */
  listModels: call<IpcResult<ModelOverview>>("models:list"),
  /** The list has changed without the page asking: the service answered, or the key store opened a key. */
  onModelsChanged: push<ModelOverview>("models:changed"),
  listModelSelection: callPacked<
    [sessionId: string | null],
    IpcResult<ModelSelectionOverview, "SESSION_NOT_FOUND" | "MODEL_CATALOG_UNAVAILABLE">
  >("models:selection-list").as((sessionId) => [{ sessionId }]),
  /** Without a conversation it becomes the choice for new ones. */
  setModelSelection: callPacked<
    [selection: ModelSelection, sessionId: string | null],
    IpcResult<ModelSelectionOverview>
  >("models:set-selection").as((selection, sessionId) => [{ selection, sessionId }]),
  setActiveModel: call<[presetId: string], IpcResult<ModelOverview, "BUSY" | "NOT_FOUND">>(
    "models:set-active",
    plain,
  ),
  saveCustomModel: call<[model: CustomModelInput], IpcResult<SavedModel>>("models:save-custom", plain),
  updateCustomModel: callPacked<[presetId: string, values: CustomModelInput], IpcResult<SavedModel>>(
    "models:update-custom",
  ).as((presetId, values) => [{ presetId, values }]),
  deleteCustomModel: call<[presetId: string], IpcResult<ModelOverview, "BUSY" | "NOT_CUSTOM" | "NOT_FOUND">>(
    "models:delete-custom",
    plain,
  ),
  setModelApiGateway: call<
    [
      gateway: {
        mode: string;
        baseUrl?: string;
        apiKey?: string;
        protocol?: string;
        tlsSkipVerify?: boolean;
      },
    ],
    IpcResult<
      ModelOverview,
      "BUSY" | "INVALID_BASE_URL" | "INVALID_API_KEY" | "API_KEY_OF_OTHER_HOST" | "KEY_STORE_UNAVAILABLE"
    >
  >("models:set-api-gateway", plain),
  diagnoseAndRestoreDefaultModel: call<IpcResult<RestoredDefaultModel, "BUSY">>(
    "models:diagnose-restore-default",
  ),
};
