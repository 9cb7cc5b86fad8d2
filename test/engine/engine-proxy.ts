import { chmodSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, request as openRequest, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { isPlainRecord } from "../../src/main/base/index.ts";

/**
 * What becomes of a call on its way to the engine:
 * - "cut-before": it breaks off and never arrives.
 * - "cut-after": the engine takes it, but its answer gets lost.
 * - a promise: it is held back until then.
 */
export type Fate = "pass" | "cut-before" | "cut-after" | Promise<unknown>;

export interface EngineCall {
  readonly method: string;
  /** Without the query. */
  readonly path: string;
}

export interface EngineProxy {
  /** Starts the real engine behind the proxy; stands in the place of the engine's executable. */
  readonly command: string;
  /** The calls so far, the event stream's apart. */
  readonly calls: EngineCall[];
  /** Decides on each call; by default all pass. */
  onCall: (call: EngineCall) => Fate;
  /** False drops the event; by default all pass. */
  onEvent: (type: string) => boolean;
  /** Breaks off the event streams; the host connects anew. */
  cutEvents(): void;
  stop(): Promise<void>;
}

/** Runs between host and engine: starts the engine, and names the proxy's address in place of the engine's. */
const launcher = (engine: string, proxyUrl: string) => `#!${process.execPath}
const { spawn } = require("node:child_process");
const engine = spawn(${JSON.stringify(engine)}, process.argv.slice(2), { stdio: ["ignore", "pipe", "inherit"] });
engine.on("exit", (code) => process.exit(code ?? 1));
let output = "";
engine.stdout.on("data", async (text) => {
  const known = output.includes("listening on");
  output += text;
  const address = /listening on (http\\S+)\\s/.exec(output)?.[1];
  if (known || !address) return;
  const answer = await fetch(${JSON.stringify(proxyUrl)} + "/engine-at/" + encodeURIComponent(address));
  console.log("opencode server listening on " + (await answer.text()));
});
`;

export async function startEngineProxy(engine: string, folder: string): Promise<EngineProxy> {
  const streams = new Set<ServerResponse>();
  let target = "";
  const server = createServer((incoming, response) => {
    const url = incoming.url ?? "/";
    if (url.startsWith("/engine-at/")) {
      target = decodeURIComponent(url.slice("/engine-at/".length));
      response.end(address);
    } else if (url.startsWith("/global/event")) forwardEvents(incoming, response);
    else void forward(incoming, response).catch(() => response.destroy());
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const command = path.join(folder, "engine-behind-proxy");
  writeFileSync(command, launcher(engine, address));
  chmodSync(command, 0o755);

  const reach = (incoming: IncomingMessage, onAnswer: (answer: IncomingMessage) => void) => {
    const headers = { ...incoming.headers, host: new URL(target).host };
    const call = openRequest(target + incoming.url, { method: incoming.method, headers }, onAnswer);
    incoming.pipe(call);
    return call;
  };

  async function forward(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname } = new URL(incoming.url ?? "/", address);
    const call = { method: incoming.method ?? "", path: pathname };
    proxy.calls.push(call);
    const fate = proxy.onCall(call);
    if (fate === "cut-before") {
      response.destroy();
      return;
    }
    if (typeof fate !== "string") await fate;
    reach(incoming, (answer) => {
      if (fate === "cut-after") {
        answer.resume().on("end", () => response.destroy());
        return;
      }
      response.writeHead(answer.statusCode ?? 500, answer.headers);
      answer.pipe(response);
    }).on("error", () => response.destroy());
  }

  function forwardEvents(incoming: IncomingMessage, response: ServerResponse): void {
    streams.add(response);
    const call = reach(incoming, (answer) => {
      response.writeHead(answer.statusCode ?? 500, answer.headers);
      let rest = "";
      answer.setEncoding("utf8").on("data", (text) => {
        const frames = (rest + text).split("\n\n");
        rest = frames.pop() ?? "";
        for (const frame of frames) if (proxy.onEvent(typeOf(frame))) response.write(`${frame}\n\n`);
      });
      answer.on("close", () => response.destroy());
    });
    call.on("error", () => response.destroy());
    response.on("close", () => {
      streams.delete(response);
      call.destroy();
    });
  }

  const proxy: EngineProxy = {
    command,
    calls: [],
    onCall: () => "pass",
    onEvent: () => true,
    cutEvents: () => {
      for (const stream of streams) stream.destroy();
    },
    stop: async () => {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
      await pause(0);
    },
  };
  return proxy;
}

function typeOf(frame: string): string {
  try {
    const event: unknown = JSON.parse(frame.replace(/^data: /, ""));
    const payload = isPlainRecord(event) ? event.payload : null;
    return isPlainRecord(payload) ? String(payload.type) : "";
  } catch {
    return "";
  }
}
