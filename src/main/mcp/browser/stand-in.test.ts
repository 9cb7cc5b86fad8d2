import { PassThrough } from "node:stream";
import { expect, it, vi } from "vitest";
import { serveUntilNeeded } from "./stand-in.ts";

function peer() {
  const [input, output] = [new PassThrough(), new PassThrough()];
  const heard: unknown[] = [];
  output.on("data", (line) => heard.push(JSON.parse(String(line))));
  const say = (...messages: object[]) =>
    input.write(messages.map((one) => `${JSON.stringify(one)}\n`).join(""));
  return { input, output, heard, say };
}

it("starts the real server only for a call, greets it as the engine did, and ends it with the engine", async () => {
  const [engine, server] = [peer(), peer()];
  const start = vi.fn(() => server);
  serveUntilNeeded({ initialize: { name: "browser" }, "tools/list": { tools: [] } }, engine, start);
  const greeting = [{ method: "initialize", params: { roots: {} } }, { method: "notifications/initialized" }];
  engine.say({ ...greeting[0], id: 0 }, { ...greeting[1] }, { id: 1, method: "tools/list" });
  await expect.poll(() => engine.heard).toMatchObject([{ id: 0 }, { id: 1, result: { tools: [] } }]);
  expect(start).not.toHaveBeenCalled();

  const calls = [2, 3].map((id) => ({ id, method: "tools/call" }));
  engine.say(...calls);
  await expect.poll(() => server.heard).toMatchObject([...greeting, ...calls]);
  server.say(
    { ...Object(server.heard[0]), result: {} },
    { id: 0, method: "roots/list" },
    { id: 2, result: {} },
  );
  await expect.poll(() => engine.heard.slice(2)).toMatchObject([{ method: "roots/list" }, { id: 2 }]);
  engine.input.end();
  await expect.poll(() => server.output.writableEnded).toBe(true);
  expect(start).toHaveBeenCalledOnce();
});
