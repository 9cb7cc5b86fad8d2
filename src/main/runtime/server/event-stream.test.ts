/*
 * Covers the way from the engine's connection to the views: reconnecting, waiting for the first
 * frame, and handing events on. The pause between attempts is mocked to end at once, so 23 retries
 * take no time and their delays can be read from the calls.
 */
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, expect, it, vi } from "vitest";
import { EventDelivery } from "./event-delivery.ts";
import { EventStream } from "./event-stream.ts";

vi.mock("node:timers/promises", () => ({ setTimeout: vi.fn(async () => undefined) }));
afterEach(() => vi.unstubAllEnvs());

it("connects again, a little later after each failure in a row", async () => {
  let attempts = 0;
  const frames: unknown[] = [];
  const stream = new EventStream(
    async function* () {
      attempts += 1;
      // This one frame sets the count of failures back, although the same attempt then breaks off.
      if (attempts === 3) yield "hello";
      if (attempts < 24) throw new Error("connection lost");
      yield "again";
      // Keeps the last connection open, so that no further retry adds a delay.
      await new Promise(() => undefined);
    },
    (frame) => frames.push(frame),
  );
  await stream.ready();
  await expect.poll(() => frames).toEqual(["hello", "again"]);
  stream.stop();
  const delays = vi.mocked(pause).mock.calls.map(([delay]) => delay);
  // Attempts 1 and 2 wait 250 and 500. The third got a frame, so its failure counts as the first
  // again.
  expect(delays.slice(0, 5)).toEqual([250, 500, 250, 500, 750]);
  // Attempts 21 to 23 are failures 19 to 21 in a row: 4750, 5000, and 5250 cut to 5000.
  expect(delays.slice(-3)).toEqual([4750, 5000, 5000]);
});

it("fails those who wait for the first event in vain", async () => {
  vi.stubEnv("TOVIX_OPENCODE_EVENT_READY_TIMEOUT_MS", "50");
  const stream = new EventStream(
    () => ({ [Symbol.asyncIterator]: () => ({ next: () => new Promise<never>(() => undefined) }) }),
    () => undefined,
  );
  await expect(stream.ready()).rejects.toThrow("opencode event stream did not become ready in time");
  stream.stop();
  // Stopping releases those who wait, even though no frame has come.
  await stream.ready();
});

it("delivers to everyone although one fails, and leaves out what is no event", async () => {
  const delivery = new EventDelivery();
  const seen: unknown[] = [];
  delivery.onEvent(() => {
    throw new Error("broken view");
  });
  const leave = delivery.onEvent((directory, { type }) => seen.push([directory, type]));
  for (const frame of [
    null,
    { payload: { type: "sync", properties: {} } },
    { payload: { properties: {} } },
    { directory: "/a", payload: { type: "session.idle", properties: { sessionID: "s" } } },
    { type: "server.connected" },
  ])
    delivery.receive(frame);
  // Even an event that is due at once goes through a timer, so no handler runs inside `receive`.
  expect(seen).toEqual([]);
  await expect.poll(() => seen).toHaveLength(2);
  expect(seen).toEqual([
    ["/a", "session.idle"],
    ["", "server.connected"],
  ]);
  // Frames that are left out aren't counted, and an event counts as delivered once, however many
  // handlers get it or throw.
  expect(delivery.statistics()).toMatchObject({ queuedEvents: 0, eventStats: { received: 2, delivered: 2 } });
  leave();
  delivery.receive({ type: "late" });
  // Closing still delivers "late", so only the earlier `leave` keeps it out of `seen`.
  delivery.close();
  expect(seen).toHaveLength(2);
});
