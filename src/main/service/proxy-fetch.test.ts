/*
 * Runs `proxyAwareFetch` and `proxyAwareSocket` against a real loopback server that is web server,
 * WebSocket endpoint and CONNECT proxy on one port. `startProxy` points the environment at it and
 * notes the target of each tunnel request in `tunnels`, so a connection that went direct shows by
 * its absence there. The cleanup it registers puts timers and environment back when the test ends.
 */
import { createServer } from "node:http";
import type { Duplex } from "node:stream";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocketServer } from "ws";
import { listenOnLoopback } from "../../shell/loopback/index.ts";
import { proxyAwareFetch } from "./proxy-fetch.ts";
import { proxyAwareSocket } from "./proxy-socket.ts";

/** Leads "relay.invalid" back to itself, leaves "silent.invalid" waiting and refuses all others. */
async function startProxy() {
  const tunnels: unknown[] = [];
  const waiting: Duplex[] = [];
  const server = createServer((_request, response) => response.end("direct"));
  new WebSocketServer({ server }).on("connection", (socket, { headers }) => socket.send(`${headers.host}`));
  server.on("connect", ({ url }, socket) => {
    tunnels.push(url);
    // Without `resume` nobody would read the socket, "end" would not be emitted and the proxy's
    // side would stay open.
    if (url === "silent.invalid:443") waiting.push(socket.on("end", () => socket.destroy()).resume());
    else if (url !== "relay.invalid:80") socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
    else socket.write("HTTP/1.1 200 OK\r\n\r\n", () => server.emit("connection", socket));
  });
  const { port, close } = await listenOnLoopback(server);
  onTestFinished(async () => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
    await close();
  });
  for (const name of ["https_proxy", "http_proxy"]) vi.stubEnv(name, `http://127.0.0.1:${port}`);
  for (const name of ["no_proxy", "NO_PROXY"]) vi.stubEnv(name, "");
  return { port, tunnels, waiting };
}

test("a request goes through the environment's proxy, unless it is for this machine", async () => {
  const { port, tunnels } = await startProxy();
  expect(await (await proxyAwareFetch(`http://127.0.0.1:${port}`)).text()).toBe("direct");
  await expect(proxyAwareFetch("https://service.invalid/health")).rejects.toMatchObject({
    cause: { code: "PROXY_REFUSED" },
  });
  expect(tunnels).toEqual(["service.invalid:443"]);
});

test("so does a socket, and a proxy that never answers is given up", async () => {
  const { port, tunnels, waiting } = await startProxy();
  for (const host of [`127.0.0.1:${port}`, "relay.invalid"]) {
    const socket = await proxyAwareSocket(`ws://${host}`, { handshakeMs: 60_000 });
    expect(String(await new Promise((resolve) => socket.on("message", resolve)))).toBe(host);
    socket.terminate();
  }
  // Has to come before the socket, whose deadline is set with `setTimeout` while it is made.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const socket = await proxyAwareSocket("wss://silent.invalid", { handshakeMs: 60_000 });
  // The deadline may fire only once the proxy holds the tunnel request, else there is no waiting
  // connection to see closed.
  await expect.poll(() => waiting).toHaveLength(1);
  vi.runOnlyPendingTimers();
  // Terminating closes the client, its "close" aborts the tunnel's signal, and the proxy then sees
  // the end and destroys its side.
  await expect.poll(() => [socket.readyState, waiting[0]?.destroyed]).toEqual([socket.CLOSED, true]);
  expect(tunnels).toEqual(["relay.invalid:80", "silent.invalid:443"]);
});
