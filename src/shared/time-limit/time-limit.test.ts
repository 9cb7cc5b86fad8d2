/*
 * Runs both waits on a fake clock, with work that settles before the limit and with work that
 * outlasts it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { failWhenLate, withinTime } from "./index.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("work that ends in time stands, and leaves no timer", async () => {
  expect(await withinTime(Promise.resolve("done"), 100, () => "late")).toBe("done");
  await expect(failWhenLate(Promise.reject(new Error("own")), 100, "late")).rejects.toThrow("own");
  // Holds after the rejection too, as `finally` clears the timer either way.
  expect(vi.getTimerCount()).toBe(0);
});

test("late work gives way, and its later failure is no stray rejection", async () => {
  const work = new Promise((_, reject) => setTimeout(reject, 200, new Error("own")));
  const answers = Promise.allSettled([withinTime(work, 100, () => "late"), failWhenLate(work, 100, "late")]);
  // Both limits win at 100; going on to 200 makes the work reject while the test still runs.
  await vi.advanceTimersByTimeAsync(200);
  expect(await answers).toMatchObject([{ value: "late" }, { reason: { message: "late" } }]);
});
