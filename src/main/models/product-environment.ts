import { loadSettingsEnv, normalizeToTovixEnv, type ProductEnvironment } from "../config/index.ts";
import { catalogueSaysItSees } from "./presets/provider-catalog.ts";

/** Where model settings come from, weakest first. */
export interface EnvironmentLayers {
  readonly settings: ProductEnvironment;
  readonly remote: ProductEnvironment;
  readonly preset: ProductEnvironment;
  /** The user's own address and key. */
  readonly own: ProductEnvironment;
}

/** Where calls go and what they carry. These belong together: they are never taken from different owners. */
const ENDPOINT_KEYS = [
  "TOVIX_API_BASE_URL",
  "TOVIX_OPENCODE_BASE_URL",
  "TOVIX_API_KEY",
  "TOVIX_OPENCODE_API_KEY",
  "TOVIX_OPENCODE_PROTOCOL",
  "TOVIX_OPENCODE_PROVIDER_ID",
  "TOVIX_OPENCODE_PROVIDER_NPM",
  "TOVIX_GATEWAY_PROVIDER",
];

const ENDPOINT_AND_MODEL_KEYS = [...ENDPOINT_KEYS, "TOVIX_OPENCODE_MODEL", "TOVIX_MODEL_VISION"];

/** What holds for one model only. */
const MODEL_KEYS = [
  "TOVIX_OPENCODE_MODEL",
  "TOVIX_MODEL_VISION",
  "TOVIX_MODEL",
  "TOVIX_MODEL_HAIKU",
  "TOVIX_MODEL_SONNET",
  "TOVIX_MODEL_OPUS",
  "TOVIX_SUBAGENT_MODEL",
  "TOVIX_CONTEXT_WINDOW_TOKENS",
  "TOVIX_MAX_OUTPUT_TOKENS",
  "TOVIX_CONTEXT_TOKEN_BUDGET",
  "TOVIX_MODEL_CAPABILITY_GRADE",
  "TOVIX_MODEL_RECIPES",
  "TOVIX_OPENCODE_BODY_OVERLAY_JSON",
  "TOVIX_OPENCODE_SYSTEM_PROMPT_MAX_CHARS",
  "TOVIX_OPENCODE_TOOL_COMPAT",
  "TOVIX_TLS_SKIP_VERIFY",
];

/** The rest (vision, media, search) is shared by all models. */
const CONNECTION_KEYS = [...ENDPOINT_KEYS, ...MODEL_KEYS];

const without = (env: ProductEnvironment, keys: readonly string[]): ProductEnvironment =>
  Object.fromEntries(Object.entries(env).filter(([key]) => !keys.includes(key)));

/** Address, key and model as the engine reads them. */
export function connectionOf(env: ProductEnvironment) {
  const first = (...values: (string | undefined)[]) =>
    values.map((value) => value?.trim()).find(Boolean) ?? "";
  return {
    baseUrl: first(env.TOVIX_OPENCODE_BASE_URL, env.TOVIX_API_BASE_URL),
    apiKey: first(env.TOVIX_OPENCODE_API_KEY, env.TOVIX_API_KEY),
    model: first(env.TOVIX_OPENCODE_MODEL, env.TOVIX_MODEL),
  };
}

/** For a model that no preset describes, as that of the settings file. */
export function seesPicturesBy(env: ProductEnvironment): boolean {
  if (env.TOVIX_MODEL_VISION) return env.TOVIX_MODEL_VISION === "1";
  return catalogueSaysItSees(connectionOf(env).model) === true;
}

/** The two layers under every preset. */
export function readBaseLayers(
  remoteEnv: ProductEnvironment,
): Pick<EnvironmentLayers, "settings" | "remote"> {
  return { settings: loadSettingsEnv(), remote: normalizeToTovixEnv(remoteEnv) };
}

/**
 * Later layers win. One that names an address or a key takes nothing of another owner's connection, and one that names
 * a model nothing that was said of another: its window, for instance.
 */
export function mergeEnvironment({ settings, remote, preset, own }: EnvironmentLayers): ProductEnvironment {
  if (Object.keys(own).length > 0) {
    const replaced = connectionOf(preset).model ? CONNECTION_KEYS : ENDPOINT_AND_MODEL_KEYS;
    return { ...without({ ...settings, ...remote }, replaced), ...without(preset, ENDPOINT_KEYS), ...own };
  }
  const service = { ...remote, ...preset };
  const { baseUrl, apiKey, model } = connectionOf(service);
  const replaced = [...(baseUrl || apiKey ? ENDPOINT_AND_MODEL_KEYS : []), ...(model ? MODEL_KEYS : [])];
  return { ...without(settings, replaced), ...service };
}

/** What the presets beside the active one stand on. */
export function sharedEnvironment({ settings, remote }: EnvironmentLayers): ProductEnvironment {
  return without({ ...settings, ...remote }, CONNECTION_KEYS);
}
