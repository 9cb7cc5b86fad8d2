import { expect, test } from "vitest";
import {
  createWatchdog,
  getLastWatchdogSnapshot,
  startAppWatchdog,
  type WatchdogRecord,
} from "./watchdog.ts";

const silent = { info: () => undefined, warn: () => undefined };

/**
 * A test that passes its own `appendRecord` takes the place of the collector, so `records` then
 * stays empty.
 */
function bench(appendRecord?: (record: WatchdogRecord) => void) {
  let time = 1_000_000;
  const records: WatchdogRecord[] = [];
  const watchdog = createWatchdog({
    now: () => time,
    logger: silent,
    appendRecord: appendRecord ?? ((record) => void records.push(record)),
  });
  // Moves the clock first and then runs both checks in the order the real timer uses.
  const tick = (ms: number) => {
    time += ms;
    watchdog.checkMainLoop();
    watchdog.checkRendererHeartbeat();
  };
  return { watchdog, records, tick, pass: (ms: number) => (time += ms) };
}

test("a silent page is noted once per ten seconds, and only after it has spoken", () => {
  const { watchdog, records, tick } = bench();
  for (let second = 0; second < 30; second += 1) tick(1000);
  expect(records).toEqual([]);
  watchdog.receiveRendererHeartbeat({ seq: 7, rendererLagMs: 3 });
  // With the heartbeat at second 0, records fall due at seconds 10 and 20; the third would come at
  // 30, after the loop has ended.
  for (let second = 0; second < 25; second += 1) tick(1000);
  expect(records).toMatchObject([
    { kind: "renderer_heartbeat_stale", staleMs: 10_000, rendererSeq: 7, lastRendererLagMs: 3 },
    { kind: "renderer_heartbeat_stale", staleMs: 20_000 },
  ]);
});

test("a blocked main loop is noted, a second block right after it is not", () => {
  const { records, tick } = bench();
  // The expected 1000 ms are taken off each gap: 6000 gives a lag of 5000, 1500 only 500, and 3100
  // gives 2100, which passes the limit of 2000 again.
  tick(6000);
  tick(1500);
  tick(3100);
  expect(records.map((record) => record.kind === "main_event_loop_lag" && record.lagMs)).toEqual([
    5000, 2100,
  ]);
});

test("a page that reports a stall is noted at once, the latest twenty records stay without a working file", () => {
  const { watchdog } = bench(() => {
    throw new Error("disk full");
  });
  // One millisecond under the limit, so nothing is noted, yet the heartbeat counts as number 1.
  watchdog.receiveRendererHeartbeat({ rendererLagMs: 9999 });
  expect(watchdog.snapshot().recent).toEqual([]);
  // These carry the numbers 2 to 26. Twenty records are kept, so the oldest left is number 7.
  for (let count = 0; count < 25; count += 1) watchdog.receiveRendererHeartbeat({ rendererLagMs: 12_000 });
  const { recent, rendererSeq } = watchdog.snapshot();
  expect([recent.length, rendererSeq]).toEqual([20, 26]);
  expect(recent[0]).toMatchObject({ kind: "renderer_event_loop_lag", rendererSeq: 7, visibilityState: "" });
});

test("the page's channels reach the running watchdog", async () => {
  const answers = new Map<string, (...args: unknown[]) => unknown>();
  const channels = {
    handle: (channel: string, handler: (...args: unknown[]) => unknown) => void answers.set(channel, handler),
    receive: (channel: string, handler: (...args: unknown[]) => void) => void answers.set(channel, handler),
  };
  // The context reads this variable at each snapshot, so setting it later changes the next answer.
  let active: { sessionId: string; projectId: string } | null = null;
  const { stop } = startAppWatchdog(
    { channels, activeConversation: () => active, engineDiagnostics: (id) => ({ id }) },
    { logger: silent },
  );
  // A heartbeat without a payload still counts, and the number goes from 0 to 1.
  answers.get("app:renderer-heartbeat")?.();
  const snapshot = () => answers.get("app:watchdog-snapshot")?.();
  expect(await snapshot()).toMatchObject({
    rendererSeq: 1,
    activeSessionId: null,
    activeProjectId: null,
    engine: null,
  });
  active = { sessionId: "s", projectId: "p" };
  expect(await snapshot()).toMatchObject({ activeSessionId: "s", activeProjectId: "p", engine: { id: "s" } });
  expect(getLastWatchdogSnapshot()?.ok).toBe(true);
  stop();
  expect(getLastWatchdogSnapshot()).toBe(null);
});
