import type { Refusal } from "../../../shared/channels/index.ts";

const MAX_URL_CHARS = 512;
const API_KEY_RE = /^[ -~]{8,512}$/;
const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "[::1]"];

export const refused = <Code extends string>(error: Code): Refusal<Code> => ({ ok: false, error });

/** The root of an interface in its normal form. Null for an operation's address, and for one with a login in it. */
export function validateBaseUrl(value: string | undefined): string | null {
  const text = (value ?? "").trim();
  if (text.length > MAX_URL_CHARS || !/^https?:\/\/./i.test(text) || !URL.canParse(text)) return null;
  const { username, password, pathname, href } = new URL(text);
  if (username || password || /\/(?:chat\/completions|messages)\/*$/i.test(pathname)) return null;
  return href.replace(/\/+$/, "");
}

export function isLoopbackBaseUrl(baseUrl: string): boolean {
  return URL.canParse(baseUrl) && LOOPBACK_HOSTS.includes(new URL(baseUrl).hostname);
}

/** No new key will do where one is stored, and at an endpoint on this machine. */
export function validateApiKey(newKey: string, baseUrl: string, hasStoredKey: boolean): boolean {
  return newKey ? API_KEY_RE.test(newKey) : hasStoredKey || isLoopbackBaseUrl(baseUrl);
}

/** A stored key was given for one scheme, host and port. A blank key field does not carry it to another. */
export function wouldMoveKey(
  stored: { readonly baseUrl: string; readonly key: unknown } | null,
  baseUrl: string,
  newKey: string,
): boolean {
  if (newKey || !stored?.key) return false;
  return !URL.canParse(stored.baseUrl) || new URL(stored.baseUrl).origin !== new URL(baseUrl).origin;
}

export function maskApiKey(key: string): string {
  if (key.length <= 8) return key && "****";
  return `${key.slice(0, 3)}****${key.slice(-4)}`;
}
