import { expect, onTestFinished, test, vi } from "vitest";
import { buildTaskPrompt, readTaskPrompt } from "../../shared/conversation/index.ts";
import { watchDueRuns } from "./due-runs.ts";

test("a scheduled run that has to wait is told of once and until it starts, and one that starts at once is not", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const text = (title: string) => buildTaskPrompt({ title, prompt: "Remind me" });
  const run = (id: string) => ({ id, turnId: id, text: text(id), origin: "scheduled_task" });
  const record = {
    queue: [run("Oven"), run("Post"), { id: "own", turnId: "own", text: "Hello", origin: "user" }],
  };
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
    () => undefined,
    (due) => told.push(due),
    (id) => told.push(id),
  );
  changed();
  record.queue = record.queue.filter(({ id }) => id !== "Post");
  changed();
  vi.advanceTimersByTime(60_000);
  record.queue = [];
  changed();
  const scheduled = { title: "Oven", prompt: "Remind me" };
  expect(told).toEqual([{ id: "Oven", sessionId: "s", scheduled, isAsking: true }, "Oven"]);
});

test("a reminder is told at its time, once for each run, while the model has not answered", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const scheduled = { title: "Tablets", prompt: "Take them", reminds: true };
  const record = { queue: [] as object[], liveTurn: { turnId: "", final: null as object | null } };
  let changed: () => void = () => undefined;
  const runtime = {
    getCachedRuntimeSessionIds: () => ["s"],
    peekRuntimeSession: () => record,
    peekSessionRuntimeStatus: () => ({ asking: false }),
    subscribeRuntime: (listener: () => void) => {
      changed = listener;
    },
  };
  const told = vi.fn();
  const takeBack = vi.fn();
  const requestOf = (_: string, turnId: string) => (turnId.startsWith("run") ? scheduled : undefined);
  watchDueRuns(runtime as never, requestOf, told, takeBack);
  const pass = (
    turnId: string,
    { final = null, queue = [] }: { final?: object | null; queue?: object[] } = {},
  ) => {
    Object.assign(record, { queue, liveTurn: { turnId, final } });
    changed();
    vi.advanceTimersByTime(6000);
    return told.mock.calls.length;
  };
  expect(pass("run 1")).toBe(1);
  expect(pass("run 1")).toBe(1);
  const waiting = (turnId: string, prompt = scheduled.prompt) => ({
    queue: [
      {
        id: `item of ${turnId}`,
        turnId,
        text: buildTaskPrompt({ ...scheduled, prompt }),
        origin: "scheduled_task",
      },
    ],
  });
  expect(pass("own work", waiting("run 2"))).toBe(2);
  // Its run begins now, and the user has been reminded already.
  expect(pass("run 2")).toBe(2);
  expect(pass("run 3")).toBe(3);
  expect(takeBack.mock.calls.flat()).toEqual(["run 1", "run 2"]);
  pass("run 3", { final: {} });
  expect(takeBack).toHaveBeenLastCalledWith("run 3");

  // The user changes the text while it waits: its run is taken back, and another comes in its place.
  pass("own work", waiting("withdrawn"));
  expect(pass("own work", waiting("run 4", "Take two"))).toBe(5);
  expect(takeBack.mock.calls.flat().slice(3)).toEqual(["withdrawn"]);
  expect(told.mock.lastCall).toMatchObject([{ id: "run 4", scheduled: { prompt: "Take two" } }]);
});

test("a reminder with a condition is not told before that was checked, unless the check waits for the user", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const scheduled = { title: "Diaries", prompt: "Collect them", reminds: true, dueAt: "2027-01-01T17:37" };
  const text = buildTaskPrompt({ ...scheduled, onlyIf: "it is no holiday" });
  const record = { queue: [] as object[], liveTurn: { turnId: "run 1", final: null } };
  const status = { asking: false };
  let changed: () => void = () => undefined;
  const runtime = {
    getCachedRuntimeSessionIds: () => ["s"],
    peekRuntimeSession: () => record,
    peekSessionRuntimeStatus: () => status,
    subscribeRuntime: (listener: () => void) => {
      changed = listener;
    },
  };
  const told = vi.fn();
  watchDueRuns(runtime as never, () => readTaskPrompt(text) ?? undefined, told, vi.fn());
  const wait = (...queue: string[]) => {
    record.queue = queue.map((id) => ({ id, turnId: id, text, origin: "scheduled_task" }));
    changed();
    vi.advanceTimersByTime(60_000);
  };
  wait("behind work");
  expect(told).not.toHaveBeenCalled();
  status.asking = true;
  wait("behind work", "behind a question");
  // It is no reminder yet, so it is told as work that is due.
  const due = {
    title: "Diaries",
    prompt: "Collect them",
    dueAt: "2027-01-01T17:37",
    onlyIf: "it is no holiday",
  };
  expect(told.mock.calls).toEqual([
    [{ id: "behind a question", sessionId: "s", scheduled: due, isAsking: true }],
  ]);
});
