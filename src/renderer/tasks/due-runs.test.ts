/*
 * Drives `watchDueRuns` with a hand-made runtime and a faked clock, to check which runs are told,
 * in what form, and when they are taken back. Each test puts a queue or a live turn in place
 * through `show`, lets more than the watcher's five seconds pass, then reads the two mocks. The
 * watcher remembers what it has seen, so within a test the order of the states matters.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { buildTaskPrompt, readTaskPrompt } from "../../shared/conversation/index.ts";
import { watchDueRuns } from "./due-runs.ts";

/** One conversation, of which `show` tells the next state. */
function watchOne(requestOf: Parameters<typeof watchDueRuns>[1] = () => undefined, isPrivate = false) {
  // The watcher decides in timers of 5000 ms, so the clock has to be faked before the first state
  // is shown.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const record = { queue: [] as object[] };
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
  const [told, takeBack] = [vi.fn(), vi.fn()];
  watchDueRuns(runtime as never, requestOf, told, takeBack, async () => isPrivate);
  const show = (state: { queue: object[]; liveTurn?: object }) => {
    // Fields are merged, so a state without `liveTurn` keeps the turn of the one before. This must
    // come before `changed`, whose listener reads the record at once.
    Object.assign(record, state);
    changed();
  };
  return { show, status, told, takeBack };
}

test("a scheduled run that has to wait is told of once and until it starts, and one that starts at once is not", async () => {
  const { show, status, told, takeBack } = watchOne();
  status.asking = true;
  const text = (title: string) => buildTaskPrompt({ title, prompt: "Remind me" });
  const run = (id: string) => ({ id, turnId: id, text: text(id), origin: "scheduled_task" });
  const own = { id: "own", turnId: "own", text: "Hello", origin: "user" };
  show({ queue: [run("Oven"), run("Post"), own] });
  // "Post" leaves the queue before its five seconds are over, so it is neither told nor taken
  // back.
  show({ queue: [run("Oven"), own] });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(takeBack).not.toHaveBeenCalled();
  show({ queue: [] });
  const scheduled = { title: "Oven", prompt: "Remind me" };
  expect(told.mock.calls).toEqual([[{ id: "Oven", sessionId: "s", scheduled, isAsking: true }]]);
  expect(takeBack.mock.calls).toEqual([["Oven"]]);
});

test("a reminder is told at its time, once for each run, while the model has not answered", async () => {
  const scheduled = { title: "Tablets", prompt: "Take them", reminds: true };
  const { show, told, takeBack } = watchOne((_, turnId) =>
    turnId.startsWith("run") ? scheduled : undefined,
  );
  const pass = async (
    turnId: string,
    { final = null, queue = [] }: { final?: object | null; queue?: object[] } = {},
  ) => {
    show({ queue, liveTurn: { turnId, final } });
    // 6000 ms gets past the check at 5000, and the async form also lets the awaited answer about
    // privacy arrive before the calls are counted.
    await vi.advanceTimersByTimeAsync(6000);
    return told.mock.calls.length;
  };
  expect(await pass("run 1")).toBe(1);
  expect(await pass("run 1")).toBe(1);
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
  // Item and turn differ in id here: the watcher remembers queue items by the first, but tells and
  // takes back by the second.
  expect(await pass("own work", waiting("run 2"))).toBe(2);
  // Its run begins now, and the user has been reminded already.
  expect(await pass("run 2")).toBe(2);
  // With another turn live, run 2 counts as over, so this same step takes its reminder back.
  expect(await pass("run 3")).toBe(3);
  expect(takeBack.mock.calls.flat()).toEqual(["run 1", "run 2"]);
  // The turn is still the live one, but `final` is set, and that alone ends the run.
  await pass("run 3", { final: {} });
  expect(takeBack).toHaveBeenLastCalledWith("run 3");

  // The user changes the text while it waits: its run is taken back, and another comes in its place.
  await pass("own work", waiting("withdrawn"));
  // "withdrawn" was the fourth told. It has left the queue without running, and `requestOf` knows
  // no such turn, so it is taken back; "run 4" makes five.
  expect(await pass("own work", waiting("run 4", "Take two"))).toBe(5);
  expect(takeBack.mock.calls.flat().slice(3)).toEqual(["withdrawn"]);
  expect(told.mock.lastCall).toMatchObject([{ id: "run 4", scheduled: { prompt: "Take two" } }]);
});

test("a reminder with a condition is not told before that was checked, unless the check waits for the user", async () => {
  const due = {
    title: "Diaries",
    prompt: "Collect them",
    dueAt: "2027-01-01T17:37",
    onlyIf: "it is no holiday",
  };
  const text = buildTaskPrompt({ ...due, reminds: true });
  // Every turn gets this request, also the live "run 1", so the condition has to keep both the
  // running and the queued one quiet.
  const { show, status, told } = watchOne(() => readTaskPrompt(text) ?? undefined);
  const wait = async (...queue: string[]) => {
    const waiting = queue.map((id) => ({ id, turnId: id, text, origin: "scheduled_task" }));
    show({ queue: waiting, liveTurn: { turnId: "run 1", final: null } });
    await vi.advanceTimersByTimeAsync(60_000);
  };
  await wait("behind work");
  expect(told).not.toHaveBeenCalled();
  status.asking = true;
  // "behind work" was checked once while nothing was asked and is not looked at again, so only the
  // new item is told.
  await wait("behind work", "behind a question");
  // It is no reminder yet, so it is told as work that is due.
  expect(told.mock.calls).toEqual([
    [{ id: "behind a question", sessionId: "s", scheduled: due, isAsking: true }],
  ]);
});

test("of a conversation that knows something private only the title of a run is told", async () => {
  const scheduled = { title: "Good night", prompt: "Read my diary, and comfort me about it", reminds: true };
  const { show, told } = watchOne(() => scheduled, true);
  show({ queue: [], liveTurn: { turnId: "run", final: null } });
  await vi.advanceTimersByTimeAsync(6000);
  expect(told.mock.lastCall).toMatchObject([{ scheduled: { title: "Good night", prompt: "Good night" } }]);
});
