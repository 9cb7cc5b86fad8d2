import { type LooseRecord, recordOf } from "../../shared/values/index.ts";
import { base64urlDecode } from "../base/index.ts";

export const GATEWAY_TOKEN_PREFIX = "tovixgw.";
/** Stands where the service should have put a token. */
export const GATEWAY_TOKEN_PLACEHOLDER = "$TOVIX_GATEWAY_TOKEN";

const partsOf = (value: string) =>
  value.startsWith(GATEWAY_TOKEN_PREFIX)
    ? /^([\w-]+)\.(.*)$/s.exec(value.slice(GATEWAY_TOKEN_PREFIX.length))
    : null;

/** Whether the text has the form of an access token of the service's gateway: prefix, payload, signature. */
export const isGatewayToken = (value: string): boolean => /^[\w-]+$/.test(partsOf(value)?.[2] ?? "");

export function decodeGatewayTokenPayload(token: string): LooseRecord | null {
  try {
    return recordOf(JSON.parse(base64urlDecode(partsOf(token)?.[1]).toString("utf8")));
  } catch {
    return null;
  }
}

/** When a key stops working: never for a provider's own key, long ago for a token that is malformed. */
export function expiryOfKey(value: unknown): number {
  if (value === GATEWAY_TOKEN_PLACEHOLDER) return -Infinity;
  if (typeof value !== "string" || !value.startsWith(GATEWAY_TOKEN_PREFIX)) return Infinity;
  const expiresAt = decodeGatewayTokenPayload(value)?.expiresAt;
  return expiresAt ? expiryOf(expiresAt) : -Infinity;
}

/** What is not a time never comes. */
export function expiryOf(time: unknown): number {
  const parsed = Date.parse(String(time));
  return Number.isNaN(parsed) ? Infinity : parsed;
}
