import type { IpcResult, SearchSettings } from "../../shared/channels/index.ts";
import { type LooseRecord, textOf } from "../../shared/values/index.ts";
import { OWNER_ONLY, recordDocument } from "../base/index.ts";
import {
  loadSettingsEnv,
  type ProductEnvironment,
  readBundledSettingsEnv,
  userDataPath,
} from "../config/index.ts";
import { GATEWAY_TOKEN_PLACEHOLDER, isGatewayToken } from "../service/index.ts";

const DEFAULT_PROVIDER = "iqs";

const PROVIDERS = [
  {
    id: "iqs",
    label: "Alibaba IQS",
    description: "Direct connection, stable, compliant for commercial use. Built-in.",
  },
  {
    id: "searxng",
    label: "SearXNG",
    description: "Open-source metasearch engine, no tracking, no API key required.",
  },
  {
    id: "duckduckgo",
    label: "DuckDuckGo",
    description: "Direct DuckDuckGo Lite connection, no API key required.",
  },
];

/** It may hold an `iqsApiKey` that the user put there by hand. */
const document = recordDocument(() => userDataPath("search-settings.json"), { mode: OWNER_ONLY });

/** Scheme, host and port. Empty for a blank text, null for one that is no web address. */
function normalizeSearxngUrl(value: unknown): string | null {
  const text = textOf(value).trim();
  if (!text) return "";
  const url = URL.canParse(text) ? new URL(text) : null;
  return url?.protocol === "http:" || url?.protocol === "https:" ? url.origin : null;
}

function choiceOf(stored: LooseRecord): Omit<SearchSettings, "providers"> {
  return {
    providerId: PROVIDERS.find(({ id }) => id === stored.providerId)?.id ?? DEFAULT_PROVIDER,
    searxngUrl: normalizeSearxngUrl(stored.searxngUrl) ?? "",
  };
}

function change(changed: Partial<SearchSettings>): { ok: true } & SearchSettings {
  const stored = document.update((current = {}) => ({ ...current, ...choiceOf(current), ...changed }));
  return { ok: true, ...choiceOf(stored), providers: PROVIDERS };
}

export function listSearchSettingsPublic(): SearchSettings {
  return { ...choiceOf(document.readOr({})), providers: PROVIDERS };
}

export function setSearchProvider(providerId: string): IpcResult<SearchSettings, "NOT_FOUND"> {
  return PROVIDERS.some(({ id }) => id === providerId)
    ? change({ providerId })
    : { ok: false, error: "NOT_FOUND" };
}

/** A blank text clears it. */
export function setSearxngUrl(address: string): IpcResult<SearchSettings, "INVALID_URL"> {
  const searxngUrl = normalizeSearxngUrl(address);
  return searxngUrl === null ? { ok: false, error: "INVALID_URL" } : change({ searxngUrl });
}

const iqsKeyOf = (env: Readonly<LooseRecord>) =>
  textOf(env.IQS_API_KEY).trim() || textOf(env.WEBSEARCH_IQS_API_KEY).trim();

/** Key and address come from one source: the service's proxy gets only the service's key, and only it gets a token. */
function resolveIqsAccess(remoteEnv: ProductEnvironment, stored: LooseRecord): { key: string; url: string } {
  const key = iqsKeyOf(remoteEnv);
  const url = (remoteEnv.WEBSEARCH_IQS_API_URL ?? "").trim();
  const isToken = isGatewayToken(key) || key === GATEWAY_TOKEN_PLACEHOLDER;
  if (key && (url || !isToken)) return { key, url };
  const ownKey =
    iqsKeyOf(loadSettingsEnv()) || textOf(stored.iqsApiKey).trim() || iqsKeyOf(readBundledSettingsEnv());
  return { key: ownKey, url: "" };
}

/** What the search skill reads. */
export function getSearchSpawnEnv(remoteEnv: ProductEnvironment): Record<string, string> {
  const stored = document.readOr({});
  const { providerId, searxngUrl } = choiceOf(stored);
  const { key, url } = resolveIqsAccess(remoteEnv, stored);
  return {
    WEBSEARCH_PROVIDER: providerId,
    WEBSEARCH_IQS_ENGINE_TYPE: "LiteAdvanced",
    ...(searxngUrl && { WEBSEARCH_SEARXNG_URL: searxngUrl }),
    ...(key && { WEBSEARCH_IQS_API_KEY: key }),
    ...(url && { WEBSEARCH_IQS_API_URL: url }),
  };
}
