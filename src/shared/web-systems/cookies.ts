import { isSecureAddress, isUrl, parseUrl } from "../addresses/index.ts";
import { isHostAllowed } from "./allow-list.ts";
import type { StorageState, StoredCookie } from "./storage-state.ts";

type CookieJar = Pick<StorageState, "cookies">;

export const bareDomain = (domain: string) => domain.replace(/^\./, "").toLowerCase();

/** In stored order. A `Secure` cookie goes only over https or to this machine. Expiry is left to the server. */
export function cookiesFor(url: string, { cookies }: CookieJar): StoredCookie[] {
  if (!isUrl(url)) return [];
  const { hostname, pathname } = new URL(url);
  return cookies.filter(
    ({ domain, path, secure }) =>
      isHostAllowed(hostname, [bareDomain(domain)]) &&
      pathname.startsWith(path) &&
      (!secure || isSecureAddress(url)),
  );
}

/** Empty when no cookie applies. */
export function cookieHeaderFor(url: string, jar: CookieJar): string {
  return cookiesFor(url, jar)
    .map(({ name, value }) => `${name}=${value}`)
    .join("; ");
}

function splitPair(piece: string): [name: string, value: string] {
  const [name = "", ...value] = piece.split("=");
  return [name.trim(), value.join("=").trim()];
}

/** The cookies of an answer's `Set-Cookie` headers. As in a browser, a host cannot set one for a foreign domain. */
export function parseSetCookies(headers: readonly string[], url: string): StoredCookie[] {
  const host = parseUrl(url)?.hostname ?? "";
  return headers.flatMap((header) => {
    const [[name, value] = ["", ""], ...pairs] = header.split(";").map(splitPair);
    const attributes = new Map(pairs.map(([key, text]) => [key.toLowerCase(), text]));
    const domain = bareDomain(attributes.get("domain") || host);
    if (!name || !isHostAllowed(host, [domain])) return [];
    const path = attributes.get("path") || "/";
    return [{ name, value, domain, path, ...(attributes.has("secure") && { secure: true }) }];
  });
}

/** Changes the state in place, and answers how many cookies were replaced or added. */
export function mergeCookiesIntoStorageState(jar: CookieJar, fresh: readonly StoredCookie[]): number {
  for (const { domain: freshDomain, ...cookie } of fresh) {
    const domain = bareDomain(freshDomain);
    const stored = jar.cookies.find((one) => one.name === cookie.name && bareDomain(one.domain) === domain);
    if (stored) Object.assign(stored, cookie);
    else jar.cookies.push({ ...cookie, domain });
  }
  return fresh.length;
}
