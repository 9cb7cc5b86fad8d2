/*
 * Checks when events reach a handler and how they are grouped on the way. The first test runs on
 * fake time, so its moments are exact; the others use real timers and poll until delivery has
 * caught up. Handlers that burn 6 ms a call play the slow view and push a batch past its 8 ms
 * slice.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { EventDelivery } from "./event-delivery.ts";

it("lets text alone wait 50 ms after the batch before, and anything else 16", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const start = performance.now();
  const delivery = new EventDelivery();
  const delivered: string[] = [];
  delivery.onEvent((_, { type, properties }) =>
    delivered.push(`${performance.now() - start} ${properties.delta ?? type}`),
  );
  const receive = (delta: string, thenMs: number) => {
    delivery.receive({ type: "message.part.delta", properties: { partID: "p", delta } });
    vi.advanceTimersByTime(thenMs);
  };

  // "a" leaves at 0 because no batch came before it. "b" comes at 10 and is due at 50; "c" comes
  // at 30 and joins it without moving the timer.
  receive("a", 10);
  receive("b", 20);
  receive("c", 20);
  receive("d", 5);
  // At 55 this brings the timer forward from 100 to 50 + 16 = 66. It also closes "d" to further
  // text, so "e" stays an entry of its own behind it.
  delivery.receive({ type: "permission.asked" });
  receive("e", 100);
  expect(delivered).toEqual(["0 a", "50 bc", "66 d", "66 permission.asked", "66 e"]);
});

it("lets the reader rest while only text waits, and sends what it then finds with the same batch", async () => {
  const delivery = new EventDelivery();
  const delivered: unknown[] = [];
  delivery.onEvent((_, { properties }) => delivered.push(properties.delta));
  const receive = (delta: string) =>
    delivery.receive({ type: "message.part.delta", properties: { partID: "p", delta } });

  expect(delivery.mayRead()).toBeUndefined();
  receive("a");
  await delivery.mayRead();
  // The flush waits one setImmediate after it wakes the reader, so "b" still joins "a".
  receive("b");
  expect(delivery.mayRead()).toBeUndefined();
  await expect.poll(() => delivered).toEqual(["ab"]);

  receive("c");
  const rest = delivery.mayRead();
  expect(rest).toBeDefined();
  // Closing flushes at once and wakes the resting reader, who would otherwise wait for the 50 ms
  // timer.
  delivery.close();
  await rest;
});

it("lets others work between the parts of a long batch, and keeps the order", async () => {
  const delivery = new EventDelivery();
  const steps: unknown[] = [];
  delivery.onEvent((_, { properties }) => {
    // Queued before the immediate of the next slice, so it runs between two slices.
    if (properties.name === 0) setImmediate(() => steps.push("other work"));
    const until = performance.now() + 6;
    while (performance.now() < until);
    steps.push(properties.name);
    // Goes to the queue, not into the batch under way, and so comes after 2 and 3.
    if (properties.name === 1) delivery.receive({ type: "todo.updated", properties: { name: 4 } });
  });
  for (const name of [0, 1, 2, 3]) delivery.receive({ type: "todo.updated", properties: { name } });
  await expect.poll(() => steps.at(-1)).toBe(4);
  expect(steps.filter((step) => step !== "other work")).toEqual([0, 1, 2, 3, 4]);
  expect(steps.indexOf("other work")).toBeLessThan(4);
});

it("joins what comes while a long batch is under way, so that a slow computer keeps up", async () => {
  const delivery = new EventDelivery();
  const texts: unknown[] = [];
  delivery.onEvent((_, { type, properties }) => {
    if (type !== "todo.updated") return void texts.push(properties.delta);
    const until = performance.now() + 6;
    while (performance.now() < until);
    delivery.receive({ type: "message.part.delta", properties: { partID: "p", delta: "x" } });
  });
  for (let name = 0; name < 20; name += 1) delivery.receive({ type: "todo.updated", properties: { name } });
  await expect.poll(() => texts.join("")).toBe("x".repeat(20));
  // The 20 slow events take about 120 ms. The queue isn't taken before their batch is empty, so
  // all 20 pieces have joined by then.
  expect(texts).toHaveLength(1);
});
