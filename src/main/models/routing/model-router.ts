import type { IpcResult, ModelSelectionOverview } from "../../../shared/channels/index.ts";
import { type LooseRecord, recordOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { earliestProviderId, identityOf, migrateSelection } from "../identity.ts";
import type { ModelPresets } from "../presets/model-presets.ts";
import type { PresetStore } from "../presets/preset-store.ts";
import type { RemoteModelConfig } from "../remote.ts";
import type { ModelExecution, ModelRoute, PoolModel, RoutedModel, TurnModelRequest } from "../types.ts";
import { catalogState, type ModelCatalogState } from "./catalog-state.ts";
import { type RouteQuestion, routeTurn } from "./route-turn.ts";
import { namesModels, normalizeSelection } from "./selection.ts";
import { readStoredSelection, writeStoredSelection } from "./selection-file.ts";

const log = getLogger("models");

const failed = (error: string): ModelRoute => ({ ok: false, error, model: null });

/** The first refusal when the current model does not serve either. */
function routeToCurrent(question: RouteQuestion, refusal: ModelRoute): ModelRoute {
  const current = { mode: "manual", manualModelId: question.fallbackId };
  const route = [current, {}].map((selection) => routeTurn({ ...question, selection })).find(({ ok }) => ok);
  return route ? { ...route, reason: "chosen_model_gone" } : refusal;
}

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
      // The way back from a choice that is gone stays open when no model is left in the list.
      if (error && (options.length > 0 || namesModels(selection))) return { ok: false, error };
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
    return this.#catalogState().executions.map(({ model: { modelID, providerID, capabilities }, env }) => ({
      modelID,
      providerID,
      env,
      capabilities,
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
    const question = {
      ...request,
      selection: migrateSelection(request.selection, aliases),
      pinnedModelId: identityOf(aliases, pinnedModelId)?.id ?? pinnedModelId,
      options: models,
      fallbackId: activeId,
    };
    const chosen = routeTurn(question);
    // A turn that goes on with another one's work keeps its model. A conversation whose choice is gone gets the current.
    const route: ModelRoute =
      chosen.ok || takesAnyModel || pinnedModelId ? chosen : routeToCurrent(question, chosen);
    if (route.ok)
      return { ...route, execution: executions.find(({ model }) => model === route.model) ?? null };
    const { error, ...facts } = route;
    if (error !== "NO_MODEL_AVAILABLE" || status !== "unavailable" || pinnedModelId) return route;
    return { ...facts, ok: true, reason: takesAnyModel ? "catalog_unavailable" : "chosen_model_gone" };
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
