import type { Plugin } from "@opencode-ai/plugin";
import { failOpen } from "../fail-open.ts";

/** The engine says this when a tool server has ended, too. */
const TOOLS_CHANGED: string = "mcp.tools.changed";

/**
 * Starts a tool server again that has ended, or was too slow at its start. The engine would go on without its tools,
 * in every conversation of the folder, until the application is restarted.
 */
export const ToolServerRestartPlugin: Plugin = async ({ client }) => {
  /** Since the last turn ended: a server that always crashes gets one try a turn. */
  const tried = new Set<string>();

  const restartFailed = failOpen(async () => {
    const { data: servers = {} } = await client.mcp.status();
    const failed = Object.keys(servers).filter(
      (name) => servers[name]?.status === "failed" && !tried.has(name),
    );
    for (const name of failed) tried.add(name);
    await Promise.all(failed.map((name) => client.mcp.connect({ path: { name } })));
  });

  return {
    async event({ event }) {
      const isTurnEnd = event.type === "session.idle";
      if (isTurnEnd) tried.clear();
      if (isTurnEnd || event.type === TOOLS_CHANGED) void restartFailed();
    },
  };
};
