import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { InMemoryTransport } from "@modelcontextprotocol/sdk/inMemory.js";
import type { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import type { CallToolResult } from "@modelcontextprotocol/sdk/types.js";

/** Speaks to a tool server in this process as the engine would. */
export async function connectTo(server: McpServer) {
  const [near, far] = InMemoryTransport.createLinkedPair();
  const client = new Client({ name: "test", version: "1" });
  await Promise.all([server.connect(far), client.connect(near)]);
  return {
    tools: async () => (await client.listTools()).tools,
    /** The result record. Rejects with the server's text when the call itself failed. */
    async call(name: string, args: Record<string, unknown> = {}) {
      const { content, isError } = (await client.callTool({ name, arguments: args })) as CallToolResult;
      const text = content[0]?.type === "text" ? content[0].text : "";
      if (isError) throw new Error(text);
      return JSON.parse(text);
    },
  };
}
