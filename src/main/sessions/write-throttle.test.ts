/*
 * Follows the write throttle, on fake timers, through a write that first fails and then succeeds.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { WriteThrottle } from "./write-throttle.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("tries a failed write again by itself, and lets only the one who waits for it fail", () => {
  const write = vi.fn(() => {
    throw new Error("disk full");
  });
  const failures: unknown[] = [];
  const throttle = new WriteThrottle(write, (error) => failures.push(error));
  throttle.request();
  expect(() => throttle.now()).toThrow("disk full");
  // Both calls tried to write; only the request reported to `failures`, as `now()` throws instead.
  expect([write.mock.calls.length, failures.length]).toEqual([2, 1]);

  write.mockImplementation(() => undefined as never);
  // The retry window is open, so this writes nothing yet.
  throttle.request();
  vi.advanceTimersByTime(5000);
  expect(write).toHaveBeenCalledTimes(3);
  vi.advanceTimersByTime(60_000);
  expect(write).toHaveBeenCalledTimes(3);
});
