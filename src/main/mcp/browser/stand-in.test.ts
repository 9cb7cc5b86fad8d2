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

it("starts a real server for each session that calls, greets it as the engine did, and ends all with the engine", async () => {
  const engine = peer();
  const servers: ReturnType<typeof peer>[] = [];
  const start = vi.fn((_isOffline: boolean) => {
    const server = peer();
    servers.push(server);
    return server;
  });
  serveUntilNeeded({ initialize: { name: "browser" }, "tools/list": { tools: [] } }, engine, start);
  const greeting = [{ method: "initialize", params: { roots: {} } }, { method: "notifications/initialized" }];
  engine.say({ ...greeting[0], id: 0 }, { ...greeting[1] }, { id: 1, method: "tools/list" });
  await expect.poll(() => engine.heard).toMatchObject([{ id: 0 }, { id: 1, result: { tools: [] } }]);
  // The greeting and the tool list were answered from the introduction, so no server has been
  // started yet.
  expect(servers).toEqual([]);

  // The session travels as an extra argument, which must be gone from what the server hears.
  const call = (id: number, session: string) => ({
    ...{ id, method: "tools/call" },
    params: { name: "browser_snapshot", arguments: { depth: 1, __tovixBrowser: session } },
  });
  engine.say(call(2, "one"), call(3, "two"), call(4, "one"));
  const received = { method: "tools/call", params: { name: "browser_snapshot", arguments: { depth: 1 } } };
  await expect
    .poll(() => servers[0]?.heard)
    .toEqual([expect.anything(), greeting[1], { id: 2, ...received }, { id: 4, ...received }]);
  await expect.poll(() => servers[1]?.heard).toMatchObject([...greeting, { id: 3, ...received }]);

  // Both ask under the same number, and each gets its own answer.
  for (const server of servers)
    server.say({ ...Object(server.heard[0]), result: {} }, { id: 0, method: "roots/list" });
  // The first two entries are the engine's own answers. The servers' replies to the greeting are
  // swallowed, so just their two questions follow, renumbered 0 and 1.
  await expect.poll(() => engine.heard.slice(2)).toHaveLength(2);
  engine.say(...engine.heard.slice(2).map((asked) => ({ id: Object(asked).id, result: { roots: [] } })));
  for (const server of servers)
    await expect.poll(() => server.heard.at(-1)).toEqual({ id: 0, result: { roots: [] } });

  engine.say(call(5, "one offline"));
  await expect.poll(() => servers[2]?.heard.at(-1)).toEqual({ id: 5, ...received });
  expect(start.mock.calls).toEqual([[false], [false], [true]]);

  // Call 3 was never answered, so the end of its server must turn it into an error for the engine.
  servers[1]?.input.end();
  await expect.poll(() => engine.heard.at(-1)).toMatchObject({ id: 3, error: { message: /closed/ } });
  engine.input.end();
  await expect.poll(() => servers[0]?.output.writableEnded).toBe(true);
});

// The answers are given by hand here, which shows that each view call waits for the one before it
// and that the page waits for both.
it("shows a file as was asked of the conversation's other browser, before it opens there", async () => {
  const engine = peer();
  const servers: ReturnType<typeof peer>[] = [];
  serveUntilNeeded({}, engine, () => {
    const server = peer();
    servers.push(server);
    return server;
  });
  const call = (id: number, session: string, name: string, args: object = {}) =>
    engine.say({
      id,
      method: "tools/call",
      params: { name, arguments: { ...args, __tovixBrowser: session } },
    });
  const heardBy = (place: number) =>
    (servers[place]?.heard ?? []).map((message) => {
      const { name, arguments: args } = Object(message).params;
      return `${name} ${Object.values(args)}`;
    });
  // Answers whatever that server heard last, so it may be called only once the expected message
  // has arrived.
  const answer = (place: number) =>
    servers[place]?.say({ id: Object(servers[place].heard.at(-1)).id, result: {} });

  call(1, "one", "browser_resize", { width: 390, height: 844 });
  call(2, "one", "browser_emulate_media", { media: "print" });
  call(3, "one", "browser_emulate_media", { colorScheme: "dark" });
  call(4, "one offline", "browser_navigate", { url: "file:///a.html" });
  call(5, "two offline", "browser_navigate", { url: "file:///b.html" });
  // Conversation "two" was told no view, so its page opens at once while that of "one" still
  // waits.
  await expect.poll(() => heardBy(2)).toEqual(["browser_navigate file:///b.html"]);
  const views = ["browser_resize 390,844", "browser_emulate_media print,dark"];
  expect(heardBy(1)).toEqual(views.slice(0, 1));
  answer(1);
  // The print and dark settings came in two calls and reach the second browser merged into one.
  await expect.poll(() => heardBy(1)).toEqual(views);
  answer(1);
  await expect.poll(() => heardBy(1)).toEqual([...views, "browser_navigate file:///a.html"]);
  expect(engine.heard).toEqual([]);

  // Now the other way round: a size set in the offline browser has to reach the first one before
  // its next call.
  call(6, "one offline", "browser_resize", { width: 800, height: 600 });
  call(7, "one", "browser_snapshot");
  await expect.poll(() => heardBy(0).at(-1)).toBe("browser_resize 800,600");
  answer(0);
  await expect.poll(() => heardBy(0).at(-1)).toBe("browser_snapshot ");
});
