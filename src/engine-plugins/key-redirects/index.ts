import type { Plugin } from "@opencode-ai/plugin";

const KEY_HEADER = "x-api-key";
const MAX_REDIRECTS = 5;
/** The redirections that keep method and body. Any other makes a model request worthless anyway. */
const REPEATING_STATUSES = [307, 308];

const plainFetch = globalThis.fetch;

/** A redirection that is not followed is the answer, which the engine reports as a failed request. */
const fetchWithinOrigin = async (...[input, options]: Parameters<typeof fetch>): Promise<Response> => {
  if (input instanceof Request || !new Headers(options?.headers).has(KEY_HEADER))
    return plainFetch(input, options);
  let url = new URL(input);
  for (let followed = 0; ; followed += 1) {
    const response = await plainFetch(url, { ...options, redirect: "manual" });
    const location = REPEATING_STATUSES.includes(response.status) && response.headers.get("location");
    const next = location && URL.canParse(location, url.href) ? new URL(location, url) : null;
    if (next?.origin !== url.origin || followed === MAX_REDIRECTS) return response;
    await response.body?.cancel();
    url = next;
  }
};

// Once for all folders. The engine's `fetch` has members of its own.
globalThis.fetch = Object.assign(fetchWithinOrigin, plainFetch);

/**
 * Keeps a model's key at its own host. On a redirection to another one, `fetch` drops the header `Authorization`
 * but not `x-api-key`, in which the Anthropic-compatible protocol sends the key.
 */
export const KeyRedirectsPlugin: Plugin = async () => ({});
