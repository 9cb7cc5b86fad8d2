import type { Plugin } from "@opencode-ai/plugin";
import { parseUrl } from "../../shared/addresses/index.ts";

const KEY_HEADER = "x-api-key";
const MAX_REDIRECTS = 5;
/** The redirections that keep method and body. Any other makes a model request worthless anyway. */
const REPEATING_STATUSES = [307, 308];
/** A shorter one stands in for a key at a local model, and may be part of ordinary words. */
const SHORTEST_KEY = 8;

const plainFetch = globalThis.fetch;

/** A redirection that is not followed is the answer, which the engine reports as a failed request. */
async function fetchWithinOrigin(input: string | URL, options?: RequestInit): Promise<Response> {
  let url = new URL(input);
  for (let followed = 0; ; followed += 1) {
    const response = await plainFetch(url, { ...options, redirect: "manual" });
    const location = REPEATING_STATUSES.includes(response.status) && response.headers.get("location");
    const next = location ? parseUrl(location, url.href) : null;
    if (next?.origin !== url.origin || followed === MAX_REDIRECTS) return response;
    await response.body?.cancel();
    url = next;
  }
}

/** Some services repeat the key that they refuse, and the engine logs and stores what they say. */
async function withoutKey(refusal: Response, key: string): Promise<Response> {
  const { status, statusText, headers } = refusal;
  const text = (await refusal.text()).replaceAll(key, "[redacted]");
  return new Response(text, { status, statusText, headers });
}

const fetchWithKey = async (...[input, options]: Parameters<typeof fetch>): Promise<Response> => {
  if (input instanceof Request) return plainFetch(input, options);
  const headers = new Headers(options?.headers);
  const ownHeader = headers.get(KEY_HEADER);
  const response = await (ownHeader === null ? plainFetch : fetchWithinOrigin)(input, options);
  const key = ownHeader ?? headers.get("authorization")?.replace(/^Bearer /i, "") ?? "";
  return response.status >= 400 && key.length >= SHORTEST_KEY ? withoutKey(response, key) : response;
};

// Once for all folders. The engine's `fetch` has members of its own.
globalThis.fetch = Object.assign(fetchWithKey, plainFetch);

/**
 * Keeps a model's key at its own host, and out of what is stored of its answers. On a redirection to another host,
 * `fetch` drops the header `Authorization` but not `x-api-key`, in which the Anthropic-compatible protocol sends the key.
 */
export const KeyRedirectsPlugin: Plugin = async () => ({});
