import type { Plugin } from "@opencode-ai/plugin";
import {
  type GatedCall,
  type GateVerdict,
  refusalText,
  TOOL_GATE_VARIABLE,
  type ToolGateAddress,
} from "../../shared/engine-plugins/index.ts";
import { errorMessage } from "../../shared/values/index.ts";

// Read once for all folders, and then removed: commands and tool servers inherit this environment.
const host = JSON.parse(process.env[TOOL_GATE_VARIABLE] ?? "null") as ToolGateAddress | null;
delete process.env[TOOL_GATE_VARIABLE];

const HOST_CHECK_MS = 1000;
if (host) setInterval(endWithoutHost, HOST_CHECK_MS, host.processId).unref();

/** After a crash of the application its engine would go on with the turn, one paid model request after the other. */
function endWithoutHost(processId: number): void {
  try {
    process.kill(processId, 0);
  } catch {
    // The tool servers are in the engine's process group.
    process.kill(process.platform === "win32" ? process.pid : -process.pid, "SIGKILL");
  }
}

const namesIn = (option: unknown) => (Array.isArray(option) ? option.map(String) : []);

/**
 * Lets no call of the tools in `options.tools` run without the host's consent. The engine's own permission rules
 * are not enough for that: it asks nothing for a shell line that holds only redirections, `cd` or `export`.
 *
 * The engine's settings deny these tools and this plug-in allows them, so an engine that failed to load it has no
 * shell at all.
 *
 * Calls of tools whose names begin with one of `options.filePrefixes` are put to the host too: the engine does not
 * know that they open files.
 */
export const ToolGatePlugin: Plugin = async ({ directory }, options) => {
  const tools = namesIn(options?.tools);
  const filePrefixes = namesIn(options?.filePrefixes);
  /** With the engine session of each. */
  const waiting = new Map<AbortController, string>();

  return {
    async config(config) {
      config.permission = {
        ...config.permission,
        ...Object.fromEntries(tools.map((tool) => [tool, "allow"])),
      };
    },

    async event({ event }) {
      if (event.type !== "session.idle") return;
      // A stopped run leaves its hooks waiting.
      for (const [call, sessionID] of waiting) if (sessionID === event.properties.sessionID) call.abort();
    },

    async "tool.execute.before"({ tool, sessionID, callID }, { args }) {
      if (!tools.includes(tool) && !filePrefixes.some((prefix) => tool.startsWith(prefix))) return;
      const call = new AbortController();
      waiting.set(call, sessionID);
      const verdict = await askHost({ directory, sessionID, callID, tool, args }, call.signal).finally(() =>
        waiting.delete(call),
      );
      if (verdict.allow !== true) throw new Error(refusalText(verdict.message));
    },
  };
};

async function askHost(call: GatedCall, signal: AbortSignal): Promise<GateVerdict> {
  try {
    if (!host) throw new Error("no address");
    const request = {
      method: "POST",
      headers: { authorization: `Bearer ${host.secret}` },
      body: JSON.stringify(call),
      signal,
      // The engine's runtime gives up after five minutes otherwise, and the user may be away for longer.
      timeout: false,
    };
    const response = await fetch(host.url, request);
    if (!response.ok) throw new Error(`status ${response.status}`);
    return (await response.json()) as GateVerdict;
  } catch (cause) {
    const reason = errorMessage(cause);
    throw new Error(`The call was not run, because its permission could not be checked (${reason}).`);
  }
}
