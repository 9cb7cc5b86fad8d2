/* How a plug-in learns for whom an engine session works. */

import { readFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import {
  type IdentityRegistryState,
  liveTokenIn,
  parseIdentityRegistry,
} from "../shared/engine-plugins/index.ts";

/** A sub-agent may call its first tool before the host has heard of its session. */
const PATIENCE_MS = 2000;
const LOOK_AGAIN_MS = 25;

/** Compared by content, since two grants can fall into one tick of the file system's clock. */
let last: { readonly bytes: Buffer; readonly state: IdentityRegistryState | null } | undefined;

const registryPath = () => process.env.TOVIX_RUNTIME_IDENTITY_REGISTRY?.trim() ?? "";

function readRegistry(): IdentityRegistryState | null {
  try {
    const bytes = readFileSync(registryPath());
    if (!last?.bytes.equals(bytes)) last = { bytes, state: parseIdentityRegistry(bytes.toString()) };
    return last.state;
  } catch {
    // Without a registry nobody has a grant.
    return null;
  }
}

/** The token that the host has granted to the engine session at this moment; empty when there is none. */
export const liveToken = (engineSessionId: string): string =>
  liveTokenIn(readRegistry(), engineSessionId, Date.now());

/** The conversation for which an engine session works now; empty when that is not known. */
export const liveConversation = (engineSessionId: string): string =>
  (liveToken(engineSessionId) && readRegistry()?.sessions[engineSessionId]?.sessionId) || "";

/** Like `liveToken`, but looks again for two seconds before it answers that there is none. */
export async function awaitLiveToken(engineSessionId: string): Promise<string> {
  const deadline = Date.now() + PATIENCE_MS;
  for (;;) {
    const token = liveToken(engineSessionId);
    if (token || !registryPath() || Date.now() >= deadline) return token;
    await pause(LOOK_AGAIN_MS);
  }
}

/** Like `awaitLiveToken`, for the token that the tools of background jobs take. */
export async function awaitScopeToken(engineSessionId: string): Promise<string> {
  const isLive = await awaitLiveToken(engineSessionId);
  return (isLive && readRegistry()?.sessions[engineSessionId]?.scopeToken) || "";
}

/**
 * The permission mode that the engine session's live token names; empty when there is none. The signature is not
 * checked: plug-ins have no secret, and the token comes from the host's own file.
 */
export function livePermissionMode(engineSessionId: string): string {
  try {
    const payload = liveToken(engineSessionId).split(".")[1] ?? "";
    return String(JSON.parse(Buffer.from(payload, "base64url").toString()).permissionMode);
  } catch {
    return "";
  }
}
