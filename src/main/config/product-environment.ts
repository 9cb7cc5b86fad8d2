import { LEGACY_TO_TOVIX } from "./engine-settings-keys.ts";

/** Model and provider settings under the product's own names. Values are never empty in a normalized one. */
export type ProductEnvironment = Readonly<Record<string, string>>;

/** The names under which skill scripts and workspace apps look for the model connection. */
export const TOVIX_TO_ENGINE: readonly (readonly [product: string, engine: string])[] = [
  ["TOVIX_API_BASE_URL", "ANTHROPIC_BASE_URL"],
  ["TOVIX_API_KEY", "ANTHROPIC_AUTH_TOKEN"],
  ["TOVIX_MODEL", "ANTHROPIC_MODEL"],
  ["TOVIX_MODEL_OPUS", "ANTHROPIC_DEFAULT_OPUS_MODEL"],
  ["TOVIX_MODEL_SONNET", "ANTHROPIC_DEFAULT_SONNET_MODEL"],
  ["TOVIX_MODEL_HAIKU", "ANTHROPIC_DEFAULT_HAIKU_MODEL"],
  ["TOVIX_SUBAGENT_MODEL", "CLAUDE_CODE_SUBAGENT_MODEL"],
  ["TOVIX_EFFORT_LEVEL", "CLAUDE_CODE_EFFORT_LEVEL"],
];

/** Settings that the engine's children read under their own names. */
export const PASSTHROUGH_KEYS: readonly string[] = [
  "TOVIX_IMAGE_PROVIDER",
  "TOVIX_VIDEO_PROVIDER",
  "TOVIX_SPEECH_PROVIDER",
];

export const PASSTHROUGH_PREFIXES: readonly string[] = [
  "TOVIX_OPENCODE_",
  "TOVIX_MEDIA_",
  "TOVIX_GPU_",
  "VISION_",
  "DASHSCOPE_",
  "ALIYUN_BAILIAN_",
  "VOLCENGINE_",
  "ARK_",
  "KLING_",
  "MINIMAX_",
  "ZHIPU_",
  "BIGMODEL_",
  // Without an underscore on purpose: it covers API_TIMEOUT_MS.
  "API_TIMEOUT",
];

const LEGACY_NAMES = new Map(LEGACY_TO_TOVIX);

const passesThrough = (key: string) =>
  PASSTHROUGH_KEYS.includes(key) || PASSTHROUGH_PREFIXES.some((prefix) => key.startsWith(prefix));

/** Brings settings of any age to the product's names. A product name wins over an earlier one. */
export function normalizeToTovixEnv(settings: unknown): Record<string, string> {
  const normalized = new Map<string, string>();
  if (typeof settings !== "object" || settings === null) return {};
  for (const [key, value] of Object.entries(settings)) {
    if (value === undefined || value === null || value === "") continue;
    const current = LEGACY_NAMES.get(key);
    if (current === undefined) normalized.set(key, String(value));
    else if (!normalized.has(current)) normalized.set(current, String(value));
  }
  return Object.fromEntries(normalized);
}

/** What the engine's children get of the product environment; everything else stays in the application. */
export function toEngineEnv(env: ProductEnvironment): Record<string, string> {
  const renamed = TOVIX_TO_ENGINE.flatMap(([product, engine]) => {
    const value = env[product];
    return value ? [[engine, value] as const] : [];
  });
  return Object.fromEntries([...renamed, ...Object.entries(env).filter(([key]) => passesThrough(key))]);
}

export function pickModelId(env: ProductEnvironment): string {
  return env.TOVIX_MODEL ?? "";
}
