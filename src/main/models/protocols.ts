import { isPlainRecord } from "../base/index.ts";
import type { ProductEnvironment } from "../config/index.ts";
import type { ModelProtocol } from "./types.ts";

export { anthropicUrl, openaiUrl } from "../../shared/model-question/index.ts";

export interface ProviderSpec {
  readonly providerID: string;
  /** The engine's adapter for this kind of gateway. */
  readonly npm: string;
}

export const OPENCODE_PROVIDER_DEFAULTS: Readonly<Record<ModelProtocol, ProviderSpec>> = {
  anthropic: { providerID: "anthropic", npm: "@ai-sdk/anthropic" },
  openai: { providerID: "tovix", npm: "@ai-sdk/openai-compatible" },
};

export function normalizeProtocol(value: unknown): ModelProtocol | "" {
  const named = typeof value === "string" ? value.toLowerCase() : "";
  return named === "anthropic" || named === "openai" ? named : "";
}

/** The protocol that is named. Older settings name none: there the address tells. */
export function protocolOf(named: unknown, baseUrl: string): ModelProtocol {
  return normalizeProtocol(named) || (/\/anthropic(\/|$)/i.test(baseUrl) ? "anthropic" : "openai");
}

export function detectProtocol(baseUrl: string, env: ProductEnvironment): ModelProtocol {
  return protocolOf(env.TOVIX_OPENCODE_PROTOCOL, baseUrl);
}

export function resolveOpencodeProviderSpec(
  env: ProductEnvironment,
  protocol: ModelProtocol = "openai",
): ProviderSpec {
  const defaults = OPENCODE_PROVIDER_DEFAULTS[protocol] ?? OPENCODE_PROVIDER_DEFAULTS.openai;
  const wanted = (env.TOVIX_OPENCODE_PROVIDER_ID ?? "").trim();
  // The adapter is code that the engine loads: a setting may confirm it, never choose another.
  return { providerID: /^[\w-]{1,64}$/.test(wanted) ? wanted : defaults.providerID, npm: defaults.npm };
}

/** One model is sold under a name with a remark in brackets that chat gateways do not know. */
export function normalizeModelIdForProtocol(modelId: string, protocol: ModelProtocol = "anthropic"): string {
  const id = modelId.trim();
  return protocol === "openai" && /^deepseek-v4-pro\[[^\]]+\]$/i.test(id) ? "deepseek-v4-pro" : id;
}

export type BodyOverlay =
  | { readonly ok: true; readonly body: Readonly<Record<string, unknown>> | null }
  | { readonly ok: false; readonly error: string };

/** Fields that are added to every model request; blank means none. */
export function parseBodyOverlay(value: unknown): BodyOverlay {
  const text = String(value ?? "").trim();
  if (!text) return { ok: true, body: null };
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    return { ok: false, error: "TOVIX_OPENCODE_BODY_OVERLAY_JSON is not valid JSON" };
  }
  return isPlainRecord(body)
    ? { ok: true, body }
    : { ok: false, error: "TOVIX_OPENCODE_BODY_OVERLAY_JSON must be a JSON object" };
}
