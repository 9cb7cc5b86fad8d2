import { type ProductEnvironment, readSettingsLayers, settingIn } from "../../config/index.ts";
import { secureBaseUrl } from "../../service/index.ts";

export interface EmbeddingConfig {
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly model: string;
}

const DEFAULT_EMBEDDING_MODEL = "text-embedding-v3";
const DEFAULT_BASE_URL = "https://dashscope.aliyuncs.com/compatible-mode/v1";
const KEY_NAMES = ["TOVIX_EMBEDDING_API_KEY", "EMBEDDING_API_KEY", "DASHSCOPE_API_KEY"];
const ADDRESS_NAMES = ["TOVIX_EMBEDDING_BASE_URL", "DASHSCOPE_BASE_URL"];

/** Null when embeddings are switched off, or no key has an address that it may go to. */
export function resolveEmbeddingConfig(
  getRemoteRuntimeEnvSync: () => ProductEnvironment,
): EmbeddingConfig | null {
  const { env } = process;
  const layers = readSettingsLayers(getRemoteRuntimeEnvSync);
  const setting = (name: string) => settingIn([env, ...layers], [name]);
  const switched = env.TOVIX_MEMORY_EMBEDDING ?? setting("TOVIX_MEMORY_EMBEDDING");
  if (/^(?:0|false|off)$/i.test(switched.trim())) return null;

  const owner = env.TOVIX_EMBEDDING_API_KEY ? env : layers.find((layer) => settingIn([layer], KEY_NAMES));
  if (!owner) return null;
  // The address comes from the key's own source. A key that may be meant for another source's address goes nowhere.
  const address =
    settingIn([owner], ADDRESS_NAMES) || (setting("TOVIX_EMBEDDING_BASE_URL") ? "" : DEFAULT_BASE_URL);
  const baseUrl = secureBaseUrl(address);
  const model = setting("TOVIX_EMBEDDING_MODEL") || DEFAULT_EMBEDDING_MODEL;
  return baseUrl ? { baseUrl, apiKey: settingIn([owner], KEY_NAMES), model } : null;
}
