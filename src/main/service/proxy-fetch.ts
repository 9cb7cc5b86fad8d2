import { isLoopbackUrl } from "../../shared/addresses/index.ts";
import type { Fetch } from "./types.ts";

const PROXY_VARIABLES = ["HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "http_proxy"];

let proxies: Promise<unknown> | undefined;

export const mayUseProxy = (url: string): boolean =>
  !isLoopbackUrl(url) && PROXY_VARIABLES.some((name) => process.env[name]);

/** The standard fetch, through the proxy that the environment names. Requests to this machine never go through one. */
export const proxyAwareFetch: Fetch = async (url, options) => {
  if (!mayUseProxy(String(url))) return fetch(url, options);
  proxies ??= import("undici").then(({ EnvHttpProxyAgent }) => new EnvHttpProxyAgent());
  return fetch(url, { ...options, dispatcher: await proxies } as RequestInit);
};
