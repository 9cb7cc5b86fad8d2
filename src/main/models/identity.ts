import { isPlainRecord, type LooseRecord } from "../../shared/values/index.ts";
import { sha256Hex } from "../base/index.ts";
import { normalizeToTovixEnv, type ProductEnvironment } from "../config/index.ts";
import type { ModelIdentity, ModelIdentityAliases } from "../service/index.ts";

/*
 * The service may put another model behind a preset id, or publish a model under a new id. What is stored must go on
 * meaning the model that it meant.
 */

const MANAGED_ID = /^(tovix-managed:[^:]+:(?:gateway|direct))(?:--.*)?$/s;

const digest = (text: string, length = 32) => sha256Hex(text).slice(0, length);

/** A managed preset's id with its model in it; any other id as it is. */
export function canonicalModelId(presetId: string, modelId: string): string {
  const prefix = MANAGED_ID.exec(presetId)?.[1];
  return prefix && modelId ? `${prefix}--model-${digest(modelId)}` : presetId;
}

/** The engine's name for one connection: the same on every run and installation. */
export function connectionProviderId(id: string, env: ProductEnvironment): string {
  const connection = [
    id,
    env.TOVIX_OPENCODE_PROTOCOL ?? "",
    env.TOVIX_OPENCODE_PROVIDER_ID ?? "",
    env.TOVIX_OPENCODE_BASE_URL || env.TOVIX_API_BASE_URL || "",
  ];
  return `tovix-model-${digest(JSON.stringify(connection))}`;
}

/** The provider id that the first receipts of routed turns name. */
export const earliestProviderId = (selectionId: string) => `tovix-model-${digest(selectionId, 16)}`;

export function identityOf(aliases: ModelIdentityAliases, id: string): ModelIdentity | null {
  return (Object.hasOwn(aliases, id) && aliases[id]) || null;
}

/** Adds the ids that `existing` does not know yet: the first meaning of an id stays. */
export function legacyAliases(
  presets: readonly { readonly id: string; readonly env?: unknown }[],
  existing: ModelIdentityAliases = {},
): ModelIdentityAliases {
  const found = new Map<string, ModelIdentity | null>();
  for (const preset of presets) {
    if (Object.hasOwn(existing, preset.id)) continue;
    const env = normalizeToTovixEnv(preset.env);
    const modelID = env.TOVIX_MODEL;
    if (!preset.id || !modelID) continue;
    const id = canonicalModelId(preset.id, modelID);
    const legacyProviderID =
      env.TOVIX_OPENCODE_PROVIDER_ID ?? (env.TOVIX_OPENCODE_PROTOCOL === "openai" ? "tovix" : "anthropic");
    const identity = { id, modelID, providerID: connectionProviderId(id, env), legacyProviderID };
    const conflicts =
      found.has(preset.id) && JSON.stringify(found.get(preset.id)) !== JSON.stringify(identity);
    found.set(preset.id, conflicts ? null : identity);
  }
  return { ...existing, ...Object.fromEntries(found) };
}

/** A stored selection with the ids that its models have now. */
export function migrateSelection(selection: unknown, aliases: ModelIdentityAliases): LooseRecord | null {
  if (!isPlainRecord(selection)) return null;
  const carry = (id: unknown) => (typeof id === "string" && identityOf(aliases, id)?.id) || id;
  const { manualModelId, autoModelIds } = selection;
  return {
    ...selection,
    manualModelId: carry(manualModelId),
    autoModelIds: Array.isArray(autoModelIds) ? autoModelIds.map(carry) : autoModelIds,
  };
}

/** The preset that a stored id stands for, else the service's default, else the first. Empty without presets. */
export function resolveActivePresetId(
  storedId: string | null,
  catalog: { readonly activePresetId: string; readonly presets: readonly { readonly id: string }[] },
  presets: readonly { readonly id: string; readonly model: string; readonly custom: boolean }[],
  aliases: ModelIdentityAliases = {},
): string {
  const meant = storedId ? identityOf(aliases, storedId) : null;
  const successor =
    meant && meant.id !== storedId
      ? presets.find(
          ({ id, model, custom }) =>
            !custom && model === meant.modelID && canonicalModelId(id, model) === meant.id,
        )
      : undefined;
  const withId = (wanted: string | null) => presets.find(({ id }) => id === wanted);
  const fallbackId = catalog.activePresetId || catalog.presets[0]?.id || "standard";
  return (successor ?? withId(storedId) ?? withId(fallbackId) ?? presets[0])?.id ?? "";
}
