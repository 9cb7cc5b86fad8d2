/*
 * Feeds the event reader from a real local HTTP server, so that its parsing and its failures are
 * met as they come over a socket. Each test supplies only the server's answer; `readFrom` collects
 * the frames until the stream ends or throws.
 */
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setImmediate as nextRound } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { engineEvents } from "./engine-events.ts";

async function readFrom(answer: (response: ServerResponse) => unknown): Promise<unknown[]> {
  const server = createServer((_request, response) => void answer(response)).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const frames: unknown[] = [];
  for await (const frame of engineEvents({ baseUrl, password: "secret" })) frames.push(frame);
  return frames;
}

test("events are read whole wherever the connection cuts them, and an unfinished one is left out", async () => {
  // The line without `data:` is skipped, two data lines make one event, and `{` is no JSON, so it
  // stays text with its leading space. No blank line follows `3`, so it is dropped.
  const stream =
    ': alive\n\ndata: {"text":"你好"}\n\nid: 2\r\ndata: [1,\r\ndata: 2]\r\n\r\ndata: {\n\ndata: 3';
  const frames = await readFrom(async (response) => {
    // Single bytes also split the Chinese characters and each `\r\n`.
    for (const byte of Buffer.from(stream)) {
      response.write(Buffer.of(byte));
      await nextRound();
    }
    response.end();
  });
  expect(frames).toEqual([{ text: "你好" }, [1, 2], " {"]);
});

test("a refusal and a broken connection are failures", async () => {
  await expect(readFrom((response) => response.writeHead(401).end())).rejects.toThrow("401");
  const breakOff = (response: ServerResponse) => response.write("data: 1\n\n", () => response.destroy());
  await expect(readFrom(breakOff)).rejects.toThrow();
});
