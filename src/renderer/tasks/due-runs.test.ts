import { expect, onTestFinished, test, vi } from "vitest";
import { buildTaskPrompt } from "../../shared/conversation/index.ts";
import { watchDueRuns } from "./due-runs.ts";

test("a scheduled run that has to wait is told of once and until it starts, and one that starts at once is not", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const text = (title: string) => buildTaskPrompt({ title, prompt: "Remind me" });
  const run = (id: string) => ({ id, text: text(id), origin: "scheduled_task" });
  const record = { queue: [run("Oven"), run("Post"), { id: "own", text: "Hello", origin: "user" }] };
  let changed: () => void = () => undefined;
  const runtime = {
    getCachedRuntimeSessionIds: () => ["s"],
    peekRuntimeSession: () => record,
    peekSessionRuntimeStatus: () => ({ asking: true }),
    subscribeRuntime(listener: () => void) {
      changed = listener;
      return () => undefined;
    },
  };
  const told: unknown[] = [];
  watchDueRuns(
    runtime as never,
    (due) => told.push(due),
    (sessionId) => told.push(sessionId),
  );
  changed();
  record.queue = record.queue.filter(({ id }) => id !== "Post");
  changed();
  vi.advanceTimersByTime(60_000);
  record.queue = [];
  changed();
  const scheduled = { title: "Oven", prompt: "Remind me" };
  expect(told).toEqual([{ sessionId: "s", scheduled, isAsking: true }, "s"]);
});
