/* What all tool servers share. Each folder beside this file is one server, and its `index.ts` is its program. */

import { Writable } from "node:stream";
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";
import type { CallToolResult, ToolAnnotations } from "@modelcontextprotocol/sdk/types.js";
import { z } from "zod";

export interface ServedTool<Fields extends z.ZodRawShape = z.ZodRawShape> {
  readonly name: string;
  readonly description: string;
  readonly inputSchema: Fields;
  /** A call with any other field fails, and says so. Else the tool never sees that field, and the model takes it for understood. */
  readonly takesNoOthers?: boolean;
  readonly annotations?: ToolAnnotations;
  /** Answers a result record, also for a refusal. What it throws fails the call. */
  handler(args: z.infer<z.ZodObject<Fields>>, call: { readonly signal: AbortSignal }): unknown;
}

/** One text item: the value's JSON, or the value itself when it is a text. */
export function asTextJson(value: unknown): CallToolResult {
  return {
    content: [{ type: "text", text: typeof value === "string" ? value : JSON.stringify(value ?? null) }],
  };
}

/** Not yet connected. Arguments are checked against their fields before a handler sees them. */
export function createToolServer(name: string, tools: readonly ServedTool[]): McpServer {
  const server = new McpServer({ name, version: "1.0.0" });
  for (const tool of tools) {
    const { description, annotations = {} } = tool;
    const inputSchema = tool.takesNoOthers ? z.strictObject(tool.inputSchema) : z.object(tool.inputSchema);
    server.registerTool(tool.name, { description, inputSchema, annotations }, async (args, call) =>
      asTextJson(await tool.handler(args, call)),
    );
  }
  return server;
}

/** Serves the engine until it closes the standard input. A failed start is told under `label` and ends the process. */
export async function serveOverStdio(
  label: string,
  assemble: () => McpServer | Promise<McpServer>,
): Promise<void> {
  try {
    const output = reserveStandardOutput();
    await (await assemble()).connect(new StdioServerTransport(process.stdin, output));
    // Else a timer or a child of some tool would keep the process after an engine that was killed.
    process.stdin.once("end", () => process.exit(0));
  } catch (error) {
    process.stderr.write(`[${label}] ${(error instanceof Error && error.stack) || String(error)}\n`);
    process.exit(1);
  }
}

/** The standard output carries the protocol, so log lines go to the standard error from here on. */
function reserveStandardOutput(): Writable {
  const write = process.stdout.write.bind(process.stdout);
  process.stdout.write = process.stderr.write.bind(process.stderr);
  return new Writable({ write: (chunk: Buffer, _encoding, done) => void write(chunk, done) });
}
