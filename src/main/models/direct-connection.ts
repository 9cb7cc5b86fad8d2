/*
 * Turns the engine's settings into what a direct request needs. The protocol is settled first,
 * because the form of the base URL and of the model id both depend on it.
 */
import type { ProductEnvironment } from "../config/index.ts";
import { isLoopbackBaseUrl } from "./presets/validation.ts";
import { connectionOf } from "./product-environment.ts";
import {
  anthropicUrl,
  detectProtocol,
  normalizeModelIdForProtocol,
  openaiUrl,
  parseBodyOverlay,
} from "./protocols.ts";

/** How the main process itself reaches the model that the engine reaches with these settings. */
export function directConnectionOf(env: ProductEnvironment) {
  const { baseUrl, apiKey, model } = connectionOf(env);
  const protocol = detectProtocol(baseUrl, env);
  // An overlay that does not parse ends as null below, so it does not keep the connection from
  // being built.
  const overlay = parseBodyOverlay(env.TOVIX_OPENCODE_BODY_OVERLAY_JSON);
  return {
    baseUrl: protocol === "anthropic" ? anthropicUrl(baseUrl) : openaiUrl(baseUrl),
    apiKey,
    needsKey: !isLoopbackBaseUrl(baseUrl),
    model: normalizeModelIdForProtocol(model, protocol),
    protocol,
    bodyOverlay: overlay.ok ? overlay.body : null,
  };
}
