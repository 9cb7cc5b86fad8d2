import type { IpcResult, ModelSelectionOverview } from "../../../shared/channels/index.ts";
import { type LooseRecord, recordOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { earliestProviderId, identityOf, migrateSelection } from "../identity.ts";
import type { ModelPresets } from "../presets/model-presets.ts";
import type { PresetStore } from "../presets/preset-store.ts";
import type { RemoteModelConfig } from "../remote.ts";
import type { ModelExecution, ModelRoute, PoolModel, RoutedModel, TurnModelRequest } from "../types.ts";
import { catalogState, type ModelCatalogState } from "./catalog-state.ts";
import { routeTurn } from "./route-turn.ts";
import { namesModels, normalizeSelection } from "./selection.ts";
import { readStoredSelection, writeStoredSelection } from "./selection-file.ts";

const log = getLogger("models");

const failed = (error: string): ModelRoute => ({ ok: false, error, model: null });

/** Which model answers each conversation. */
export class ModelRouter {
  readonly #store: PresetStore;
  readonly #presets: ModelPresets;
  readonly #remote: RemoteModelConfig;
  #last: { readonly sources: string; readonly state: ModelCatalogState } | null = null;

  constructor(store: PresetStore, presets: ModelPresets, remote: RemoteModelConfig) {
    this.#store = store;
    this.#presets = presets;
    this.#remote = remote;
  }

  /** Throws when the stored selections cannot be read. */
  listModelSelectionPublic(sessionId = ""): ModelSelectionOverview {
    const { models, status, aliases, activeId } = this.#catalogState();
    return {
      models: [...models],
      catalogStatus: status,
      selection: normalizeSelection(
        migrateSelection(readStoredSelection(sessionId), aliases),
        models,
        activeId,
      ),
      recommendedModelIds: models.map(({ id }) => id),
      fallbackModelId: activeId,
    };
  }

  /** Stores only a selection that leads to a model. */
  setModelSelectionPreference(wanted: unknown, sessionId = ""): IpcResult<ModelSelectionOverview> {
    try {
      const listing = this.listModelSelectionPublic(sessionId);
      const { models: options, fallbackModelId: fallbackId } = listing;
      const selection = normalizeSelection(wanted, options, fallbackId);
      const { error } = routeTurn({ selection, options, fallbackId });
      if (error) return { ok: false, error };
      writeStoredSelection(selection, sessionId);
      return { ok: true, ...listing, selection };
    } catch (error) {
      log.warn("the model selection was not saved: %s", errorMessage(error));
      return { ok: false, error: "MODEL_SELECTION_SAVE_FAILED" };
    }
  }

  /** Never throws. A route that is ok without a model runs on the active configuration. */
  resolveTurnModel(request: TurnModelRequest): ModelRoute {
    let selection: LooseRecord | null;
    try {
      selection = recordOf(request.selection ?? readStoredSelection(request.sessionId ?? ""));
    } catch (error) {
      log.warn("the model selection is not readable: %s", errorMessage(error));
      return failed("MODEL_SELECTION_READ_FAILED");
    }
    const takesAnyModel = !request.pinnedModelId && !namesModels(selection);
    try {
      return this.#route({ ...request, selection }, takesAnyModel);
    } catch (error) {
      log.warn("no list of models: %s", errorMessage(error));
      if (!takesAnyModel) return failed("MODEL_CATALOG_UNAVAILABLE");
      return { ok: true, mode: "auto", reason: "legacy_active_model", selection, model: null };
    }
  }

  /** Every model that a route may choose, for the engine's configuration. */
  listRuntimeModelIds(): PoolModel[] {
    return this.#catalogState().executions.map(({ model: { modelID, providerID }, env }) => ({
      modelID,
      providerID,
      env,
    }));
  }

  /** The same model with its present settings. Throws when it is gone: no other may take its place. */
  refreshModelExecution({ model }: ModelExecution): ModelExecution {
    const id = model.id ?? model.modelID;
    const { execution } = this.resolveTurnModel({
      selection: { mode: "manual", manualModelId: id },
      pinnedModelId: id,
    });
    if (execution?.model.modelID !== model.modelID || execution.model.providerID !== model.providerID)
      throw new Error("MODEL_SNAPSHOT_UNAVAILABLE");
    return execution;
  }

  /** Whether a turn's record from before connections had provider ids of their own names this model. */
  matchesLegacyModelReceipt(receipt: LooseRecord, model: RoutedModel): boolean {
    if (Number(receipt.identityVersion) >= 2) return false;
    const selectionId = textOf(receipt.selectionId);
    const meant = identityOf(this.#catalogState().aliases, selectionId);
    return (
      meant !== null &&
      meant.id === model.id &&
      meant.modelID === receipt.modelId &&
      meant.providerID === model.providerID &&
      [meant.legacyProviderID, earliestProviderId(selectionId)].includes(textOf(receipt.providerId))
    );
  }

  #route(request: TurnModelRequest, takesAnyModel: boolean): ModelRoute {
    const { models, executions, status, aliases, activeId } = this.#catalogState();
    if (status === "stale") return failed("MODEL_CATALOG_STALE");
    const { pinnedModelId = "" } = request;
    const route = routeTurn({
      ...request,
      selection: migrateSelection(request.selection, aliases),
      pinnedModelId: identityOf(aliases, pinnedModelId)?.id ?? pinnedModelId,
      options: models,
      fallbackId: activeId,
    });
    if (route.ok)
      return { ...route, execution: executions.find(({ model }) => model === route.model) ?? null };
    const { error, ...facts } = route;
    const hasNoCatalog = error === "NO_MODEL_AVAILABLE" && status === "unavailable";
    return hasNoCatalog && takesAnyModel ? { ...facts, ok: true, reason: "catalog_unavailable" } : route;
  }

  /** The sources are read at each call; what follows from them is worked out again only when they differ. */
  #catalogState(): ModelCatalogState {
    const presets = this.#store.read();
    const layers = this.#presets.environmentLayers(presets);
    const aliases = this.#remote.getRemoteModelIdentityAliasesSync();
    const sources = JSON.stringify([presets.catalog, presets.catalogStatus, presets.active, layers, aliases]);
    if (this.#last?.sources !== sources)
      this.#last = { sources, state: catalogState(presets, layers, aliases) };
    return this.#last.state;
  }
}
