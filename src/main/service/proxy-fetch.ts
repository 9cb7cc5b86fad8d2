import { isLoopbackUrl } from "../../shared/addresses/index.ts";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import type { Fetch } from "./types.ts";

const PROXY_VARIABLES = ["HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "http_proxy"];

let proxies: Promise<unknown> | undefined;

export const mayUseProxy = (url: string): boolean =>
  !isLoopbackUrl(url) && PROXY_VARIABLES.some((name) => process.env[name]);

/** The standard fetch, through the proxy that the environment names. Requests to this machine never go through one. */
export const proxyAwareFetch: Fetch = async (url, options) => {
  if (!mayUseProxy(String(url))) return fetch(url, options);
  proxies ??= import("undici").then(({ EnvHttpProxyAgent }) => new EnvHttpProxyAgent());
  return fetch(url, { ...options, dispatcher: await proxies } as RequestInit).catch(tellProxyRefusal);
};

/** The client reports a proxy that refuses as a request that was cancelled. */
function tellProxyRefusal(error: unknown): never {
  const { message } = fieldsOf(fieldsOf(fieldsOf(error).cause).cause);
  const status = /^Proxy response \((\d+)\)/.exec(textOf(message))?.[1];
  if (!status) throw error;
  const refusal = new Error(`The proxy refused the connection (HTTP ${status}).`);
  // With any other status it says that it cannot reach the host itself.
  const code = status.startsWith("4") ? "PROXY_REFUSED" : "EHOSTUNREACH";
  throw new TypeError("fetch failed", { cause: Object.assign(refusal, { code }) });
}
