import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { initRendererHeartbeat } from "./heartbeat.ts";
import { runSteps } from "./steps.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("document", { visibilityState: "visible" });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test("a step that fails is named, and the others run in their order", async () => {
  const errors = vi.spyOn(console, "error").mockReturnValue();
  const done: string[] = [];
  const fail = () => {
    throw new Error("broken");
  };
  await runSteps([
    { name: "first", run: fail },
    { name: "second", run: async () => done.push("second") },
    { name: "behind", run: () => Promise.reject(new Error("late")), background: true },
    { name: "third", run: () => done.push("third") },
  ]);
  // The failure of a background step is logged in a microtask of its own, and runSteps does not
  // wait for it. This gives it one more turn.
  await Promise.resolve();
  expect(done).toEqual(["second", "third"]);
  expect(errors.mock.calls.map(([text]) => text)).toEqual([
    "[start] first failed:",
    "[start] behind failed:",
  ]);
});

test("a newer run ends the older one", async () => {
  const done: number[] = [];
  let isCurrent = true;
  const steps = [1, 2].map((step) => ({
    name: String(step),
    run: () => {
      done.push(step);
      // The test is asked before each step, so the first one finishes and the second does not
      // start.
      isCurrent = false;
    },
  }));
  await runSteps(steps, () => isCurrent);
  expect(done).toEqual([1]);
});

test("the heartbeat counts from 1 and reports by how much the page was late", () => {
  const beats: object[] = [];
  initRendererHeartbeat((beat) => beats.push(beat));
  vi.advanceTimersByTime(1000);
  const now = performance.now();
  // The second beat came at now and expects the third at now + 1000. The clock says now + 4000,
  // which makes it 3000 late.
  vi.spyOn(performance, "now").mockReturnValue(now + 4000);
  vi.advanceTimersByTime(1000);
  expect(beats).toEqual([
    { seq: 1, rendererLagMs: 0, visibilityState: "visible" },
    { seq: 2, rendererLagMs: 0, visibilityState: "visible" },
    { seq: 3, rendererLagMs: 3000, visibilityState: "visible" },
  ]);
});
