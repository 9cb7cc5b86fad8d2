import { isUrl } from "../../../shared/addresses/index.ts";
import { fieldsOf, listOf, textOf } from "../../../shared/values/index.ts";
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { type Command, createLog, errorText, type Log, setting, type Terminal } from "../../base/index.ts";
import { readPipedJson } from "../piped-input.ts";
import { searchDDG } from "./duckduckgo.ts";
import { searchIQS } from "./iqs.ts";
import type { Search, SearchProvider, SearchResult } from "./provider.ts";
import { searchWithSearXNG } from "./searxng.ts";

const PROVIDERS = new Map<string, SearchProvider>([
  ["searxng", searchWithSearXNG],
  ["duckduckgo", searchDDG],
]);

/** One search with the provider of the settings. The query never goes to another, also when that one fails. */
export const searchWeb: Command = async (terminal) => {
  const log = createLog(terminal, "websearch");
  try {
    const search = await readSearch(terminal, log);
    const id = setting(terminal.env, "WEBSEARCH_PROVIDER").toLowerCase();
    const provider = PROVIDERS.get(id);
    log("info", `Searching for: ${search.query} (${provider ? id : "iqs"})`);
    const results = await (provider ?? searchIQS)(search);
    terminal.print(resultList(results.filter(({ url }) => isWanted(url, search))));
  } catch (error) {
    log("error", errorText(error));
    terminal.markFailed();
  }
};

async function readSearch(terminal: Terminal, log: Log): Promise<Search> {
  const { env } = terminal;
  const input = fieldsOf(await readPipedJson(terminal));
  const query = textOf(input.query).trim();
  if (query.length < 2) throw new Error("Query must be at least 2 characters.");
  const domainsOf = (list: unknown) => listOf(list).map(textOf).filter(Boolean).map(normalizeDomain);
  const [allowed, blocked] = [domainsOf(input.allowed_domains), domainsOf(input.blocked_domains)];
  if (allowed.length && blocked.length)
    throw new Error("Cannot specify both allowed_domains and blocked_domains in the same request.");
  return { query, allowed, blocked, env, log, timeoutMs: Number(env.WEBSEARCH_TIMEOUT_MS) || 30_000 };
}

const normalizeDomain = (text: string) =>
  text
    .toLowerCase()
    .replace(/^(?:https?:\/\/)?(?:www\.)?/, "")
    .replace(/\/.*/s, "");

function isWanted(url: string, { allowed, blocked }: Search): boolean {
  if (!allowed.length && !blocked.length) return true;
  if (!isUrl(url)) return false;
  const host = normalizeDomain(new URL(url).hostname);
  const covers = (domain: string) => host === domain || host.endsWith(`.${domain}`);
  return allowed.length ? allowed.some(covers) : !blocked.some(covers);
}

function resultList(results: readonly SearchResult[]): string {
  const lines = results.flatMap((result) => [
    "  <result>",
    ...(["title", "url", "snippet"] as const).map(
      (name) => `    <${name}>${escapeXml(result[name])}</${name}>`,
    ),
    "  </result>",
  ]);
  return ["<search_results>", ...lines, "</search_results>"].join("\n");
}
