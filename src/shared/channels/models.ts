import type { LooseRecord } from "../values/index.ts";
import { call, callPacked, plain } from "./member.ts";
import type { IpcResult } from "./result.ts";

/** Which model answers a conversation's next turns. */
export interface ModelSelection {
  mode: "auto" | "manual";
  autoPoolMode: "recommended" | "custom";
  /** The models among which "auto" chooses. */
  autoModelIds: string[];
  manualModelId: string;
}

export interface ModelOption {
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
}

export interface ModelSelectionOverview {
  models: ModelOption[];
  catalogStatus: unknown;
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
  capabilities: { vision: boolean };
  custom: boolean;
}

/** The models and their connections. A stored key is never shown, only whether there is one. */
export interface ModelOverview {
  activePresetId: string;
  apiGateway: {
    mode: "builtin" | "custom";
    baseUrl: string;
    protocol: string;
    apiKeySet: boolean;
    apiKeyHint: string;
    defaultBaseUrl: string;
    defaultApiKeySet: boolean;
  };
  managedByService: boolean;
  /** Providers for which the user may add a model with a key of their own. */
  catalog: { id: string; label: string; baseUrl: string; protocol: string; models: string[] }[];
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
  /** Empty keeps the stored one. */
  apiKey?: string;
  protocol?: string;
  requestBodyOverlay?: LooseRecord;
}

/** `probeDeferred` marks a model that was saved although its endpoint could not be checked yet. */
type SavedModel = ModelOverview & { preset: ModelPreset; probeDeferred?: true; probeWarning?: string };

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
  listModels: call<IpcResult<ModelOverview>>("models:list"),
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
    [gateway: { mode: string; baseUrl?: string; apiKey?: string; protocol?: string }],
    IpcResult<ModelOverview, "BUSY" | "INVALID_BASE_URL" | "INVALID_API_KEY">
  >("models:set-api-gateway", plain),
  diagnoseAndRestoreDefaultModel: call<IpcResult<RestoredDefaultModel, "BUSY">>(
    "models:diagnose-restore-default",
  ),
};
