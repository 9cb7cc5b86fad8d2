/*
 * Works out where updates are looked for, and whether an address belongs to one of those places.
 * For the manifest and the feed base an environment variable goes before the edition's download
 * host, and without either the address is empty. The variables are read on each call, so a change
 * to them counts at once.
 */
import { isSecureAddress, isUrl } from "../../shared/addresses/index.ts";
import { firstText, textOf } from "../../shared/values/index.ts";
import { appEdition } from "../config/index.ts";
import { normalizeBaseUrl } from "../service/index.ts";

export const currentPlatformKey = (): string => `${process.platform}-${process.arch}`;

/** No host is built in: a publisher names its own as `downloadBaseUrl` in the edition file. Empty without one. */
function onDownloadHost(pathname: string): string {
  // Without a host the result stays empty, not a bare path such as `/app/updates/latest.json`.
  const host = normalizeBaseUrl(textOf(appEdition().downloadBaseUrl));
  return host && `${host}${pathname}`;
}

export const defaultManifestUrl = (): string =>
  firstText(process.env.TOVIX_UPDATE_MANIFEST_URL, onDownloadHost("/app/updates/latest.json"));

export const defaultAutoUpdateBaseUrl = (): string =>
  firstText(process.env.TOVIX_AUTO_UPDATE_BASE_URL, onDownloadHost("/app/auto-updates"));

const fixedFeedUrl = () => normalizeBaseUrl(process.env.TOVIX_AUTO_UPDATE_FEED_URL);

/** This machine's feed of stable releases; empty when no address is set. */
export function deriveAutoFeedUrl(): string {
  // A fixed feed address is used as it is. Otherwise the machine's key is added to the base: on
  // `linux-x64` the feed ends in `/linux-x64/stable`.
  const base = normalizeBaseUrl(defaultAutoUpdateBaseUrl());
  return fixedFeedUrl() || (base && `${base}/${encodeURIComponent(currentPlatformKey())}/stable`);
}

export function trustedUpdateOrigins(serviceBaseUrl: string): Set<string> {
  const addresses = [defaultManifestUrl(), defaultAutoUpdateBaseUrl(), fixedFeedUrl(), serviceBaseUrl];
  // `new URL` throws on text that is no address, so unset ones are dropped first. Only scheme,
  // host and port are kept; paths play no part.
  return new Set(addresses.filter((url) => isUrl(url)).map((url) => new URL(url).origin));
}

export function isTrustedUpdateUrl(url: string, serviceBaseUrl: string): boolean {
  return isUrl(url) && isSecureAddress(url) && trustedUpdateOrigins(serviceBaseUrl).has(new URL(url).origin);
}

export function getUpdateSettings() {
  return {
    ok: true,
    manifestUrl: defaultManifestUrl(),
    autoUpdateBaseUrl: defaultAutoUpdateBaseUrl(),
    autoFeedUrl: deriveAutoFeedUrl(),
    configurable: false,
  } as const;
}

/**
 * Unset counts as yes, and so does any other word: ` Off ` gives false, `no` gives true.
 */
export const downloadsInBackground = (): boolean =>
  !/^(?:0|false|off)$/i.test(process.env.TOVIX_UPDATE_SILENT?.trim() ?? "");
