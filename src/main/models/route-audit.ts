import { parseUrl } from "../../shared/addresses/index.ts";
import type { ProductEnvironment } from "../config/index.ts";
import { GATEWAY_TOKEN_PLACEHOLDER, isGatewayToken } from "../service/index.ts";
import { connectionOf } from "./product-environment.ts";
import type { ModelRouteSummary } from "./types.ts";

const PROVIDER_KEY = /^(?:[sa]k[-_]|AIza|ya29\.|xox[baprs]-)/i;

/** An address without its query, fragment, user name and password. */
function safeUrlSummary(raw: string) {
  const none = { baseUrl: "", host: "", path: "", relative: false, invalid: false };
  if (!raw) return none;
  // Two slashes begin a host, and a password may stand before it.
  if (/^\/(?![/\\])/.test(raw)) {
    const [path = ""] = raw.split(/[?#]/);
    return { ...none, baseUrl: path, path, relative: true };
  }
  const url = parseUrl(raw);
  // Without a host, "user:password@host" parses as a scheme and a path.
  if (!url?.host) return { ...none, baseUrl: "invalid-url", invalid: true };
  const path = url.pathname || "/";
  return { ...none, baseUrl: `${url.protocol}//${url.host}${path}`, host: url.host, path };
}

function keyKind(key: string): ModelRouteSummary["keyKind"] {
  if (!key) return "missing";
  if (key === GATEWAY_TOKEN_PLACEHOLDER) return "gateway-placeholder";
  if (isGatewayToken(key)) return "gateway-token";
  return PROVIDER_KEY.test(key) ? "provider-key" : "configured-secret";
}

export const isLlmPath = (path: string) => path === "/llm" || path.startsWith("/llm/");

function gatewayProviderFromPath(path: string): string {
  const [first, second = ""] = path.split("/").filter(Boolean);
  return first === "llm" && second !== "v1" && second !== "messages" ? second : "";
}

/** Where the model calls of these settings go, told so that it may be logged and sent. */
export function classifyModelRoute(env: ProductEnvironment = {}): ModelRouteSummary {
  const { baseUrl, apiKey, model } = connectionOf(env);
  const url = safeUrlSummary(baseUrl);
  const kind = keyKind(apiKey);
  const marker = (env.TOVIX_GATEWAY_PROVIDER ?? "").trim();
  const pathProvider = gatewayProviderFromPath(url.path);
  const markers = [
    marker && "TOVIX_GATEWAY_PROVIDER",
    (pathProvider || isLlmPath(url.path)) && "llm-path",
    kind.startsWith("gateway-") && kind,
  ].filter((sign): sign is string => Boolean(sign));
  const plainRoute = baseUrl || apiKey ? "direct" : "unconfigured";
  const validRoute = markers.length ? "gateway" : plainRoute;
  const route = url.invalid ? "invalid" : validRoute;
  const isGateway = route === "gateway";
  const provider = marker || pathProvider;
  const warnings = [
    url.invalid && "invalid-model-base-url",
    isGateway && kind === "provider-key" && "gateway-route-has-provider-key-shape",
    route === "direct" && !baseUrl && "direct-route-missing-base-url",
    isGateway && !provider && "gateway-provider-not-explicit",
  ].filter((warning) => warning !== false);
  return {
    route,
    isGateway,
    provider,
    model,
    protocol: (env.TOVIX_OPENCODE_PROTOCOL ?? "").trim(),
    baseUrl: url.baseUrl,
    baseHost: url.host,
    basePath: url.path,
    baseUrlRelative: url.relative,
    keyKind: kind,
    markers,
    warnings,
  };
}
