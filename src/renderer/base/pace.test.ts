/*
 * Draws for a set time on a fake clock, then checks the wait that remains.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createPace } from "./pace.ts";

afterEach(() => void vi.useRealTimers());

test.each([
  ["an even pace", 5, 45],
  ["a break that grows with the work", 20, 60],
  ["never a long one", 400, 250],
])("between two drawings lies %s", (_, drawingMs, breakMs) => {
  vi.useFakeTimers();
  const pace = createPace();
  expect(pace.wait(50)).toBe(0);
  pace.draw(() => vi.advanceTimersByTime(drawingMs));
  // Fires the timer in which `draw` stores its duration; without it `wait` would still reckon with
  // 0.
  vi.advanceTimersByTime(0);
  expect(pace.wait(50)).toBe(breakMs);
});
