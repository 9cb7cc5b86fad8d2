import type { ModelCatalogStatus, ModelOption } from "../../../shared/channels/index.ts";
import type { ProductEnvironment } from "../../config/index.ts";
import type { ModelIdentityAliases } from "../../service/index.ts";
import { canonicalModelId, connectionProviderId, legacyAliases } from "../identity.ts";
import type { ModelPreset } from "../presets/preset.ts";
import type { PresetState } from "../presets/preset-store.ts";
import { type EnvironmentLayers, mergeEnvironment, sharedEnvironment } from "../product-environment.ts";
import { resolveModelReference } from "../provider-config.ts";
import type { ModelExecution } from "../types.ts";
import { normalizeOption } from "./selection.ts";

/** The models that a turn can be routed to at one moment. Nothing in it changes afterwards. */
export interface ModelCatalogState {
  readonly models: readonly ModelOption[];
  /** One for each model, in the same order. */
  readonly executions: readonly (ModelExecution & { readonly model: ModelOption })[];
  /** The active preset's model. */
  readonly activeId: string;
  readonly status: ModelCatalogStatus;
  readonly aliases: ModelIdentityAliases;
}

export function catalogState(
  { presets, active, catalog, catalogStatus }: PresetState,
  layers: EnvironmentLayers,
  storedAliases: ModelIdentityAliases,
): ModelCatalogState {
  const offersAll = catalogStatus === "ready" && !active?.custom;
  // A custom model is offered only while it is active, and then alone.
  const offered = presets.filter((preset) => preset === active || (offersAll && !preset.custom));
  const shared = sharedEnvironment(layers);
  const executions = offered
    .map((preset) =>
      executionOf(preset, preset === active ? mergeEnvironment(layers) : { ...shared, ...preset.env }),
    )
    .filter((execution) => execution !== null)
    .filter(({ model }, index, all) => all.findIndex((first) => first.model.id === model.id) === index);
  return {
    models: executions.map(({ model }) => model),
    executions,
    activeId: active ? canonicalModelId(active.id, active.model) : "",
    status: active?.custom ? "ready" : catalogStatus,
    aliases: legacyAliases(catalog.presets, storedAliases),
  };
}

/** Null for a preset that is switched off, or that the engine could not be set up for. */
function executionOf(preset: ModelPreset, presetEnv: ProductEnvironment) {
  if (!preset.model) return null;
  const id = canonicalModelId(preset.id, preset.model);
  const env = { ...presetEnv, TOVIX_OPENCODE_PROVIDER_ID: connectionProviderId(id, presetEnv) };
  const reference = resolveModelReference(env);
  if (!reference) return null;
  const model = normalizeOption({
    ...(preset.custom ? { capabilities: { vision: preset.vision } } : preset.published),
    id,
    label: preset.label,
    description: preset.description,
    modelID: reference.modelID,
    providerID: reference.providerID,
    managed: !preset.custom,
    limits: { contextTokens: reference.contextWindowTokens, outputTokens: reference.maxOutputTokens },
  });
  if (!model) return null;
  for (const part of [env, model, model.capabilities, model.limits, model.routing]) Object.freeze(part);
  return { model, env };
}
