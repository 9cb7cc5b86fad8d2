import { createHmac } from "node:crypto";
import { isPlainRecord } from "../../shared/values/index.ts";
import { isSameSecret, MIN_SECRET_BYTES } from "../base/index.ts";
import {
  type ClaimOptions,
  claimText,
  normalizeClaims,
  type RuntimeIdentityClaims,
  type UncheckedClaims,
  wholeNumberOr,
} from "./claims.ts";
import { RuntimeIdentityError } from "./errors.ts";

export const TOKEN_PREFIX = "tovixrt1";
/** Every token of a turn is made out to this audience, also those that the hook bridge checks. */
export const TOOL_BROKER_AUDIENCE = "tool-broker";
const CLOCK_SKEW_MS = 60_000;

/** A text is the key as it stands; it is not decoded. */
type Secret = string | Uint8Array;

export interface VerifyOptions {
  readonly secret: Secret;
  readonly audience: string;
  readonly now?: number | undefined;
  /** Claims that must have these values. */
  readonly expected?: UncheckedClaims;
  readonly isRevoked?: ((claims: RuntimeIdentityClaims) => boolean) | undefined;
}

/** Claims hold no records, so the order of their own names is all that can differ. */
const canonicalJson = (claims: object) => JSON.stringify(claims, Object.keys(claims).sort());

function signatureOf(payload: string, secret: Secret): string {
  if (Buffer.byteLength(secret) < MIN_SECRET_BYTES)
    throw new RuntimeIdentityError(
      "RUNTIME_IDENTITY_SECRET_INVALID",
      "secret must contain at least 32 bytes",
    );
  return createHmac("sha256", secret).update(`${TOKEN_PREFIX}.${payload}`).digest("base64url");
}

export function issueRuntimeIdentity(
  input: UncheckedClaims,
  options: ClaimOptions & { readonly secret: Secret },
): string {
  const payload = Buffer.from(canonicalJson(normalizeClaims(input, options))).toString("base64url");
  return `${TOKEN_PREFIX}.${payload}.${signatureOf(payload, options.secret)}`;
}

/** The claims of a genuine token that holds now. Throws a `RuntimeIdentityError` for any other. */
export function verifyRuntimeIdentity(token: string, options: VerifyOptions): RuntimeIdentityClaims {
  const claims = readClaims(signedPayload(token, options.secret));
  if (claims.audience !== claimText("audience", options.audience, 80))
    throw new RuntimeIdentityError("RUNTIME_IDENTITY_AUDIENCE_MISMATCH");
  const now = wholeNumberOr(options.now, Date.now());
  if (now >= claims.expiresAt) throw new RuntimeIdentityError("RUNTIME_IDENTITY_EXPIRED");
  if (now + CLOCK_SKEW_MS < claims.issuedAt) throw new RuntimeIdentityError("RUNTIME_IDENTITY_NOT_YET_VALID");
  for (const [name, value] of Object.entries(options.expected ?? {})) {
    const claim = claims[name as keyof RuntimeIdentityClaims];
    if (value !== null && value !== undefined && String(claim || "") !== String(value))
      throw new RuntimeIdentityError("RUNTIME_IDENTITY_SCOPE_MISMATCH", name);
  }
  if (options.isRevoked?.(claims)) throw new RuntimeIdentityError("RUNTIME_IDENTITY_REVOKED");
  return claims;
}

/** Nothing of a payload is decoded before its signature holds. */
function signedPayload(token: string, secret: Secret): string {
  const [prefix, payload, signature, ...more] = token.split(".");
  if (prefix !== TOKEN_PREFIX || payload === undefined || signature === undefined || more.length)
    throw new RuntimeIdentityError("RUNTIME_IDENTITY_MALFORMED");
  if (!isSameSecret(signature, signatureOf(payload, secret)))
    throw new RuntimeIdentityError("RUNTIME_IDENTITY_INVALID_SIGNATURE");
  return payload;
}

function readClaims(payload: string): RuntimeIdentityClaims {
  let decoded: unknown;
  try {
    decoded = JSON.parse(Buffer.from(payload, "base64url").toString());
  } catch {
    throw new RuntimeIdentityError("RUNTIME_IDENTITY_MALFORMED");
  }
  if (!isPlainRecord(decoded) || decoded.schemaVersion !== 1)
    throw new RuntimeIdentityError("RUNTIME_IDENTITY_VERSION_UNSUPPORTED");
  const now = Number(decoded.issuedAt);
  const claims = normalizeClaims(decoded, { now, ttlMs: Number(decoded.expiresAt) - now });
  if (canonicalJson(claims) !== canonicalJson(decoded))
    throw new RuntimeIdentityError("RUNTIME_IDENTITY_MALFORMED", "payload is not canonical");
  return claims;
}
