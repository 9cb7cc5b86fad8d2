/*
 * Runs `LifeCycle` on fake timers to check the order of stops, their time limits and that stopping
 * shuts out later start steps.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { LifeCycle } from "./life-cycle.ts";

test("stops run once, last first, each waited for; those that throw or hang hold up no other for long", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const lifeCycle = new LifeCycle();
  const done: string[] = [];
  lifeCycle.onStop("database", () => done.push("database"));
  // Two of these use up 2 seconds each, the third gets the last half second, and the others no
  // wait at all; `database` must still be called.
  for (let count = 0; count < 5; count++) lifeCycle.onStop("hangs", () => new Promise(() => undefined));
  lifeCycle.onStop("throws", () => {
    throw new Error("disk full");
  });
  lifeCycle.onStop("engine", () => done.push("engine"));
  lifeCycle.onStop(
    "turns",
    () => new Promise((resolve) => setTimeout(() => resolve(done.push("turns")), 500)),
  );
  lifeCycle.when("windowOpen", "late", () => done.push("late"));

  // The second stop joins the first, and `late` must not run any more.
  const stops = [lifeCycle.stop(), lifeCycle.stop(), lifeCycle.reach("windowOpen")];
  await vi.advanceTimersByTimeAsync(5_100);
  await Promise.all(stops);
  expect(done).toEqual(["turns", "engine", "database"]);
});
