import { isUrl } from "../../../shared/addresses/index.ts";
import type { Refusal } from "../../../shared/channels/index.ts";
import { withPlainDigits } from "../../../shared/values/index.ts";

const MAX_URL_CHARS = 512;
const API_KEY_RE = /^[ -~]{8,512}$/;
const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "[::1]"];

export const refused = <Code extends string>(error: Code): Refusal<Code> => ({ ok: false, error });

/**
 * A host without a scheme that lies on this machine or in its own network, where nobody has certificates. To any other
 * the key travels in the clear only where the user has typed "http".
 */
const LOCAL_HOST =
  /^(?:localhost|[\w-]+(?=:\d)|[\w.-]+\.local|(?:10|127|169\.254|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.[\d.]+|\[(?:::1|f[cde][\da-f:]+)\])(?:[:/]|$)/i;

/** Typed twice, or without its colon or a slash, a scheme would be taken for the host. */
const SCHEMES = /^(?:(https?)(?::[/\\]*|[/\\]+))+/i;

/**
 * The root of an interface in its normal form. What people type or copy is put right: digits and colons of another
 * keyboard, quotes or a full stop around it, a missing scheme, and the operation behind the root. Null for an address
 * with a login in it.
 */
export function validateBaseUrl(value: string | undefined): string | null {
  const typed = withPlainDigits(value ?? "").replace(/^[^\p{L}\d[]+|[^\p{L}\d\]/]+$/gu, "");
  const [schemes = "", scheme] = SCHEMES.exec(typed) ?? [];
  const address = typed.slice(schemes.length);
  const text = `${scheme ?? (LOCAL_HOST.test(address) ? "http" : "https")}://${address}`;
  if (text.length > MAX_URL_CHARS || /^[^/?]*:\/\//.test(address) || !isUrl(text)) return null;
  const { username, password, hostname, href } = new URL(text);
  // A single word is no address that anybody meant.
  if (username || password || !(scheme || /[.:]/.test(address) || hostname === "localhost")) return null;
  return href.replace(/\/+$/, "").replace(/\/(?:chat\/completions|messages)(?:[?#].*)?$/i, "");
}

export function isLoopbackBaseUrl(baseUrl: string): boolean {
  return isUrl(baseUrl) && LOOPBACK_HOSTS.includes(new URL(baseUrl).hostname);
}

/** No new key will do where one is stored. Servers on this machine mostly take any word, or none. */
export function validateApiKey(newKey: string, baseUrl: string, hasStoredKey: boolean): boolean {
  const isLocal = isLoopbackBaseUrl(baseUrl);
  return newKey ? API_KEY_RE.test(newKey.padEnd(isLocal ? 8 : 0)) : hasStoredKey || isLocal;
}

/** A stored key was given for one scheme, host and port. A blank key field does not carry it to another. */
export function wouldMoveKey(
  stored: { readonly baseUrl: string; readonly key: unknown } | null,
  baseUrl: string,
  newKey: string,
): boolean {
  if (newKey || !stored?.key) return false;
  return !isUrl(stored.baseUrl) || new URL(stored.baseUrl).origin !== new URL(baseUrl).origin;
}

export function maskApiKey(key: string): string {
  if (key.length <= 8) return key && "****";
  return `${key.slice(0, 3)}****${key.slice(-4)}`;
}
