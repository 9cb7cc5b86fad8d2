import { sha256Hex } from "../base/index.ts";

/** `profile:account:<digest>` or `profile:device:<digest>`: whose rows a store reads and writes. */
export type OwnerScope = string;

/** The readable form, `user:<id>` or `device:<id>`, for records that outlive a change of the scope's form. */
export type Principal = string;

export interface AccountStatus {
  /** Neither true nor false means that the state is not known: then nobody owns anything. */
  loggedIn?: boolean;
  user?: { id?: unknown } | null;
}

/** Where the identity comes from. It is asked on every call, since a sign-in changes the owner at once. */
export interface IdentitySource {
  accountStatus(): AccountStatus;
  getDeviceId(): string;
}

export function scopeHash(kind: "account" | "device", identifier: unknown): OwnerScope | null {
  const id = trimmed(identifier);
  if (!id) return null;
  const digest = sha256Hex(`tovix-character-worlds|${kind}|${id}`);
  return `profile:${kind}:${digest}`;
}

export function ownerScopeFromPrincipal(principal: unknown): OwnerScope | null {
  const text = trimmed(principal);
  if (text.startsWith("user:")) return scopeHash("account", text.slice("user:".length));
  if (text.startsWith("device:")) return scopeHash("device", text.slice("device:".length));
  return null;
}

/** Null when the owner cannot be told; the caller then refuses instead of writing rows that nobody finds. */
export function resolveCurrentPrincipal(source: IdentitySource): Principal | null {
  try {
    const { loggedIn, user } = source.accountStatus();
    if (loggedIn === true) return named("user:", user?.id);
    return loggedIn === false ? named("device:", source.getDeviceId()) : null;
  } catch {
    return null;
  }
}

/** Operations that take a while resolve it once, and again before they commit. */
export function resolveCharacterOwnerScope(source: IdentitySource): OwnerScope | null {
  return ownerScopeFromPrincipal(resolveCurrentPrincipal(source));
}

function named(prefix: string, identifier: unknown): Principal | null {
  const id = trimmed(identifier);
  return id ? `${prefix}${id}` : null;
}

function trimmed(value: unknown): string {
  return String(value ?? "").trim();
}
