import {
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  listOf,
  recordOf,
  recordsOf,
  textOf,
} from "../../shared/values/index.ts";
import type { ProductEnvironment } from "../config/index.ts";
import { expiryOf, expiryOfKey } from "./gateway-token.ts";
import type {
  CharacterWorldsRollout,
  ServiceModelCatalog,
  ServiceModelPreset,
  ServiceProvider,
} from "./types.ts";

/** A turn that begins with a token must not see it expire at its first step. */
const GATEWAY_TOKEN_SKEW_MS = 5 * 60_000;
const TOKEN_KEYS = ["TOVIX_API_KEY", "OPENAI_API_KEY", "ANTHROPIC_API_KEY"];
const VARIABLE_NAME = /^[A-Z][A-Z0-9_]{1,80}$/;

/** One configuration, read once for all getters: each send asks them, and none then decodes a token. */
export interface ConfigView {
  readonly expiresAt: number;
  /** When the first of its gateway tokens comes too near its end. */
  readonly tokensStaleAt: number;
  readonly effectiveConfig: LooseRecord | null;
  readonly runtimeEnv: ProductEnvironment;
  readonly catalog: ServiceModelCatalog | null;
  readonly providers: readonly ServiceProvider[];
  readonly characterWorlds: CharacterWorldsRollout | null;
}

export function viewOfConfig({ expiresAt, effectiveConfig }: LooseRecord): ConfigView {
  const config = fieldsOf(effectiveConfig);
  const models = fieldsOf(config.models);
  const runtimeEnv = fieldsOf(fieldsOf(config.runtime).env);
  const environments = [runtimeEnv, ...recordsOf(models.presets).map(({ env }) => fieldsOf(env))];
  const keyExpiries = environments.flatMap((env) => TOKEN_KEYS.map((name) => expiryOfKey(env[name])));
  return {
    expiresAt: expiryOf(expiresAt),
    tokensStaleAt: Math.min(...keyExpiries) - GATEWAY_TOKEN_SKEW_MS,
    effectiveConfig: recordOf(effectiveConfig),
    runtimeEnv: variablesOf(runtimeEnv, (name, value) => VARIABLE_NAME.test(name) && value !== ""),
    catalog: catalogOf(models),
    providers: recordsOf(models.catalog).flatMap(providerOf),
    characterWorlds: rolloutOf(config.characterWorlds),
  };
}

const asText = (value: unknown) => String(value ?? "");

function variablesOf(
  env: LooseRecord,
  isTaken: (name: string, value: unknown) => boolean,
): ProductEnvironment {
  const taken = Object.entries(env).filter(([name, value]) => value !== null && isTaken(name, value));
  return Object.fromEntries(taken.map(([name, value]) => [name, asText(value)]));
}

function catalogOf({ presets, source, activePresetId }: LooseRecord): ServiceModelCatalog | null {
  if (!Array.isArray(presets) || (source === "packaged" && presets.length === 0)) return null;
  return {
    activePresetId: asText(activePresetId || fieldsOf(presets[0]).id || "standard"),
    presets: recordsOf(presets).flatMap(presetOf),
  };
}

function presetOf({
  id,
  label,
  description,
  capabilities,
  routing,
  enabled,
  env,
}: LooseRecord): ServiceModelPreset[] {
  if (!id || !isPlainRecord(env)) return [];
  const can = fieldsOf(capabilities);
  return [
    {
      id: asText(id),
      label: asText(label || id),
      description: asText(description),
      capabilities: { ...can, vision: Boolean(can.vision) },
      routing: recordOf(routing),
      enabled: enabled !== false,
      env: variablesOf(env, () => true),
    },
  ];
}

function providerOf({ id, label, baseUrl, protocol, models }: LooseRecord): ServiceProvider[] {
  const names = listOf(models).map(asText).filter(Boolean);
  if (!id || !baseUrl || names.length === 0) return [];
  return [
    {
      id: asText(id),
      label: asText(label || id),
      baseUrl: asText(baseUrl),
      protocol: protocol === "openai" ? "openai" : "anthropic",
      models: names,
    },
  ];
}

function rolloutOf(block: unknown): CharacterWorldsRollout | null {
  if (!isPlainRecord(block)) return null;
  return {
    enabled: block.enabled === true,
    compatibilityProfile: textOf(block.compatibilityProfile),
    minimumClientVersion: textOf(block.minimumClientVersion),
  };
}
