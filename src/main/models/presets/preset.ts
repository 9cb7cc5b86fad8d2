/*
 * Brings model presets from two sources, what the service publishes and what the user stored, into
 * one record type, and answers questions about such records. The `custom` flag tells which source
 * object travels along, `published` or `entry`. Both kinds carry their model names in `env`, and
 * the two connection checks read that same `env`. `publicPreset` goes the other way: it reduces a
 * record to plain fields and gives the key only as two flags.
 */
import type { ModelPreset as PublicPreset } from "../../../shared/channels/index.ts";
import { normalizeToTovixEnv, type ProductEnvironment } from "../../config/index.ts";
import type { OpenedSecrets } from "../../secrets/index.ts";
import { GATEWAY_TOKEN_PLACEHOLDER, type ServiceModelPreset } from "../../service/index.ts";
import { buildCompatibilityProfileRuntimeEnv } from "../probe/profile.ts";
import { isLlmPath } from "../route-audit.ts";
import { catalogueSaysItSees } from "./provider-catalog.ts";
import type { CustomPresetEntry } from "./user-choice.ts";

/** One named model connection. A custom preset's `env` holds neither its address nor its key. */
export type ModelPreset = {
  readonly id: string;
  readonly label: string;
  readonly description: string;
  readonly model: string;
  readonly env: ProductEnvironment;
  /** Whether it gets pictures as they are. */
  readonly vision: boolean;
} & (
  | { readonly custom: false; readonly published: ServiceModelPreset }
  | { readonly custom: true; readonly entry: CustomPresetEntry }
);

export function servicePresetRecord(published: ServiceModelPreset): ModelPreset {
  const { id, label, description } = published;
  const env = normalizeToTovixEnv(published.env);
  const vision = published.capabilities.vision === true;
  // An `env` without a model gives "" here, which `publicPreset` later replaces with the model
  // from the settings.
  return { id, label, description, model: env.TOVIX_MODEL ?? "", env, vision, custom: false, published };
}

/** Null when neither the catalogue nor a check says so. */
export const seesPictures = ({
  model,
  compatibilityProfile,
}: Pick<CustomPresetEntry, "model" | "compatibilityProfile">): boolean | null =>
  catalogueSaysItSees(model) ?? compatibilityProfile?.vision ?? null;

export function customPresetRecord(entry: CustomPresetEntry): ModelPreset {
  const { id, label, description, model } = entry;
  // Blank tiers fall back to the main model, and the subagent tries the Haiku tier first: with
  // model "a", Haiku "b" and no subagent model, it runs on "b". A missing or zero context window
  // adds no variable. The profile's variables are spread last, so they win over a variable of the
  // same name above.
  const env = {
    TOVIX_MODEL: model,
    TOVIX_MODEL_HAIKU: entry.modelHaiku || model,
    TOVIX_MODEL_SONNET: entry.modelSonnet || model,
    TOVIX_MODEL_OPUS: entry.modelOpus || model,
    TOVIX_SUBAGENT_MODEL: entry.modelSubagent || entry.modelHaiku || model,
    ...(entry.contextWindowTokens && { TOVIX_CONTEXT_WINDOW_TOKENS: String(entry.contextWindowTokens) }),
    ...buildCompatibilityProfileRuntimeEnv(entry.compatibilityProfile, entry.requestBodyOverlay),
  };
  // Null means that nothing is known of the model, and it counts as not seeing pictures.
  const vision = seesPictures(entry) === true;
  return { id, label: label || model, description, model, env, vision, custom: true, entry };
}

export function usesManagedServicePreset(preset: ModelPreset | null): boolean {
  const { TOVIX_GATEWAY_PROVIDER, TOVIX_API_BASE_URL = "", TOVIX_API_KEY } = preset?.env ?? {};
  return (
    Boolean(TOVIX_GATEWAY_PROVIDER) ||
    isLlmPath(TOVIX_API_BASE_URL) ||
    TOVIX_API_KEY === GATEWAY_TOKEN_PLACEHOLDER
  );
}

/** True only of service presets. */
export function presetHasOwnModelConnection(preset: ModelPreset | null): boolean {
  const { TOVIX_GATEWAY_PROVIDER, TOVIX_API_BASE_URL, TOVIX_API_KEY } = preset?.env ?? {};
  // One filled value is enough, and a value of spaces alone counts as missing. No preset gives
  // false.
  return [TOVIX_GATEWAY_PROVIDER, TOVIX_API_BASE_URL, TOVIX_API_KEY].some((value) => value?.trim());
}

/** What the page may know of a preset. */
export function publicPreset(preset: ModelPreset, keys: OpenedSecrets, settingsModel = ""): PublicPreset {
  const { id, label, description, model, custom } = preset;
  // Null for a service preset, so its tier models, address and protocol go out as empty strings
  // even where its `env` has them.
  const entry = preset.custom ? preset.entry : null;
  return {
    id,
    label,
    description,
    model: model || settingsModel,
    modelHaiku: entry ? entry.modelHaiku || model : "",
    modelSonnet: entry ? entry.modelSonnet || model : "",
    modelOpus: entry ? entry.modelOpus || model : "",
    baseUrl: entry?.baseUrl ?? "",
    protocol: entry?.protocol ?? "",
    apiKeySet: Boolean(keys.read(entry?.key)),
    apiKeyLocked: keys.isClosed(entry?.key),
    tlsSkipVerify: entry?.tlsSkipVerify ?? false,
    contextWindowTokens: entry?.contextWindowTokens,
    capabilities: { vision: preset.vision },
    custom,
  };
}
