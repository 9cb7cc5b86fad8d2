import { isUrl, parseUrl } from "../addresses/index.ts";
/** The lower-case host name of a URL or of a bare domain, without port and path. Empty for a blank text. */
export function normalizeDomain(text: string): string {
  const trimmed = text.trim();
  const url = trimmed.includes("://") ? trimmed : `https://${trimmed}`;
  if (isUrl(url)) return new URL(url).hostname.toLowerCase();
  return trimmed.toLowerCase().replace(/[/:].*/s, "");
}

/** Host names in their given order, each once and none empty. */
export function normalizeAllowList(domains: readonly string[]): string[] {
  return [...new Set(domains.map(normalizeDomain).filter(Boolean))];
}

/** A domain covers itself and its subdomains, but not a host that only ends with the same letters. */
export function isHostAllowed(host: string, allowedDomains: readonly string[]): boolean {
  return allowedDomains.some((domain) => domain !== "" && (host === domain || host.endsWith(`.${domain}`)));
}

/** Only http and https, on any port. `allowedDomains` are normalized already. */
export function isUrlAllowed(url: string, allowedDomains: readonly string[]): boolean {
  if (!isUrl(url)) return false;
  const { protocol, hostname } = new URL(url);
  return ["http:", "https:"].includes(protocol) && isHostAllowed(hostname, allowedDomains);
}

/** Empty when the reference cannot be resolved. */
export function joinUrl(base: string, reference: string): string {
  return parseUrl(reference, base)?.href ?? "";
}
