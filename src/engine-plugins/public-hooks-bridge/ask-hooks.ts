import { readFileSync } from "node:fs";
import {
  type BridgedEvent,
  HOOK_BRIDGE_PATH,
  type HookBridgeRequest,
  redactHookPayload,
  withoutTokens,
} from "../../shared/engine-plugins/index.ts";
import { fieldsOf, recordsOf, textOf } from "../../shared/values/index.ts";
import { awaitLiveToken } from "../live-identity.ts";
import { isOff } from "../settings.ts";

/** Ten seconds more than one hook may take. */
const PATIENCE_MS = 310_000;

interface Verdict {
  /** The reason; empty when the hooks allow it. */
  readonly denial: string;
  readonly contextAppend: string;
}

/** An event that had a hook once is always sent: from then on the host decides, whatever happens to the file. */
const watched = new Set<string>();

/** Spares those who have no hooks the request, and every way in which it can fail. In doubt the host is asked. */
function mayHaveHooks(event: BridgedEvent): boolean {
  const file = process.env.TOVIX_PUBLIC_HOOKS_FILE;
  if (!file || watched.has(event)) return true;
  try {
    const { hooks } = JSON.parse(readFileSync(file, "utf8"));
    for (const hook of recordsOf(hooks)) watched.add(String(hook.event).trim());
    return watched.has(event);
  } catch (error) {
    return fieldsOf(error).code !== "ENOENT";
  }
}

/** Throws when the hooks could not be asked. */
export async function askHooks(
  event: BridgedEvent,
  engineSessionId: string,
  call: { readonly tool: string; readonly args?: unknown; readonly output?: unknown },
): Promise<Verdict> {
  const bridge = process.env.TOVIX_PUBLIC_HOOK_BRIDGE_URL?.trim();
  if (!bridge || isOff("TOVIX_PUBLIC_HOOKS_V1") || !mayHaveHooks(event))
    return { denial: "", contextAppend: "" };
  const token = await awaitLiveToken(engineSessionId);
  if (!token) throw new Error("PUBLIC_HOOK_BRIDGE_IDENTITY_UNAVAILABLE");
  // Hooks see no more than this anyway, and a whole file would not fit into a request.
  const cut = redactHookPayload({ args: withoutTokens(call.args ?? {}), output: call.output ?? {} });
  const body: HookBridgeRequest = {
    ...{ event, engineSessionId, tool: call.tool, args: cut.args, output: cut.output },
    ...(cut.truncated === true && { truncated: true }),
  };
  const request = {
    method: "POST",
    headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(PATIENCE_MS),
    // The engine's runtime gives up after five minutes otherwise.
    timeout: false,
  };
  const response = await fetch(bridge + HOOK_BRIDGE_PATH, request);
  const reply = fieldsOf(await response.json().catch(() => null));
  if (!response.ok || reply.ok !== true)
    throw new Error(textOf(reply.error) || `PUBLIC_HOOK_BRIDGE_HTTP_${response.status}`);
  return {
    denial: reply.allow === false ? textOf(reply.reason) || event : "",
    contextAppend: textOf(reply.contextAppend),
  };
}
