import { isUrl } from "../../../shared/addresses/index.ts";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import { send } from "../../base/index.ts";
import type { Search, SearchResult } from "./provider.ts";

const LITE_PAGE = "https://lite.duckduckgo.com/lite/";

const HEADERS = {
  "User-Agent":
    "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 Safari/537.36",
  Accept: "text/html,application/xhtml+xml",
};

export async function searchDDG(
  { query, timeoutMs, log }: Search,
  endpoint = LITE_PAGE,
): Promise<SearchResult[]> {
  log("info", "Searching via DuckDuckGo Lite");
  const url = `${endpoint}?q=${encodeURIComponent(query)}`;
  const { ok, status, body } = await send({ url, headers: HEADERS, timeoutMs });
  if (!ok) throw new Error(`DuckDuckGo returned HTTP ${status}`);
  const page = body.toString();
  if (page.includes("DDG.deep.anomalyDetectionBlock"))
    throw new Error("DuckDuckGo rate-limited this request. Please retry later.");
  const results = [...page.matchAll(/<a(\s[^>]*)>(.*?)<\/a>/gis)].flatMap(
    ([, attributes = "", inner = ""]) => {
      const href = /\shref=(["'])(.+?)\1/is.exec(attributes)?.[2];
      const title = decodeXml(inner.replace(/<[^>]*>/g, "")).trim();
      const isResult = /\sclass=(["'])result-link\1/i.test(attributes);
      return isResult && href && title ? [{ title, url: targetOf(decodeXml(href)), snippet: "" }] : [];
    },
  );
  if (!results.length) throw new Error("DuckDuckGo returned no results");
  return results;
}

/** A result links to the search engine's own redirection, which carries the target in `uddg`. */
function targetOf(href: string): string {
  const url = href.startsWith("//") ? `https:${href}` : href;
  const target = isUrl(url) ? new URL(url).searchParams.get("uddg") : null;
  if (!target) return url;
  // A target that is an address by now has its own escapes, which a second decoding would break.
  return /^https?%3a/i.test(target) ? (new URLSearchParams(`u=${target}`).get("u") ?? href) : target;
}
