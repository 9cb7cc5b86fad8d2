import { baseSetting, errorText, send, valuesAt } from "../../base/index.ts";
import { resultsOf, type Search, type SearchResult } from "./provider.ts";

const PUBLIC_INSTANCES = [
  "https://searx.be",
  "https://priv.au",
  "https://search.inetol.net",
  "https://searx.tiekoetter.com",
  "https://opnxng.com",
  "https://baresearch.org",
];

const HEADERS = {
  "User-Agent": "Mozilla/5.0 (compatible; TovixWorkbench/1.0; +https://github.com)",
  Accept: "application/json",
};

/** The user's own instance comes first. */
export async function searchWithSearXNG(search: Search, others = PUBLIC_INSTANCES): Promise<SearchResult[]> {
  const { env, log } = search;
  let lastError: unknown = new Error("No search results from any SearXNG instance");
  for (const instance of new Set([baseSetting(env, "WEBSEARCH_SEARXNG_URL"), ...others].filter(Boolean))) {
    log("info", `Searching via SearXNG: ${instance}`);
    try {
      const results = await ask(instance, search);
      if (results.length) {
        log("info", `Got ${results.length} results from ${instance}`);
        return results;
      }
      log("warn", `No results from ${instance}, trying next instance`);
    } catch (error) {
      lastError = error;
      log("warn", `${instance} failed: ${errorText(error)}`);
    }
  }
  throw lastError;
}

async function ask(instance: string, { query, timeoutMs }: Search): Promise<SearchResult[]> {
  const url = `${instance}/search?q=${encodeURIComponent(query)}&format=json`;
  const { ok, status, body } = await send({ url, headers: HEADERS, timeoutMs });
  if (!ok) throw new Error(`SearXNG ${instance} returned HTTP ${status}`);
  const items = valuesAt(JSON.parse(body.toString()), "results.*");
  return resultsOf(items, { url: ["url"], snippet: ["content", "snippet"] });
}
