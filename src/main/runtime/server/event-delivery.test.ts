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

  receive("a", 10);
  receive("b", 20);
  receive("c", 20);
  receive("d", 5);
  delivery.receive({ type: "permission.asked" });
  receive("e", 100);
  expect(delivered).toEqual(["0 a", "50 bc", "66 d", "66 permission.asked", "66 e"]);
});
