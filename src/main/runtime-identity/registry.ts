import { readFileSync } from "node:fs";
import path from "node:path";
import {
  type IdentityGrant,
  type IdentityRegistryState,
  liveTokenIn,
  MAX_IDENTITY_TOKEN_LENGTH,
  parseIdentityRegistry,
} from "../../shared/engine-plugins/index.ts";
import { errorCode, getLogger, OWNER_ONLY, setAsideDamagedFile, writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { DEFAULT_TTL_MS, isIdentifier } from "./claims.ts";
import { RuntimeIdentityError } from "./errors.ts";

export const MAX_REVOKED_NONCES = 2000;
const MAX_REASON_LENGTH = 160;
const MAX_PATH_LENGTH = 4096;
const EMPTY: IdentityRegistryState = { schemaVersion: 1, revision: 0, sessions: {}, revokedNonces: {} };

const log = getLogger("runtime-identity");

export const runtimeIdentityRegistryPath = () => userDataPath("runtime-identity-registry.json");

export interface GrantRequest
  extends Pick<IdentityGrant, "token" | "sessionId" | "nonce" | "expiresAt" | "parentId" | "scopeToken"> {
  readonly engineSessionId: string;
}

/**
 * Which token is live for which engine session, and which were revoked. Only the main process writes. Every call
 * reads the file; one that is there and cannot be read makes the call throw.
 */
export interface RuntimeIdentityRegistry {
  readonly filePath: string;
  /** Replaces the engine session's grant, and drops those of its sub-agents and all that have expired. */
  grant(request: GrantRequest): string;
  /** Also the grants of its sub-agents. False when the engine session has none. */
  revoke(engineSessionId: string, reason?: string): boolean;
  /** Empty when the engine session has no live token. */
  resolve(engineSessionId: string): string;
  isRevoked(nonce: string): boolean;
}

/** Saves decoding and parsing what was read or written before. */
let last: { readonly bytes: Buffer; readonly state: IdentityRegistryState | null } | undefined;

/** Null when the file is damaged or of another version. */
function readState(filePath: string): IdentityRegistryState | null {
  let bytes: Buffer;
  try {
    bytes = readFileSync(filePath);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return EMPTY;
    throw error;
  }
  if (!last?.bytes.equals(bytes)) last = { bytes, state: parseIdentityRegistry(bytes.toString()) };
  return last.state;
}

function writeState(filePath: string, state: IdentityRegistryState): void {
  const next = { ...state, revision: state.revision + 1 };
  const bytes = Buffer.from(`${JSON.stringify(next)}\n`);
  // Every send waits for this write, and after a power cut each turn is granted anew.
  writeFileAtomic(filePath, bytes, { mode: OWNER_ONLY, isExpendable: true });
  last = { bytes, state: next };
}

function identifier(field: string, value: string, limit = 256): string {
  const text = value.trim();
  if (!isIdentifier(text, limit)) throw new RuntimeIdentityError("RUNTIME_IDENTITY_REGISTRY_INVALID", field);
  return text;
}

function without<Entry>(
  entries: Readonly<Record<string, Entry>>,
  isDropped: (entry: Entry, key: string) => boolean,
): Readonly<Record<string, Entry>> {
  const dropped = new Set(
    Object.keys(entries).filter((key) => !entries[key] || isDropped(entries[key], key)),
  );
  return dropped.size
    ? Object.fromEntries(Object.entries(entries).filter(([key]) => !dropped.has(key)))
    : entries;
}

export function createRuntimeIdentityRegistry(options: {
  readonly filePath: string;
  readonly now?: () => number;
}): RuntimeIdentityRegistry {
  const filePath = path.resolve(identifier("filePath", options.filePath, MAX_PATH_LENGTH));
  const { now = Date.now } = options;

  function grant(request: GrantRequest): string {
    const id = identifier("engineSessionId", request.engineSessionId);
    const time = now();
    const record: IdentityGrant = {
      token: identifier("token", request.token, MAX_IDENTITY_TOKEN_LENGTH),
      sessionId: identifier("sessionId", request.sessionId),
      nonce: identifier("nonce", request.nonce),
      expiresAt: Math.floor(request.expiresAt),
      grantedAt: time,
      revokedAt: null,
      ...(request.scopeToken && { scopeToken: request.scopeToken }),
      ...(request.parentId && { parentId: request.parentId }),
    };
    if (!Number.isFinite(record.expiresAt) || record.expiresAt <= time)
      throw new RuntimeIdentityError("RUNTIME_IDENTITY_REGISTRY_INVALID", "expiresAt");
    const stored = readState(filePath);
    if (!stored)
      log.warn("the identity registry was damaged, and is kept as %s", setAsideDamagedFile(filePath));
    const state = stored ?? EMPTY;
    const others = without(state.sessions, (other) => other.parentId === id || !(other.expiresAt > time));
    // A token that was revoked a whole lifetime ago has expired by itself.
    const revokedNonces = without(
      state.revokedNonces,
      ({ revokedAt }, nonce) => nonce === record.nonce || revokedAt + DEFAULT_TTL_MS < time,
    );
    writeState(filePath, { ...state, sessions: { ...others, [id]: record }, revokedNonces });
    return record.token;
  }

  function revoke(engineSessionId: string, reason = ""): boolean {
    const id = identifier("engineSessionId", engineSessionId);
    const state = readState(filePath);
    if (!state || !Object.hasOwn(state.sessions, id)) return false;
    const sessions = without(state.sessions, (other, key) => key === id || other.parentId === id);
    const revocation = { revokedAt: now(), reason: reason.slice(0, MAX_REASON_LENGTH) || "revoked" };
    const ended = Object.entries(state.sessions).filter(([key, other]) => other && !sessions[key]);
    const revoked = [
      ...Object.entries(state.revokedNonces),
      ...ended.map(([, { nonce }]) => [nonce, revocation] as const),
    ].sort(([, left], [, right]) => left.revokedAt - right.revokedAt);
    writeState(filePath, {
      ...state,
      sessions,
      revokedNonces: Object.fromEntries(revoked.slice(-MAX_REVOKED_NONCES)),
    });
    return true;
  }

  return Object.freeze({
    filePath,
    grant,
    revoke,
    resolve: (engineSessionId: string) => liveTokenIn(readState(filePath), engineSessionId, now()),
    isRevoked: (nonce: string) => Object.hasOwn(readState(filePath)?.revokedNonces ?? {}, nonce),
  });
}
