/*
 * Keeps the user's choice of search provider and turns it into environment variables for the
 * search skill. Reads and changes both pass through resolve, which combines the stored choice with
 * the service's environment, finds the key for "iqs" and decides which provider is really in use.
 * The environment is asked for anew each time, so a key that arrives later takes effect without
 * saving again. Keys appear only in the spawn environment, not in the public settings.
 */
import { parseUrl } from "../../shared/addresses/index.ts";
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
const KEYLESS_PROVIDER = "duckduckgo";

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

type Choice = Pick<SearchSettings, "providerId" | "searxngUrl">;

/** It may hold an `iqsApiKey` that the user put there by hand. */
const document = recordDocument(() => userDataPath("search-settings.json"), { mode: OWNER_ONLY });

/** Without query and fragment; an instance may lie below a path. Empty for a blank text, null for one that is no web address. */
function normalizeSearxngUrl(value: unknown): string | null {
  const text = textOf(value).trim();
  if (!text) return "";
  const url = parseUrl(text);
  if (url?.protocol !== "http:" && url?.protocol !== "https:") return null;
  // The origin leaves out any user name and password. "/x/" becomes "/x", and a bare "/"
  // disappears.
  return url.origin + url.pathname.replace(/\/+$/, "");
}

/**
 * Stored values may have been edited by hand, so an unknown provider becomes the default and an
 * unusable address becomes blank.
 */
function choiceOf(stored: LooseRecord): Choice {
  return {
    providerId: PROVIDERS.find(({ id }) => id === stored.providerId)?.id ?? DEFAULT_PROVIDER,
    searxngUrl: normalizeSearxngUrl(stored.searxngUrl) ?? "",
  };
}

const iqsKeyOf = (env: Readonly<LooseRecord>) =>
  textOf(env.IQS_API_KEY).trim() || textOf(env.WEBSEARCH_IQS_API_KEY).trim();

/** Key and address come from one source: the service's proxy gets only the service's key, and only it gets a token. */
function resolveIqsAccess(remoteEnv: ProductEnvironment, stored: LooseRecord): { key: string; url: string } {
  const key = iqsKeyOf(remoteEnv);
  const url = (remoteEnv.WEBSEARCH_IQS_API_URL ?? "").trim();
  // A token or its placeholder means something only to the service's proxy, so without the proxy's
  // address it is passed over for the user's own key.
  const isToken = isGatewayToken(key) || key === GATEWAY_TOKEN_PLACEHOLDER;
  if (key && (url || !isToken)) return { key, url };
  // The first key that is not blank wins: the settings, then the hand-written file, then the
  // bundled settings.
  const ownKey =
    iqsKeyOf(loadSettingsEnv()) || textOf(stored.iqsApiKey).trim() || iqsKeyOf(readBundledSettingsEnv());
  // The blank address keeps the user's key from being sent to the service's proxy.
  return { key: ownKey, url: "" };
}

export interface WebSearchSettings {
  listSearchSettingsPublic(): SearchSettings;
  setSearchProvider(providerId: string): IpcResult<SearchSettings, "NOT_FOUND">;
  /** A blank text clears it. */
  setSearxngUrl(address: string): IpcResult<SearchSettings, "INVALID_URL">;
  /** What the search skill reads. */
  getSearchSpawnEnv(): Record<string, string>;
}

export function createSearchSettings(remoteEnv: () => ProductEnvironment): WebSearchSettings {
  function resolve(stored = document.readOr({})) {
    const choice = choiceOf(stored);
    const access = resolveIqsAccess(remoteEnv(), stored);
    // The choice itself is kept. Someone who picked "iqs" without a key searches through
    // "duckduckgo" until a key turns up.
    const inUseId = choice.providerId === "iqs" && !access.key ? KEYLESS_PROVIDER : choice.providerId;
    return { settings: { ...choice, inUseId, providers: PROVIDERS }, ...access };
  }

  function change(changed: Partial<Choice>): { ok: true } & SearchSettings {
    // The order of the spreads matters: the current record first keeps fields unknown to Choice,
    // such as iqsApiKey, then the cleaned choice replaces the stored one, and the change wins
    // last.
    const stored = document.update((current = {}) => ({ ...current, ...choiceOf(current), ...changed }));
    return { ok: true, ...resolve(stored).settings };
  }

  return {
    listSearchSettingsPublic: () => resolve().settings,
    setSearchProvider: (providerId) =>
      PROVIDERS.some(({ id }) => id === providerId)
        ? change({ providerId })
        : { ok: false, error: "NOT_FOUND" },
    setSearxngUrl(address) {
      const searxngUrl = normalizeSearxngUrl(address);
      // Only null is an error. A blank address is a valid change that clears the stored one.
      return searxngUrl === null ? { ok: false, error: "INVALID_URL" } : change({ searxngUrl });
    },
    getSearchSpawnEnv() {
      const { settings, key, url } = resolve();
      // Blank values leave their variable out altogether. The key is passed on whenever there is
      // one, even if another provider is in use.
      return {
        WEBSEARCH_PROVIDER: settings.inUseId,
        WEBSEARCH_IQS_ENGINE_TYPE: "LiteAdvanced",
        ...(settings.searxngUrl && { WEBSEARCH_SEARXNG_URL: settings.searxngUrl }),
        ...(key && { WEBSEARCH_IQS_API_KEY: key }),
        ...(url && { WEBSEARCH_IQS_API_URL: url }),
      };
    },
  };
}
