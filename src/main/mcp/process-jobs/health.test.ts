/*
 * Checks the health probes against real sockets and files: a check goes in as JSON text, is
 * parsed, and comes back as a verdict with a short detail. One server and one log file serve the
 * whole table of probes, so the server may close only after the last case. The later tests cover
 * which addresses are reported to the model and to other devices.
 */
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { expect, test } from "vitest";
import { openJobBench } from "../../store/long-tasks/jobs-fixture.ts";
import { evaluateHealth, parseHealthCheck, waitForHealth } from "./health.ts";
import { findOtherDevices } from "./other-devices.ts";
import { readJobCommand } from "./processes.ts";

test.each([
  [{ type: "http", url: "http://localhost:3000/health" }, "http://localhost:3000/health"],
  [{ type: "tcp", port: 3000 }, "http://127.0.0.1:3000"],
  [{ type: "http", url: "https://a.test" }, undefined],
  [{ type: "log", contains: "Ready" }, undefined],
])("the record of a job says where its server answers on this machine: %j", (check, address) => {
  // The check travels as JSON text, as in a tool call. An address on another host and a check that
  // asks at no address both leave the field undefined.
  const reading = readJobCommand({ command: "npm start", healthcheck: JSON.stringify(check) });
  expect(reading).toMatchObject({ run: { command: "npm start" } });
  // A refusal would give false here, which equals neither an address nor undefined, so it can't
  // pass unnoticed.
  expect(reading.ok && reading.run.address).toBe(address);
});

test("each probe answers, also where the network refuses to try", async () => {
  const { folder } = openJobBench();
  // The stdout log is never created: the log probe has to get past a missing file and still search
  // stderr.
  const job = {
    stdoutPath: path.join(folder, "none"),
    stderrPath: path.join(folder, "err"),
    isAlive: () => true,
  };
  // These are 13 bytes, so the withheld range 0 to 13 covers the whole text, and a tail of 4 bytes
  // holds just "3000".
  writeFileSync(job.stderrPath, "Ready on 3000");
  // Something became private since, and the model doesn't get this.
  writeFileSync(`${job.stderrPath}.marks`, JSON.stringify({ seen: 13, withheld: [[0, 13]] }));
  // For /mute the handler ends without a response, so the client's own timeout has to fire. Any
  // other path answers 404.
  const server = createServer(({ url }, response) => url === "/mute" || response.writeHead(404).end());
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  const url = `http://127.0.0.1:${port}`;
  const probe = (check: unknown) => evaluateHealth(job, parseHealthCheck(JSON.stringify(check)));

  // A 404 lies outside the default range of 200 to 399 and passes once maxStatus is 404. Port
  // 70000 is a positive integer, so it gets past the probe's own check and the refusal comes from
  // Node. The long timeouts keep a slow machine from turning an answer into "timeout".
  const cases: [check: unknown, ok: boolean, detail: string][] = [
    [["no record"], true, "process_alive"],
    [{ type: "http", url, timeoutMs: 60_000 }, false, "status_404"],
    [{ type: "http", url, timeoutMs: 60_000, maxStatus: 404 }, true, "status_404"],
    [{ type: "http", url: `${url}/mute`, timeoutMs: 20 }, false, "timeout"],
    [{ type: "http", url: "no address" }, false, "invalid_url"],
    [{ type: "http", url: "ftp://127.0.0.1" }, false, "ERR_INVALID_PROTOCOL"],
    [{ type: "tcp", port, timeoutMs: 60_000 }, true, `127.0.0.1:${port}`],
    [{ type: "tcp" }, false, "port_required"],
    [{ type: "tcp", port: 70_000 }, false, "ERR_SOCKET_BAD_PORT"],
    [{ type: "log", contains: "Ready" }, true, "matched"],
    [{ type: "log", contains: "Ready", tailBytes: 4 }, false, "not_found"],
    [{ type: "smoke" }, false, "unsupported_healthcheck"],
  ];
  for (const [check, ok, detail] of cases) expect(await probe(check)).toMatchObject({ ok, detail });
  // From here nobody listens on the port, which the refused connection below relies on.
  await once(server.close(), "close");
  // Without a waiting time the deadline is reached at once: one probe, and its own detail is kept.
  expect(await waitForHealth({ ...job, hasFailed: () => false }, { type: "tcp", port })).toEqual({
    ok: false,
    type: "tcp",
    detail: "ECONNREFUSED",
  });
});

test.skipIf(process.platform !== "linux")(
  "the model learns which addresses lead other devices to a job's server, and else how one could",
  async () => {
    const own = [{ network: "wlan0", host: "127.0.0.2" }];
    const find = async (listensOn: string, state = {}) => {
      const server = createServer();
      await once(server.listen(0, listensOn), "listening");
      const { port } = server.address() as AddressInfo;
      const check = { type: "http", url: `http://localhost:${port}/health` };
      // The search has to finish before the server closes, since the address must still answer
      // meanwhile.
      const found = await findOtherDevices(check, { isHeld: false, isHealthy: true, ...state }, own);
      server.close();
      return { port, found };
    };
    const open = await find("0.0.0.0");
    expect(open.found?.addresses).toEqual([{ network: "wlan0", address: `127.0.0.2:${open.port}` }]);
    const alone = await find("127.0.0.1");
    expect(alone.found).toEqual({
      addresses: [],
      note: expect.stringMatching(/^Only.+again: have.+0\.0\.0\.0/),
    });
    // An unhealthy job gets neither addresses nor advice.
    expect((await find("127.0.0.1", { isHealthy: false })).found).toBeNull();
  },
);
