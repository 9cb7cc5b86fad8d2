import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as pause } from "node:timers/promises";

/** One thing that the scripted model does while it answers. */
export type Step =
  | { text: string; pieces?: number; everyMs?: number; onPiece?: (piece: string) => void }
  | { thinking: string }
  | { tool: string; input: unknown }
  | { waitMs: number }
  | { until: Promise<unknown> }
  | { breakOff: true }
  | { status: number; message: string; headers?: Record<string, string> };

export interface ModelRequest {
  at: number;
  headers: IncomingHttpHeaders;
  body: {
    messages: { role: string; content: unknown }[];
    tools?: { function: { name: string } }[];
    model: string;
  };
  /** The text of the latest user message. */
  userText: string;
  /** Title and summary requests carry no tools: they are not the turn. */
  isTurn: boolean;
  /** Set when the engine hung up before the answer was complete. */
  aborted: boolean;
}

export type Script = Step[] | string | ((request: ModelRequest) => Step[] | string);

export interface ScriptedGateway {
  url: string;
  /** All requests so far; `turns()` are those of turns. */
  requests: ModelRequest[];
  turns(): ModelRequest[];
  /** Queues the answer to the next request of a turn. Without one the model says "Done.". */
  reply(...scripts: Script[]): void;
  /** Resolves with the next turn request that has not been waited for yet. */
  nextTurn(timeoutMs?: number): Promise<ModelRequest>;
  stop(): Promise<void>;
}

function textOf(content: unknown): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  return content.map((part) => (typeof part?.text === "string" ? part.text : "")).join("\n");
}

function splitText(text: string, pieces: number): string[] {
  const letters = [...text];
  const size = Math.max(1, Math.ceil(letters.length / pieces));
  return Array.from({ length: Math.ceil(letters.length / size) }, (_, index) =>
    letters.slice(index * size, (index + 1) * size).join(""),
  );
}

async function play(steps: Step[], response: ServerResponse, model: string): Promise<void> {
  const frame = (data: unknown) =>
    response.write(`data: ${typeof data === "string" ? data : JSON.stringify(data)}\n\n`);
  const chunk = (delta: object, finish: string | null = null) =>
    frame({
      id: "chatcmpl-1",
      object: "chat.completion.chunk",
      created: Math.floor(Date.now() / 1000),
      model,
      choices: [{ index: 0, delta, finish_reason: finish }],
    });
  const open = () => {
    if (!response.headersSent) response.writeHead(200, { "content-type": "text/event-stream" });
  };
  let toolCalls = 0;
  for (const step of steps) {
    if (response.destroyed) return;
    if ("status" in step) {
      response.writeHead(step.status, { "content-type": "application/json", ...step.headers });
      response.end(JSON.stringify({ error: { message: step.message, type: "scripted" } }));
      return;
    }
    if ("waitMs" in step) await pause(step.waitMs);
    else if ("until" in step) await step.until;
    else if ("breakOff" in step) {
      response.destroy();
      return;
    } else if ("thinking" in step) {
      open();
      chunk({ reasoning_content: step.thinking });
    } else if ("tool" in step) {
      open();
      const call = { name: step.tool, arguments: JSON.stringify(step.input) };
      chunk({
        tool_calls: [
          { index: toolCalls, id: `call_${Date.now()}_${toolCalls}`, type: "function", function: call },
        ],
      });
      toolCalls += 1;
    } else {
      open();
      for (const piece of splitText(step.text, step.pieces ?? 3)) {
        step.onPiece?.(piece);
        chunk({ role: "assistant", content: piece });
        if (step.everyMs) await pause(step.everyMs);
      }
    }
  }
  open();
  chunk({}, toolCalls ? "tool_calls" : "stop");
  frame({
    id: "chatcmpl-1",
    object: "chat.completion.chunk",
    created: 0,
    model,
    choices: [],
    usage: { prompt_tokens: 100, completion_tokens: 20, total_tokens: 120 },
  });
  frame("[DONE]");
  response.end();
}

/** A model gateway that answers as it is told and remembers what it was asked. */
export async function startGateway(): Promise<ScriptedGateway> {
  const scripts: Script[] = [];
  const requests: ModelRequest[] = [];
  const arrivals: ModelRequest[] = [];
  const waiting: ((request: ModelRequest) => void)[] = [];

  const server = createServer((incoming, response) => {
    const parts: Buffer[] = [];
    incoming.on("data", (part) => parts.push(part));
    incoming.on("end", () => {
      const body = JSON.parse(Buffer.concat(parts).toString("utf8")) as ModelRequest["body"];
      const user = body.messages.findLast((message) => message.role === "user");
      const isTurn = Boolean(body.tools?.length);
      const request: ModelRequest = {
        at: performance.now(),
        headers: incoming.headers,
        body,
        userText: textOf(user?.content),
        isTurn,
        aborted: false,
      };
      response.on("close", () => {
        request.aborted = !response.writableFinished;
      });
      requests.push(request);
      let script: Script = isTurn ? (scripts.shift() ?? "Done.") : "A title";
      if (typeof script === "function") script = script(request);
      if (isTurn) {
        const waiter = waiting.shift();
        if (waiter) waiter(request);
        else arrivals.push(request);
      }
      void play(typeof script === "string" ? [{ text: script }] : script, response, body.model);
    });
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;

  return {
    url: `http://127.0.0.1:${port}/v1`,
    requests,
    turns: () => requests.filter((request) => request.isTurn),
    reply: (...more) => scripts.push(...more),
    nextTurn: (timeoutMs = 30_000) => {
      const arrived = arrivals.shift();
      if (arrived) return Promise.resolve(arrived);
      return new Promise((resolve, reject) => {
        const timer = setTimeout(
          () => reject(new Error(`No turn reached the model within ${timeoutMs} ms.`)),
          timeoutMs,
        );
        waiting.push((request) => {
          clearTimeout(timer);
          resolve(request);
        });
      });
    },
    stop: async () => {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
