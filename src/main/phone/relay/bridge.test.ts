/*
 * Runs the bridge against a local server that answers upgrades with 401 until `accepts` is set,
 * and notes how each token is asked for. The loop waits for three refusals, moving the faked clock
 * on after each, so that the fourth attempt connects.
 */
import { createServer } from "node:http";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocketServer } from "ws";
import { listenOnLoopback } from "../../../shell/loopback/index.ts";
import { createMobileAgentBridge } from "./bridge.ts";
import type { PhoneOperations } from "./frames.ts";

test("asks for a renewed token once the relay has refused the held one, and not at every further refusal", async () => {
  const sockets = new WebSocketServer({ noServer: true });
  const server = createServer();
  let accepts = false;
  let refusals = 0;
  server.on("upgrade", (request, socket, head) => {
    if (accepts) sockets.handleUpgrade(request, socket, head, () => undefined);
    else {
      refusals += 1;
      socket.end("HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\n\r\n");
    }
  });
  const { port, close } = await listenOnLoopback(server);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const asked: boolean[] = [];
  const bridge = createMobileAgentBridge(
    {
      relayUrl: `ws://127.0.0.1:${port}`,
      ...{ grantId: "g", desktopDeviceId: "d", mobileDeviceId: "m" },
      async getToken({ renewed }) {
        asked.push(renewed);
        return "token";
      },
    },
    {} as PhoneOperations,
  );
  onTestFinished(async () => {
    bridge.stop();
    vi.useRealTimers();
    await close();
  });
  for (const count of [1, 2, 3]) {
    await vi.waitUntil(() => refusals === count, 10_000);
    // Set before the clock moves, since that starts the next attempt.
    accepts = count === 3;
    // The wait before the next connection begins when the refusal has arrived here.
    await vi.waitUntil(() => vi.advanceTimersByTime(1_000) && asked.length > count, 10_000);
  }
  // The first 401 makes the second request ask for renewal. The renewed token is refused too, so
  // the third and fourth ask for an ordinary one.
  expect(asked).toEqual([false, true, false, false]);
  await vi.waitUntil(bridge.isConnected, 10_000);
});
