import { expect, onTestFinished, test, vi } from "vitest";
import { buildTaskPrompt } from "../../shared/conversation/index.ts";
import { watchDueRuns } from "./due-runs.ts";

test("a scheduled run that has to wait is told of once, and one that starts is not", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const text = (title: string) => buildTaskPrompt({ title, prompt: "Remind me" });
  const run = (id: string) => ({ id, text: text(id), origin: "scheduled_task" });
  const record = { queue: [run("Oven"), run("Post"), { id: "own", text: "Hello", origin: "user" }] };
  let changed: () => void = () => undefined;
  const runtime = {
    getCachedRuntimeSessionIds: () => ["s"],
    peekRuntimeSession: () => record,
    subscribeRuntime(listener: () => void) {
      changed = listener;
      return () => undefined;
    },
  };
  const told: unknown[] = [];
  watchDueRuns(runtime as never, (due) => told.push(due));
  changed();
  record.queue = record.queue.filter(({ id }) => id !== "Post");
  changed();
  vi.advanceTimersByTime(60_000);
  expect(told).toEqual([{ sessionId: "s", title: "Oven" }]);
});
