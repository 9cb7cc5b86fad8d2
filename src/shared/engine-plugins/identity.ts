import { isPlainRecord } from "../values/index.ts";
import { LAUNCH_ARGUMENT } from "./command-launch.ts";

/** The member of a tool call's arguments in which the identity plug-in hands the token to the tool broker. */
export const IDENTITY_ARGUMENT = "__tovixRuntimeToken";

/** The same for the tool server of background jobs. Only without runtime identity does the model fill it in. */
export const SCOPE_ARGUMENT = "scopeToken";

export const MAX_IDENTITY_TOKEN_LENGTH = 8192;

/** The member of a browser call's arguments that names its engine session: each has a browser of its own. */
export const BROWSER_ARGUMENT = "__tovixBrowser";
/** Ends that argument where the browser is meant that shows files and reaches no network. */
export const OFFLINE_BROWSER = " offline";

/** The live token of one engine session. */
export interface IdentityGrant {
  readonly token: string;
  /** For the tool server of background jobs. */
  readonly scopeToken?: string;
  /** The conversation. */
  readonly sessionId: string;
  readonly nonce: string;
  readonly expiresAt: number;
  readonly grantedAt: number;
  /** A revoked grant is removed, not marked. */
  readonly revokedAt: null;
  /** For a sub-agent: the engine session with whose grant this one ends. */
  readonly parentId?: string;
}

export interface IdentityRevocation {
  readonly revokedAt: number;
  readonly reason: string;
}

/** The registry file: the main process writes it, plug-ins and the tool broker read it. */
export interface IdentityRegistryState {
  readonly schemaVersion: 1;
  readonly revision: number;
  /** By engine session. */
  readonly sessions: Readonly<Record<string, IdentityGrant>>;
  readonly revokedNonces: Readonly<Record<string, IdentityRevocation>>;
}

/** Null for a text that is no registry of this version. */
export function parseIdentityRegistry(text: string): IdentityRegistryState | null {
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isPlainRecord(stored) || stored.schemaVersion !== 1 || !isPlainRecord(stored.sessions)) return null;
  const { revision, sessions, revokedNonces } = stored;
  return {
    schemaVersion: 1,
    revision: Number(revision) || 0,
    sessions: sessions as IdentityRegistryState["sessions"],
    revokedNonces: (isPlainRecord(revokedNonces)
      ? revokedNonces
      : {}) as IdentityRegistryState["revokedNonces"],
  };
}

/** Empty when the engine session has no grant, or an expired one. */
export function liveTokenIn(
  state: IdentityRegistryState | null,
  engineSessionId: string,
  now: number,
): string {
  const grant = state?.sessions[engineSessionId.trim()];
  return grant && grant.expiresAt > now && typeof grant.token === "string" ? grant.token : "";
}

const FILLED_IN = [IDENTITY_ARGUMENT, SCOPE_ARGUMENT, BROWSER_ARGUMENT, LAUNCH_ARGUMENT];

/** The arguments of a tool call as they may be shown, stored or handed to a hook. The same record when it has no token. */
export function withoutTokens<Input>(input: Input): Input {
  if (!isPlainRecord(input) || !FILLED_IN.some((name) => name in input)) return input;
  const {
    [IDENTITY_ARGUMENT]: _token,
    [BROWSER_ARGUMENT]: _browser,
    [LAUNCH_ARGUMENT]: _launch,
    ...rest
  } = input;
  return (SCOPE_ARGUMENT in rest ? { ...rest, [SCOPE_ARGUMENT]: "[redacted]" } : rest) as Input;
}
