import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";

/** The real server's results for "initialize" and "tools/list", as the build has recorded them. */
export type Introduction = Readonly<Record<string, object>>;

export interface Peer {
  readonly input: Readable;
  readonly output: Writable;
}

interface Message {
  readonly id?: string | number;
  readonly method?: string;
}

const GREETING_ID = "stand-in-greeting";
const send = ({ output }: Peer, message: object) => output.write(`${JSON.stringify(message)}\n`);

function onMessage({ input }: Peer, take: (message: Message) => void) {
  return createInterface({ input }).on("line", (line) => {
    if (line.trim()) take(JSON.parse(line) as Message);
  });
}

/**
 * The engine starts its tool servers for each folder that it opens, and most conversations never use a browser. This
 * answers what every start asks, and starts the real server at the first request beyond that. It loads no package:
 * being small is its purpose.
 */
export function serveUntilNeeded(introduction: Introduction, engine: Peer, startServer: () => Peer): void {
  const results = new Map(Object.entries({ ...introduction, ping: {} }));
  /** The engine's greeting, which the real server needs first. */
  const greeting: Message[] = [];
  let server: Peer | undefined;

  function start(): Peer {
    const started = startServer();
    onMessage(started, (message) => {
      if (message.id !== GREETING_ID) send(engine, message);
    });
    for (const message of greeting) send(started, message);
    return started;
  }

  onMessage(engine, (message) => {
    const { id, method = "" } = message;
    const result = results.get(method);
    if (server || (id !== undefined && !result)) {
      server ??= start();
      send(server, message);
      return;
    }
    if (method === "initialize") greeting.push({ ...message, id: GREETING_ID });
    if (id === undefined) greeting.push(message);
    else send(engine, { jsonrpc: "2.0", id, result });
  }).once("close", () => server?.output.end());
}
