/*
 * Issues and verifies signed, expiring tokens that carry a scope and the operations allowed in it.
 * Issuing normalizes the grant, encodes it as JSON and signs the encoded text with HMAC-SHA256.
 * Verifying checks the signature before it parses anything, then the shape, the times and the
 * operation. No state is kept, so both sides need only the same secret.
 */
import { createHmac, randomUUID } from "node:crypto";
import { clamp, fieldsOf, type LooseRecord, numberOf, parseJson, textOf } from "../../shared/values/index.ts";
import { base64urlDecode, base64urlEncode, isSameSecret, isUsableSecret } from "../base/index.ts";
import { normalizeScope, type ProcessJobScope } from "../store/index.ts";

const TOKEN_VERSION = 1;
const DEFAULT_LIFETIME_MS = 30 * 60_000;
const MAX_LIFETIME_MS = 7 * 24 * 3_600_000;
/**
 * Applies only to the time of issue: a token from a clock 59 s ahead passes, one from 61 s ahead
 * does not. The expiry gets no such slack.
 */
const CLOCK_SKEW_MS = 60_000;
const OPERATION_NAME = /^[a-z][a-z0-9_-]{0,31}$/;

/** `<payload>.<signature>`: says for whom the agent calls, to a tool server that cannot ask the main process. */
export type ScopeToken = string;

export type ScopeVerdict =
  | {
      readonly ok: true;
      readonly scope: ProcessJobScope;
      readonly tokenId: string;
      readonly expiresAt: number;
      readonly operations: readonly string[];
    }
  | {
      readonly ok: false;
      readonly error: "INVALID_SCOPE_TOKEN" | "SCOPE_TOKEN_EXPIRED" | "SCOPE_OPERATION_FORBIDDEN";
    };

const INVALID: ScopeVerdict = { ok: false, error: "INVALID_SCOPE_TOKEN" };

/**
 * Signs the encoded body as it stands, so verifying never has to reproduce the same JSON.
 */
const signatureOf = (body: string, secret: string) =>
  createHmac("sha256", base64urlDecode(secret)).update(body).digest("base64url");

export function issueScopeToken(grant: {
  readonly secret: string;
  readonly scope: ProcessJobScope;
  readonly operations: readonly string[];
  readonly ttlMs?: number;
  readonly now?: () => number;
}): ScopeToken {
  const { secret, ttlMs = DEFAULT_LIFETIME_MS, now = Date.now } = grant;
  if (!isUsableSecret(secret)) throw new TypeError("scope token secret must contain at least 32 bytes");
  const scope = normalizeScope(grant.scope);
  // Trimmed, without duplicates and sorted: " stop", "start", "start" become "start", "stop".
  const ops = [...new Set(grant.operations.map((name) => name.trim()))].sort();
  if (ops.length < 1 || ops.length > 16 || !ops.every((name) => OPERATION_NAME.test(name)))
    throw new TypeError("scope token operations are invalid");
  const iat = now();
  // A lifetime of 0 or NaN becomes one second, and ten days become seven. Only a lifetime left out
  // gets the 30 minutes.
  const exp = iat + clamp(ttlMs || 0, 1000, MAX_LIFETIME_MS);
  const body = base64urlEncode(JSON.stringify({ v: TOKEN_VERSION, jti: randomUUID(), iat, exp, scope, ops }));
  return `${body}.${signatureOf(body, secret)}`;
}

/** Never throws. A token serves any number of calls until it expires. */
export function verifyScopeToken(
  token: ScopeToken,
  check: { readonly secret: string; readonly operation: string; readonly now?: (() => number) | undefined },
): ScopeVerdict {
  const payload = signedPayload(token, check.secret);
  const scope = scopeIn(payload);
  // A failed signature arrives here as an empty record and falls at the version, so forged and
  // malformed tokens get the same answer.
  if (payload.v !== TOKEN_VERSION || !Array.isArray(payload.ops) || !scope) return INVALID;
  const now = (check.now ?? Date.now)();
  const [issuedAt, expiresAt] = [numberOf(payload.iat), numberOf(payload.exp)];
  // The token still holds in the very millisecond of its expiry.
  if (expiresAt === null || now > expiresAt) return { ok: false, error: "SCOPE_TOKEN_EXPIRED" };
  if (issuedAt === null || issuedAt > now + CLOCK_SKEW_MS) return INVALID;
  if (!payload.ops.includes(check.operation)) return { ok: false, error: "SCOPE_OPERATION_FORBIDDEN" };
  return { ok: true, scope, tokenId: textOf(payload.jti), expiresAt, operations: payload.ops };
}

/** Empty unless the signature holds. The texts are compared, so no other spelling of the same bytes passes. */
function signedPayload(token: ScopeToken, secret: string): LooseRecord {
  const [body = "", signature = "", ...more] = token.split(".");
  if (!isUsableSecret(secret) || more.length > 0) return {};
  if (!isSameSecret(signature, signatureOf(body, secret))) return {};
  return fieldsOf(parseJson(base64urlDecode(body).toString()));
}

/**
 * Turns the exception for a bad scope into null, which the caller answers with a verdict.
 */
function scopeIn(payload: LooseRecord): ProcessJobScope | null {
  try {
    return normalizeScope(payload.scope);
  } catch {
    return null;
  }
}
