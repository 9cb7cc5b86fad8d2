import { jsonOf, jsonPost, send, setting, textAt, valuesAt } from "../../base/index.ts";
import { resultsOf, type SearchProvider } from "./provider.ts";

const DEFAULT_URL = "https://cloud-iqs.aliyuncs.com/search/unified";

export const searchIQS: SearchProvider = async ({ query, allowed, blocked, timeoutMs, env, log }) => {
  const engineType = setting(env, "WEBSEARCH_IQS_ENGINE_TYPE") || "LiteAdvanced";
  log("info", `Searching via 阿里 IQS (${engineType})`);
  const key = setting(env, "WEBSEARCH_IQS_API_KEY");
  if (!key) throw new Error("阿里 IQS 未就绪，请重启应用或联系管理员。");
  const body = {
    query,
    engineType,
    contents: { mainText: false, markdownText: false, summary: false, rerankScore: true },
    advancedParams: {
      numResults: 10,
      includeSites: allowed.join(",") || undefined,
      excludeSites: blocked.join(",") || undefined,
    },
  };
  const request = jsonPost(setting(env, "WEBSEARCH_IQS_API_URL") || DEFAULT_URL, key, body, timeoutMs);
  const answer = await send({ ...request, headers: { ...request.headers, Accept: "application/json" } });
  const json = jsonOf(answer);
  if (!answer.ok) {
    const reason =
      textAt(json, "message", "Message", "error.message") || answer.statusText || "request failed";
    throw new Error(`阿里 IQS HTTP ${answer.status}: ${reason}`);
  }
  const results = resultsOf(valuesAt(json, "pageItems.*"), {
    url: ["link", "url"],
    snippet: ["snippet", "summary"],
  });
  if (!results.length) throw new Error("阿里 IQS returned no results");
  return results;
};
