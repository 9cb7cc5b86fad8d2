import { createOpencodeClient, type OpencodeClient } from "@opencode-ai/sdk/v2/client";
import { type EngineLogin, headersOf } from "./engine-login.ts";
import { isDecodable } from "./session-folders.ts";

/** A client for the engine as a whole, or for one folder. Loaded only beside the engine: with it comes all of `fetch`. */
export function connectEngine(login: EngineLogin, directory?: string): OpencodeClient {
  return createOpencodeClient({
    baseUrl: login.baseUrl,
    headers: headersOf(login),
    fetch: (input, init) => fetch(input instanceof Request ? withExactFolder(input) : input, init),
    ...(directory ? { directory } : {}),
  });
}

/**
 * The engine decodes this parameter once more than an address is: "My%20Project" would be another folder. A session's
 * own folder it decodes at every request that names the session, so a new one is given it in that form.
 */
function withExactFolder(request: Request): Request {
  const url = new URL(request.url);
  const directory = url.searchParams.get("directory");
  if (!directory) return request;
  const isNewSession = request.method === "POST" && url.pathname === "/session";
  const stored = isNewSession && isDecodable(directory) ? directory.replaceAll("%", "%25") : directory;
  url.searchParams.set("directory", encodeURIComponent(stored));
  return new Request(url, request);
}
