import { get, type IncomingMessage } from "node:http";
import { connect } from "node:net";
import { type EngineLogin, headersOf } from "./engine-login.ts";

/**
 * The engine's events over one connection. Fails when the connection does; whoever reads connects again.
 * Not read through the client: its chain of web streams costs as much for each piece of text as all else together.
 * Between two reads it waits for `mayRead`; what comes meanwhile stays with the operating system.
 */
export async function* engineEvents(
  login: EngineLogin,
  mayRead: () => Promise<void> | undefined = () => undefined,
): AsyncIterable<unknown> {
  const url = new URL("/global/event", login.baseUrl);
  // With room to read ahead, the process would still be woken for each piece.
  const peer = { host: url.hostname, port: Number(url.port), readableHighWaterMark: 1 };
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const options = { headers: headersOf(login), createConnection: () => connect(peer) };
    get(url, options, resolve).on("error", reject);
  });
  if (response.statusCode !== 200) {
    response.destroy();
    throw new Error(`The engine answered ${response.statusCode} to the request for its events.`);
  }
  let unfinished = "";
  let data: string[] = [];
  for await (const text of response.setEncoding("utf8") as AsyncIterable<string>) {
    // Only the new text is searched, so an event of many megabytes is read once.
    const lines = text.split("\n");
    lines[0] = unfinished + lines[0];
    unfinished = lines.pop() ?? "";
    for (const line of lines) {
      if (line.startsWith("data:")) data.push(line.slice("data:".length));
      else if (line.trim() === "" && data.length > 0) {
        yield parseFrame(data.join("\n"));
        data = [];
      }
    }
    await mayRead();
  }
}

/** What is no JSON stays a text, which nobody takes for an event. */
function parseFrame(data: string): unknown {
  try {
    return JSON.parse(data);
  } catch {
    return data;
  }
}
