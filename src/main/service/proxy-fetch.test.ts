import { createServer } from "node:http";
import { expect, onTestFinished, test, vi } from "vitest";
import { listenOnLoopback } from "../../shell/loopback/index.ts";
import { proxyAwareFetch } from "./proxy-fetch.ts";

test("a request goes through the environment's proxy, unless it is for this machine", async () => {
  const tunnels: unknown[] = [];
  const server = createServer((_request, response) => response.end("direct"));
  server.on("connect", (request, socket) => {
    tunnels.push(request.url);
    socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
  });
  const { port, close } = await listenOnLoopback(server);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await close();
  });
  for (const name of ["https_proxy", "http_proxy"]) vi.stubEnv(name, `http://127.0.0.1:${port}`);
  for (const name of ["no_proxy", "NO_PROXY"]) vi.stubEnv(name, "");

  expect(await (await proxyAwareFetch(`http://127.0.0.1:${port}`)).text()).toBe("direct");
  await expect(proxyAwareFetch("https://service.invalid/health")).rejects.toThrow();
  expect(tunnels).toEqual(["service.invalid:443"]);
});
